// A script interpreter: a switch that becomes a jump table, and calls through pointers.
#include "workloads.h"

static u8 script[256];

static u32 halve(u32 value) {
    return value / 2;
}

static u32 tenth(u32 value) {
    return value / 10;
}

static u32 width(u32 value) {
    return __builtin_clz(value | 1);
}

static u32 scatter(u32 value) {
    return value * 0x9E3779B1;
}

static u32 (*const builtins[])(u32) = {halve, tenth, width, scatter};

static NOINLINE u32 run_script(u32 value) {
    u32 slots[4] = {1, 2, 3, 4};
    for (u32 at = 0; at < sizeof script; ++at) {
        u32* slot = &slots[script[at] % 4];
        switch (script[at] >> 4) {
        case 0: value += *slot; break;
        case 1: value -= *slot; break;
        case 2: value ^= *slot; break;
        case 3: value *= *slot | 1; break;
        case 4: value = value << (*slot & 15) | 1; break;
        case 5: value += (i32)value >> (*slot & 15); break;
        case 6: *slot = value; break;
        case 7: value += (i16)*slot; break;
        case 8: value += (i32)value < (i32)*slot; break;
        case 9: at += value & 1; break;
        case 10: value += builtins[script[at] % 4](value); break;
        case 11: value = ~value; break;
        default: *slot += at;
        }
    }
    return value;
}

u32 OWN(switching)(u32 seed) {
    for (u32 i = 0; i < sizeof script; ++i) script[i] = next_random(&seed) >> 24;
    return run_script(run_script(seed));
}
