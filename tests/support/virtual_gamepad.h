// A gamepad that exists only for this process, plugged in for as long as it lives. A `GamepadHub` must be
// running; it hears of each change at its next poll.
#pragma once

class VirtualGamepad {
public:
    /// As SDL numbers them.
    enum Button { south, east, west, north, back, guide, start, left_stick, right_stick, dpad_up = 11 };
    enum Axis { left_x, left_y, right_x, right_y, left_trigger, right_trigger };

    explicit VirtualGamepad(const char* name);
    VirtualGamepad(const VirtualGamepad&) = delete;
    ~VirtualGamepad();

    void set(Button button, bool down);
    /// From -32768 (left, up, a trigger at rest) to 32767.
    void set(Axis axis, short value);

private:
    struct SDL_Joystick* joystick;
};
