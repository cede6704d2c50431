// What the player does to the cube. The Circle Pad, the directional pad and the stylus spin it, and it keeps
// spinning for a while; tilting the console leans it; A, B, X, Y, L and R make it hop to one chime each.
#pragma once

#include "gpu.h"
#include "input.h"

typedef struct {
    /// Added to the cube's own slow turn.
    Vec4 turn, lean;
    float height;

    /// In turns a frame, to the right and downwards.
    float spin_right, spin_down;
    float rising;
    Input before;
} Play;

#define UNTOUCHED ((Play){.turn = {0, 0, 0, 1}, .lean = {0, 0, 0, 1}})

/// Once a frame.
void play_frame(Play* play, Input input);
