// The interpreter of code lines. Its registers start at zero for every cheat in every frame.
#pragma once

#include <span>

#include "core/cheats/guest_access.h"

namespace core {

/// A cheat stops after this many lines in one frame, whether they were run, skipped or data.
inline constexpr u32 max_cheat_lines = 100'000;

/// `pad` is the word of held buttons that the title reads.
void run_cheat_lines(System& system, CheatContext& context, std::span<const CheatLine> lines, u32 pad);

} // namespace core
