// The kinds of work that a title does, each small and each ending in a checksum. Every file but main.c is
// compiled twice, as ARM and as Thumb code, and all of it also compiles for the computer itself.
#pragma once

#include "runtime.h"

#define JOIN_NOW(left, right) left##_##right
#define JOIN(left, right) JOIN_NOW(left, right)

/// The build sets VARIANT to arm or thumb, and OTHER_VARIANT to the one that is left.
#define OWN(name) JOIN(name, VARIANT)
#define OTHER(name) JOIN(name, OTHER_VARIANT)

#define NOINLINE __attribute__((noinline, noclone))

/// The top bits are the good ones.
static inline u32 next_random(u32* state) {
    return *state = *state * 1664525 + 1013904223;
}

static inline u32 mix(u32 sum, u32 value) {
    return (sum << 5 | sum >> 27) + value;
}
