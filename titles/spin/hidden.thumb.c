#include "spin.h"

enum { disguise = 0x40000000 };

static u32 mix(u32 count) {
    u32 sum = 1;
    while (count-- != 0) sum = (sum << 5 | sum >> 27) ^ (sum + count);
    return sum;
}

static const char* volatile disguised_mix = (const char*)mix + disguise;

u32 hidden_checksum(u32 count) {
    return ((u32(*)(u32))(disguised_mix - disguise))(count);
}
