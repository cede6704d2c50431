// ARM and Thumb code calling each other: directly, through a pointer, and as the last thing a function does.
#include "workloads.h"

u32 OTHER(bounce)(u32 depth, u32 value);

static u32 (*volatile other_bounce)(u32, u32) = OTHER(bounce);

NOINLINE u32 OWN(bounce)(u32 depth, u32 value) {
    if (depth == 0) return value;
    switch (value >> 30) {
    case 0: return OTHER(bounce)(depth - 1, value * 33 + 7);
    case 1: return other_bounce(depth - 1, value * 17) ^ depth;
    default: return mix(OTHER(bounce)(depth - 1, value * 5 + 1), value);
    }
}

u32 OWN(mixed)(u32 seed) {
    u32 sum = 0;
    for (u32 i = 0; i < 16; ++i) sum = mix(sum, OWN(bounce)(12, next_random(&seed)));
    return sum;
}
