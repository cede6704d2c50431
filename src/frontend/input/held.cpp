/*
 * Resets what the player holds, and switches the microphone flag that is shared with its source.
 */
#include "frontend/input/held.h"

#include "base/log/log.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek"};

} // namespace

void release_console_input(KeyboardPad& pad) {
    // Whatever is not named here returns to its default, so a new field is released too unless it
    // is added.
    pad = {.key_bindings = pad.key_bindings, .touch_x = pad.touch_x, .touch_y = pad.touch_y};
}

void release_all_input(HeldInput& held) {
    release_console_input(held.keyboard_pad);
    held.touch_button = false;
    held.tilt_drag = false;
    held.turbo_key = false;
    microphone_blow(held, false);
}

void microphone_blow(HeldInput& held, bool blowing) {
    if (held.blowing->exchange(blowing) != blowing)
        logger.debug("{}blowing into the microphone", blowing ? "" : "no longer ");
}

} // namespace frontend
