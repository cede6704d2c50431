// Which key and which gamepad button plays each of the console's controls. Every control has exactly one of
// each; one key may serve several controls.
#pragma once

#include "platform/keys.h"

namespace frontend {

struct Keys {
    using Key = platform::Key;

    Key a = Key::KeyX;
    Key b = Key::KeyZ;
    Key x = Key::KeyS;
    Key y = Key::KeyA;
    Key l = Key::KeyQ;
    Key r = Key::KeyW;
    Key start = Key::Enter;
    Key select = Key::Backspace;
    Key up = Key::ArrowUp;
    Key down = Key::ArrowDown;
    Key left = Key::ArrowLeft;
    Key right = Key::ArrowRight;
    Key circle_up = Key::KeyI;
    Key circle_down = Key::KeyK;
    Key circle_left = Key::KeyJ;
    Key circle_right = Key::KeyL;
    Key zl = Key::Digit1;
    Key zr = Key::Digit2;
    Key c_up = Key::KeyT;
    Key c_down = Key::KeyG;
    Key c_left = Key::KeyF;
    Key c_right = Key::KeyH;

    bool operator==(const Keys&) const = default;
};

/// The Circle Pad and the C-Stick always take the gamepad's two sticks.
struct PadButtons {
    using Button = platform::GamepadButton;

    Button a = Button::East;
    Button b = Button::South;
    Button x = Button::North;
    Button y = Button::West;
    Button l = Button::LeftTrigger;
    Button r = Button::RightTrigger;
    Button start = Button::Start;
    Button select = Button::Select;
    Button up = Button::DPadUp;
    Button down = Button::DPadDown;
    Button left = Button::DPadLeft;
    Button right = Button::DPadRight;
    Button zl = Button::LeftTrigger2;
    Button zr = Button::RightTrigger2;

    bool operator==(const PadButtons&) const = default;
};

} // namespace frontend
