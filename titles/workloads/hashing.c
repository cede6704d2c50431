// The rounds of SHA-256, with constants of our own: long runs of arithmetic on more values than registers.
#include "workloads.h"

static u32 constants[64];

static u32 rotate(u32 value, u32 amount) {
    return value >> amount | value << (32 - amount);
}

static NOINLINE void compress(u32 state[8], u32 words[64]) {
    for (u32 i = 16; i < 64; ++i) {
        const u32 early = words[i - 15], late = words[i - 2];
        words[i] = words[i - 16] + (rotate(early, 7) ^ rotate(early, 18) ^ early >> 3) + words[i - 7] +
                   (rotate(late, 17) ^ rotate(late, 19) ^ late >> 10);
    }
    u32 a = state[0], b = state[1], c = state[2], d = state[3];
    u32 e = state[4], f = state[5], g = state[6], h = state[7];
    for (u32 i = 0; i < 64; ++i) {
        const u32 first = h + (rotate(e, 6) ^ rotate(e, 11) ^ rotate(e, 25)) + ((e & f) ^ (~e & g)) +
                          constants[i] + words[i];
        const u32 second = (rotate(a, 2) ^ rotate(a, 13) ^ rotate(a, 22)) + ((a & b) ^ (a & c) ^ (b & c));
        h = g, g = f, f = e, e = d + first;
        d = c, c = b, b = a, a = first + second;
    }
    state[0] += a, state[1] += b, state[2] += c, state[3] += d;
    state[4] += e, state[5] += f, state[6] += g, state[7] += h;
}

u32 OWN(hashing)(u32 seed) {
    u32 state[8], words[64];
    for (u32 i = 0; i < 64; ++i) constants[i] = next_random(&seed);
    for (u32 i = 0; i < 8; ++i) state[i] = next_random(&seed);
    for (u32 block = 0; block < 3; ++block) {
        for (u32 i = 0; i < 16; ++i) words[i] = __builtin_bswap32(next_random(&seed));
        compress(state, words);
    }
    return state[0] ^ state[7];
}
