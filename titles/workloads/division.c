// Divisions of 32 and 64 bits, which this processor leaves to the compiler's library, and carry chains.
#include "workloads.h"

u32 OWN(division)(u32 seed) {
    u64 sum = 0;
    for (u32 i = 0; i < 16; ++i) {
        const u64 high = next_random(&seed);
        const u64 n = high << 32 | next_random(&seed);
        const u64 d = (n * 0x2545F4914F6CDD1D >> i * 4) | 2;
        sum += n / d + n % d;
        sum ^= (u64)((i64)n / (i64)d) << 7;
        sum += (u32)n / (u32)d - (u32)((i32)high % (i32)(i + 3));
    }
    return (u32)(sum ^ sum >> 32);
}
