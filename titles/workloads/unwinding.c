// Long jumps out of deep calls: returns that do not go where the caller's link says.
#include "workloads.h"

static void* escape[5];
static volatile u32 reached;

static NOINLINE u32 descend(u32 depth, u32 value) {
    reached = mix(reached, value);
    if (depth == 0 && value % 4 != 0) __builtin_longjmp(escape, 1);
    return depth == 0 ? value : mix(descend(depth - 1, value * 5 + depth), depth);
}

static NOINLINE u32 attempt(u32 value) {
    if (__builtin_setjmp(escape)) return ~reached;
    return descend(value >> 28, value >> 8);
}

u32 OWN(unwinding)(u32 seed) {
    u32 sum = reached = 0;
    for (u32 i = 0; i < 24; ++i) sum = mix(sum, attempt(next_random(&seed)));
    return sum;
}
