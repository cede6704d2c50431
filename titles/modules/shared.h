// What the executable and its two modules give each other.
#pragma once

#include "runtime.h"

// The executable.
u32 mix(u32 sum, u32 value);

// "shapes"; "tally" takes them by name, by index and by place.
u32 shape_area(u32 shape, u32 size);
u32 shape_corners(u32 shape);
u32 shape_mark(u32 shape);
extern const u32 shape_count;

// "tally".
u32 tally_shapes(u32 rounds);
u32 tally_corners(void);
void tally_note(void);
