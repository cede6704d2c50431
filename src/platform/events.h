// What the user does to the window.
#pragma once

#include <variant>

#include "platform/keys.h"

namespace platform {

/// Keys that `Key` has no name for make no event.
struct KeyEvent {
    Key key{};
    bool pressed = false;
    /// The system repeats the press of a key that stays down.
    bool repeat = false;
};

/// In the window's pixels, from its top left corner. While a button is down it may lie outside.
struct CursorMoved {
    f32 x = 0, y = 0;
};

enum class MouseButton : u8 { left, right };

struct MouseButtonEvent {
    MouseButton button{};
    bool pressed = false;
};

struct FocusLost {};

/// By the close button, the desktop or a signal.
struct CloseRequested {};

using WindowEvent = std::variant<KeyEvent, CursorMoved, MouseButtonEvent, FocusLost, CloseRequested>;

} // namespace platform
