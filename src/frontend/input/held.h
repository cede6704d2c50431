// What the player holds, kept between the events that change it.
#pragma once

#include <atomic>
#include <memory>
#include <optional>

#include "frontend/input/lasting_presses.h"
#include "frontend/settings/bindings.h"

namespace frontend {

/// The keys that stand in for one stick.
struct StickKeys {
    bool up = false, down = false, left = false, right = false;
};

/// The part of a frame's input that comes from the keyboard and the mouse.
struct KeyboardPad {
    Keys key_bindings;
    u32 buttons = 0;
    StickKeys circle, cstick;
    f32 tilt_x = 0, tilt_y = 0;
    bool touching = false;
    u16 touch_x = 0, touch_y = 0;
};

/// In the window's pixels.
struct CursorPoint {
    f32 x = 0, y = 0;
};

struct HeldInput {
    KeyboardPad keyboard_pad;
    /// What the hooks and the title were shown. The title has no frames while the hooks hold it still, so its
    /// presses wait.
    LastingPresses lasting_presses, title_presses;
    CursorPoint cursor;
    /// The left button is down to touch the bottom screen.
    bool touch_button = false;
    /// The right button is down to tilt the console. The drag began at `drag_origin`.
    bool tilt_drag = false;
    CursorPoint drag_origin;
    /// The fast-forward key.
    bool turbo_key = false;
    /// The key that has just saved or loaded a state. Until the next frame it would only do the same again.
    std::optional<platform::Key> state_key;
    /// The Enter key that was pressed for the menus. Should they close, its repeats are still not the game's.
    std::optional<platform::Key> menu_enter;
    /// The key that blows into the microphone; the microphone's source reads it.
    std::shared_ptr<std::atomic<bool>> blowing = std::make_shared<std::atomic<bool>>(false);
};

/// Lets go of everything that the console feels: buttons, sticks, tilt and touch. The bindings and the last
/// touch point stay.
void release_console_input(KeyboardPad& pad);

/// Also lets go of the mouse buttons, the fast-forward key and the microphone.
void release_all_input(HeldInput& held);

/// Logs a change.
void microphone_blow(HeldInput& held, bool blowing);

} // namespace frontend
