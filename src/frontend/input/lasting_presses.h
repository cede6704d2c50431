// Many titles look at the controls in every second or third frame only. A shorter press would often escape
// them, on whatever device it was made.
#pragma once

#include <array>

#include "core/pad_input.h"

namespace frontend {

/// What the last frames were shown. Each button, the stylus and each direction of a stick has a bit.
struct LastingPresses {
    u32 held = 0, shown = 0;
    /// Presses that were first shown in the last frame, and in the one before.
    std::array<u32, 2> begun{};
    /// Presses that came while the one before was still being shown.
    u32 postponed = 0;
    /// Where the stylus and the sticks were when they were last in use.
    core::PadInput latest;
    /// What has been pressed since the last frame, and may be up again.
    u32 fresh = 0;
};

/// Makes sure that the next frame shows what an event has pressed, however soon that ends.
void note_presses(LastingPresses& presses, const core::PadInput& before, const core::PadInput& after);

/// The input for the next frame: every press lasts for three frames at least, and two are never shown as one.
core::PadInput with_lasting_presses(LastingPresses& presses, core::PadInput input);

/// For a frame that the hooks were `shown` and the title was not: the presses that began in it wait for the
/// title's next frame. Of two opposite directions only the later one does.
void postpone_presses(LastingPresses& title, const LastingPresses& shown);

} // namespace frontend
