// Checksums over code of many kinds. Whatever runs this title must print expected.txt, as qemu-arm does.
#pragma once

#include "runtime.h"

/// Each function folds its results into one word, and takes about as long as `rounds` says.
typedef struct {
    u32 (*integer)(u32 rounds);
    u32 (*wide)(u32 rounds);
    u32 (*floating)(u32 rounds);
} Workloads;

/// The workloads' C, compiled for each instruction set.
extern const Workloads arm_workloads;
extern const Workloads thumb_workloads;

// What a compiler does not emit by itself; ARM only.
u32 media_checksum(u32 rounds);
u32 exclusive_checksum(u32 rounds);
u32 vector_checksum(u32 rounds);

static inline u32 next_random(u32* state) {
    *state ^= *state << 13;
    *state ^= *state >> 17;
    *state ^= *state << 5;
    return *state;
}

static inline u32 mix(u32 sum, u32 value) {
    return ((sum << 5 | sum >> 27) ^ value) * 0x01000193;
}

static inline u32 mix_wide(u32 sum, u64 value) {
    return mix(mix(sum, (u32)value), (u32)(value >> 32));
}

static inline u32 mix_float(u32 sum, float value) {
    const union {
        float value;
        u32 bits;
    } both = {value};
    return mix(sum, both.bits);
}

static inline u32 mix_double(u32 sum, double value) {
    const union {
        double value;
        u64 bits;
    } both = {value};
    return mix_wide(sum, both.bits);
}
