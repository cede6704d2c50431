// Moving memory about: whole records, their fields of every width, and runs of bytes.
#include "workloads.h"

typedef struct {
    i32 position[3];
    i16 speed[3];
    u8 age;
    i8 spin;
    u32 color;
    u64 id;
} Particle;

static Particle particles[48], survivors[48];
static u8 packed[512], unpacked[2048];

static NOINLINE u32 advance(void) {
    u32 count = 0;
    for (Particle* particle = particles; particle < particles + COUNT_OF(particles); ++particle) {
        for (u32 axis = 0; axis < 3; ++axis) particle->position[axis] += particle->speed[axis];
        particle->speed[1] += particle->spin;
        if (++particle->age % 8 != 0) survivors[count++] = *particle;
    }
    return count;
}

/// Each pair of bytes is a literal, or repeats some of what was written before.
static NOINLINE u32 unpack(void) {
    u8* to = unpacked;
    for (const u8* from = packed; from < packed + sizeof packed; from += 2) {
        const u32 distance = from[0] / 8 + 1;
        *to++ = from[1];
        if (distance > (u32)(to - unpacked)) continue;
        for (u32 left = from[0] % 8; left > 0; --left, ++to) *to = *(to - distance);
    }
    return to - unpacked;
}

u32 OWN(copying)(u32 seed) {
    for (u32 i = 0; i < COUNT_OF(particles); ++i) {
        const u32 x = next_random(&seed);
        particles[i] =
            (Particle){{x >> 8, x >> 9, x >> 10}, {x >> 16, x >> 12, x}, x >> 24, x >> 20, x, (u64)x * x};
    }
    for (u32 i = 0; i < sizeof packed; ++i) packed[i] = next_random(&seed) >> 24;

    u32 sum = 0;
    for (u32 step = 0; step < 4; ++step) {
        const Particle* last = &survivors[advance() - 1];
        sum = mix(sum, last->position[1] + last->speed[1] + (u32)(last->id >> 32));
    }
    for (u32 at = unpack(); at >= 16; at -= 16) sum = mix(sum, unpacked[at - 1]);
    return sum;
}
