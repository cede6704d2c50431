// The cube: six coloured faces with rounded edges and an inlaid pattern, lit for every fragment.
#pragma once

#include "gpu.h"

enum { FACE_COUNT = 6 };

/// 0xRRGGBB.
extern const u32 face_colors[FACE_COUNT];

void create_cube(void);

/// Draws the cube onto the top screen, with its mirror image in the floor.
void draw_cube(Vec4 attitude, float height);

/// 1 when the face looks straight at the eye, -1 when straight away.
float face_towards_eye(u32 face, Vec4 attitude);
