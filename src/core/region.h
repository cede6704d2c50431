// Where a console was sold, which decides what it says of itself: its country, and the languages it speaks.
#pragma once

#include <string_view>

#include "base/types.h"

namespace core {

/// The console's own codes.
enum class ConsoleRegion : u8 { japan, america, europe, australia, china, korea, taiwan };

/// The country in which all consoles of the region are.
u8 country_code(ConsoleRegion region);

/// Two letters for the country of such a code, and back. Empty and 0 for one that no region has.
std::string_view country_letters(u32 code);
u8 country_code(std::string_view letters);

/// The player's language where the region's consoles speak it, else their first.
u8 language_in(ConsoleRegion region, u8 wanted);

/// For a title that runs in the regions of the bits in `allowed`: one that speaks the language, `usual`
/// before any other, or else the first. It is `usual` where no region is allowed.
ConsoleRegion choose_region(u32 allowed, ConsoleRegion usual, u8 language);

} // namespace core
