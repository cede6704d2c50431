// A little of everything that makes functions hard to find: jump tables, literals, code pointers in data,
// Thumb code, a module with imports and exports, and division routines for the host to take over.
#include "runtime.h"

u32 thumb_mix(u32 value, u32 (*step)(u32));
u32 thumb_case(u32 kind, u32 value);

// The quotient comes back in the low half and the remainder in the high one; of 64 bits, only the quotient.
u64 uidivmod(u32 dividend, u32 divisor);
u64 idivmod(i32 dividend, i32 divisor);
u64 uldivmod(u64 dividend, u64 divisor);
i64 ldivmod(i64 dividend, i64 divisor);

__attribute__((noipa)) u32 by_case(u32 kind, u32 value) {
    switch (kind) {
    case 0: return value / 10;
    case 1: return value * 7 + 1;
    case 2: return (u32)((float)(value & 0xFFFF) * 1.37f);
    case 3: return value ^ 0x12345678;
    case 4: return value % (kind + 3);
    default: return ~value;
    }
}

static u32 rotate(u32 value) {
    return value << 5 | value >> 27;
}

static u32 square(u32 value) {
    return value * value + 3;
}

u32 (*volatile steps[])(u32) = {rotate, square};

int main(void) {
    u32 value = 1;
    u64 quotients = 0;
    for (u32 i = 1; i <= 1000; ++i) {
        value = thumb_mix(by_case(i % 6, value) + thumb_case(i % 5, i), steps[i & 1]);
        const u64 wide = (u64)value * value;
        quotients += uidivmod(value, i) + idivmod((i32)value, -(i32)i - 1);
        quotients += uldivmod(wide, i) + (u64)ldivmod((i64)wide, -(i64)i - 1);
    }
    print("variety %08X %016llX\n", value, quotients);
    return 0;
}
