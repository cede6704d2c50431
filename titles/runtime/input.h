// What the player holds, read from the input service's shared block.
#pragma once

#include "ipc.h"

enum {
    BUTTON_A = 1 << 0,
    BUTTON_B = 1 << 1,
    BUTTON_SELECT = 1 << 2,
    BUTTON_START = 1 << 3,
    BUTTON_RIGHT = 1 << 4,
    BUTTON_LEFT = 1 << 5,
    BUTTON_UP = 1 << 6,
    BUTTON_DOWN = 1 << 7,
    BUTTON_R = 1 << 8,
    BUTTON_L = 1 << 9,
    BUTTON_X = 1 << 10,
    BUTTON_Y = 1 << 11,
};

typedef struct {
    u32 held, pressed, released;
    /// From -156 to 156; up is positive.
    i16 circle_x, circle_y;
    u16 touch_x, touch_y;
    bool touching;
    i16 gravity[3], rotation[3];
} Input;

/// Maps the block and switches the motion sensors on.
void open_input(void);
void close_input(void);

/// Waits until the service has written the next frame's input.
void wait_for_input(void);

Input read_input(void);
