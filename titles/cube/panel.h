// The bottom screen: the program's name, and a lamp for each face that grows as the face turns to the eye.
#pragma once

#include "gpu.h"

/// Draws what never changes into the target's background.
void create_panel(RenderTarget* target);

void draw_panel(const RenderTarget* target, Vec4 attitude);
