// Tells code from data that happens to decode. Private to discovery.
#pragma once

#include <span>

#include "recompiler/discover/state.h"

namespace recompiler::discovery {

/// If this many ARM instructions in a row from the start do not look like code, no further ones can help.
inline constexpr size_t arm_window = 32;

/// `instructions` are those of a tentative walk from `start`, ascending; `collided` says that the
/// walk ran into code that was known already.
bool looks_like_code(const GuestModule& module, Start start, std::span<const u32> instructions,
                     bool collided);

} // namespace recompiler::discovery
