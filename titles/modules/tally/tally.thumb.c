// The module that stays. It calls the other one and the executable, and is called by both.
#include "../shared.h"

static u32 first_sum = 7;
static u32 notes;

/// Stands in for every import that is not there.
u32 tally_missing(void) {
    return 0;
}

void tally_note(void) {
    ++notes;
}

u32 tally_corners(void) {
    return shape_corners(0) + shape_corners(1) + shape_corners(2);
}

u32 tally_shapes(u32 rounds) {
    u32 sum = first_sum++;
    for (u32 size = 0; size < rounds; ++size)
        for (u32 shape = 0; shape < shape_count; ++shape) sum = mix(sum, shape_area(shape, size));
    return sum + notes;
}
