/*
 * Checks conversions against tables of values worked out by hand: pixels to and from 32-bit
 * colours, 24-bit floats to 32-bit ones, and virtual addresses to and from physical ones. Pixels
 * and addresses go through both directions, so each row of those tables also tests the inverse.
 */
#include <doctest/doctest.h>

#include "gpu/formats/color_format.h"
#include "gpu/formats/float_formats.h"
#include "memory/gpu_addresses.h"

using namespace gpu;

using enum ColorFormat;

TEST_CASE("pixels decode to canonical colours and encode back") {
    // A colour has red in its lowest byte and alpha in its highest. Short channels are widened by
    // repeating their top bits: in 0x8421 red is 16 of 31 and becomes 0x84, green is 33 of 63 and
    // becomes 0x86.
    const struct {
        ColorFormat format;
        u32 stored, color;
    } cases[] = {
        {Rgba8, 0x04030201, 0x01020304}, {Rgb8, 0x302010, 0xFF102030}, {Rgb565, 0xF800, 0xFF0000FF},
        {Rgb565, 0x07E0, 0xFF00FF00},    {Rgb565, 0x001F, 0xFFFF0000}, {Rgb565, 0x8421, 0xFF088684},
        {Rgb5A1, 0x0001, 0xFF000000},    {Rgb5A1, 0xFFFE, 0x00FFFFFF}, {Rgb5A1, 0x8082, 0x00081084},
        {Rgba4, 0x4321, 0x11223344},
    };
    for (const auto& c : cases) {
        CAPTURE(c.stored);
        u8 bytes[4];
        base::store(bytes, c.stored);
        CHECK(decode_pixel(c.format, bytes) == c.color);
        // Cleared so that a format of fewer than four bytes must leave the rest at zero.
        base::store(bytes, 0u);
        encode_pixel(c.format, c.color, bytes);
        CHECK(base::load<u32>(bytes) == c.stored);
    }
}

TEST_CASE("encoding cuts channels instead of rounding them") {
    const auto encoded = [](ColorFormat format, u32 color) {
        u8 bytes[2];
        encode_pixel(format, color, bytes);
        return base::load<u16>(bytes);
    };
    CHECK(encoded(Rgb5A1, 0x80FFFFFF) == 0xFFFF);
    CHECK(encoded(Rgb5A1, 0x7FFFFFFF) == 0xFFFE);
    // 7 >> 3 is 0 for red and blue, but 7 >> 2 is 1 for green, which sits at bit 5.
    CHECK(encoded(Rgb565, 0xFF070707) == 0x0020);
    CHECK(encoded(Rgba4, 0x0F1F2F3F) == 0x3210);
}

TEST_CASE("24-bit floats have no NaN and no denormals") {
    // Exponent 0x46 is 70, less the bias of 63 gives 2^7, and the fraction 0x9000 gives 1.5625:
    // 128 * 1.5625 = 200.
    CHECK(f24_to_f32(0x469000) == 200);
    CHECK(f24_to_f32(0xFFBF0000) == -1);
    CHECK(f24_to_f32(0xFF1234) == -INFINITY);
    // Compared as bits because -0 == 0 would hide a lost sign.
    CHECK(std::bit_cast<u32>(f24_to_f32(0x800123)) == 0x80000000);
    // The words run backwards: x is the low 24 bits of the last, and w the high 24 bits of the
    // first.
    CHECK(unpack_f24_vector(std::array{0x41000040u, 0x80004000u, 0x003F0000u}) == Vec4{1, 2, 3, 4});
}

TEST_CASE("addresses convert only inside VRAM and the linear heap") {
    constexpr u32 old_heap = 0x14000000, new_heap = 0x30000000;
    const struct {
        u32 heap, address, physical;
    } cases[] = {{old_heap, 0x1F5FFFFF, 0x185FFFFF},
                 {old_heap, 0x1F600000, 0x1F600000},
                 {old_heap, 0, 0},
                 {old_heap, 0x1BFFFFFF, 0x27FFFFFF},
                 {old_heap, 0x1C000000, 0x1C000000},
                 {new_heap, 0x3FFFFFFF, 0x2FFFFFFF},
                 {new_heap, 0x14000000, 0x14000000}};
    for (const auto& c : cases) {
        CHECK(memory::to_physical_address(c.address, c.heap) == c.physical);
        CHECK(memory::to_virtual_address(c.physical, c.heap) == c.address);
    }
}
