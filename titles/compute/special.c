// The instructions that only hand-written code uses: media arithmetic, the exclusive monitor, short vectors.
#include <arm_acle.h>

#include "compute.h"

u32 media_checksum(u32 rounds) {
    u32 state = 4;
    u32 sum = 0;
    for (u32 i = 0; i < rounds * 40; i++) {
        const u32 a = next_random(&state);
        const u32 b = next_random(&state);
        sum = mix(sum, __uadd8(a, b));
        sum = mix(sum, __sel(a, b));
        sum = mix(sum, __qsub16(a, b) ^ __shasx(a, b) ^ __uqadd8(a, b));
        sum = mix(sum, __usada8(a, b, sum) ^ __sxtab16(a, b));
        sum = mix(sum, __ssat((i32)a >> 12, 16) + __usat((i32)b >> 22, 8) + __ssat16(a, 12));
        sum = mix(sum, __qadd(a, __qdbl(b)) ^ __smlad(a, b, sum) ^ __smlawt(a, b, sum));
        sum = mix_wide(sum, __smlsldx(a, b, sum));
    }
    return sum;
}

/// Gives 0 if the value was stored.
static u32 store_exclusive(u32* place, u32 value) {
    u32 status;
    __asm__ volatile("strex %0, %1, [%2]" : "=&r"(status) : "r"(value), "r"(place) : "memory");
    return status;
}

u32 exclusive_checksum(u32 rounds) {
    static u8 byte;
    static u16 half;
    static u32 word;
    static u64 pair;
    u32 state = 5;
    u32 sum = 0;
    for (u32 i = 0; i < rounds * 10; i++) {
        const u32 value = next_random(&state);
        sum = mix(sum, __atomic_add_fetch(&byte, value, __ATOMIC_RELAXED));
        sum = mix(sum, __atomic_xor_fetch(&half, value, __ATOMIC_RELAXED));
        sum = mix(sum, __atomic_exchange_n(&word, value, __ATOMIC_SEQ_CST));
        sum = mix_wide(sum, __atomic_add_fetch(&pair, value, __ATOMIC_RELAXED));
        sum = mix(sum, store_exclusive(&word, 0)); // fails: the last store has cleared the monitor
    }
    return sum;
}

u32 vector_checksum(u32 rounds) {
    enum { length = 4, fpscr_length_field = (length - 1) << 16 };
    u32 state = 6;
    u32 sum = 0;
    for (u32 i = 0; i < rounds * 10; i++) {
        float values[2 * length];
        for (int k = 0; k < 2 * length; k++) values[k] = (float)(next_random(&state) >> 8) / 1024;
        __asm__ volatile("vldmia %0, {s8-s15}\n"
                         "vmov.f32 s0, s15\n"
                         "vmsr fpscr, %1\n"
                         "vmla.f32 s8, s12, s0\n"
                         "vsqrt.f32 s12, s8\n"
                         "vmsr fpscr, %2\n"
                         "vstmia %0, {s8-s15}"
                         :
                         : "r"(values), "r"(fpscr_length_field), "r"(0)
                         : "s0", "s8", "s9", "s10", "s11", "s12", "s13", "s14", "s15", "memory");
        for (int k = 0; k < 2 * length; k++) sum = mix_float(sum, values[k]);
    }
    return sum;
}
