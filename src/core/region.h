// Where a console was sold, which decides what it says of itself: its country, and the languages it speaks.
#pragma once

#include <string_view>

#include "base/types.h"

namespace core {

/// The console's own codes.
enum class ConsoleRegion : u8 { japan, america, europe, australia, china, korea, taiwan };

/// The country that every console of the region names as its own.
u8 country_code(ConsoleRegion region);

/// The two letters for a country's code, and the code for the letters. Empty or 0 for a country that no
/// region has.
std::string_view country_letters(u32 code);
u8 country_code(std::string_view letters);

/// The wanted language if the region's consoles speak it, else their first.
u8 language_in(ConsoleRegion region, u8 wanted);

/// Chooses among the regions whose bits are set in `allowed`: `usual` if it speaks the language, else the
/// first that does, else the first of all. If no bit is set, it is `usual`.
ConsoleRegion choose_region(u32 allowed, ConsoleRegion usual, u8 language);

} // namespace core
