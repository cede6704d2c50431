// What the user does to the window.
#pragma once

#include <string>
#include <variant>

#include "platform/keys.h"
#include "platform/window.h"

namespace platform {

struct Modifiers {
    bool control = false, shift = false;
};

/// Keys that `Key` has no name for make no event.
struct KeyEvent {
    Key key{};
    bool pressed = false;
    /// The system repeats the press of a key that stays down.
    bool repeat = false;
    /// The modifiers as they are after this event.
    Modifiers modifiers;
    /// The lower-case letter that the user's layout has on this key, for shortcuts; else 0.
    char letter = 0;
};

/// From the keyboard or an input method, between `Window::start_typing` and `stop_typing`.
struct TextTyped {
    std::string text;
};

/// In the window's pixels, from its top left corner. While a button is down it may lie outside.
struct CursorMoved {
    f32 x = 0, y = 0;
};

struct CursorLeft {};

/// In notches; a touchpad gives fractions.
struct WheelTurned {
    f32 right = 0, up = 0;
};

enum class MouseButton : u8 { left, right };

struct MouseButtonEvent {
    MouseButton button{};
    bool pressed = false;
};

struct FocusGained {};
struct FocusLost {};

/// What the window showed may be gone: it was covered, hidden or minimised.
struct Exposed {};

/// The window is on this monitor now.
struct MonitorEntered {
    Monitor monitor;
};

/// The close button, the desktop or a signal asks for it.
struct CloseRequested {};

using WindowEvent = std::variant<KeyEvent, TextTyped, CursorMoved, CursorLeft, WheelTurned, MouseButtonEvent,
                                 FocusGained, FocusLost, Exposed, MonitorEntered, CloseRequested>;

} // namespace platform
