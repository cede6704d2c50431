// Divisions of 32 bits with quotients of every length, which enter the compiler's unrolled loop everywhere.
#include "workloads.h"

u32 OWN(remainders)(u32 seed) {
    u32 sum = 0;
    for (u32 i = 0; i < 64; ++i) {
        const u32 n = next_random(&seed);
        const u32 d = next_random(&seed) >> (i % 30 + 1) | 3;
        sum = mix(sum, n / d + (u32)((i32)seed % (i32)d));
    }
    return sum;
}
