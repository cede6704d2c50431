// The module that comes and goes. It has pointers to its own code among its constants and in its data,
// and one to an import.
#include "../shared.h"

static u32 triangle(u32 size) {
    return size * size / 2;
}

static u32 square(u32 size) {
    return size * size;
}

static u32 hexagon(u32 size) {
    return size * size * 13 / 5;
}

static u32 (*const areas[])(u32) = {triangle, square};
static u32 (*volatile last_area)(u32) = hexagon;
static const u8 corners[] = {3, 4, 6};
static u32 (*volatile imported)(u32, u32) = mix;
static u32 calls;

const u32 shape_count = COUNT_OF(corners);

/// The tables of exceptions have distances like these, some beside a flag.
__asm__(".pushsection .rodata\n"
        ".balign 4\n"
        ".reloc ., R_ARM_PREL31, mix\n"
        ".word 0x80000000\n"
        ".reloc ., R_ARM_PREL31, shape_mark\n"
        ".word 0\n"
        ".word mix(TARGET2)\n"
        ".popsection");

u32 shape_area(u32 shape, u32 size) {
    if (++calls % 100 == 0) tally_note();
    return shape < COUNT_OF(areas) ? areas[shape](size) : last_area(size);
}

u32 shape_corners(u32 shape) {
    return imported(1, 2) == mix(1, 2) ? corners[shape] : 0;
}

/// Jumps out of the module instead of calling.
u32 shape_mark(u32 shape) {
    return mix(shape, 1);
}
