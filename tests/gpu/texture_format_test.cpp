#include <doctest/doctest.h>

#include "gpu/formats/texture_format.h"
#include "support/raster_scene.h"

using namespace gpu;

using enum TextureFormat;

TEST_CASE("each format decodes its second texel") {
    struct Case {
        TextureFormat format;
        std::vector<u8> bytes;
        u32 texel; // alpha, blue, green, red
    };
    const Case cases[] = {
        {Rgba8, {0, 0, 0, 0, 0x40, 0x30, 0x20, 0x10}, 0x40302010},
        {Rgb8, {0, 0, 0, 0x30, 0x20, 0x10}, 0xFF302010},
        {Rgba5551, {0, 0, 0x42, 0xFC}, 0x00088CFF},
        {Rgb565, {0, 0, 0x42, 0xFC}, 0xFF108AFF},
        {Rgba4, {0, 0, 0x21, 0x43}, 0x11223344},
        {La8, {0, 0, 0x12, 0x34}, 0x12343434},
        {Hilo8, {0, 0, 0x12, 0x34}, 0xFF001234},
        {L8, {0, 0x56}, 0xFF565656},
        {A8, {0, 0x56}, 0x56000000},
        {La4, {0, 0x56}, 0x66555555},
        {L4, {0x56}, 0xFF555555},
        {A4, {0x56}, 0x55000000},
        {static_cast<TextureFormat>(0x10000), {1, 2, 3, 4, 5, 6, 7, 8}, 0},
    };
    for (const auto& [format, bytes, texel] : cases) {
        INFO(texture_format_name(format));
        CHECK(decode_texel(bytes, format, 8, 1, 0) == texel);
        CHECK(decode_texel(std::span(bytes).first(bytes.size() - 1), format, 8, 1, 0) == 0);
    }
    CHECK(texture_format_name(static_cast<TextureFormat>(14)) == "Unknown(14)");
}

TEST_CASE("compressed blocks clamp their second colour, and store alpha column by column") {
    std::vector<u8> bytes;
    base::append<u64>(bytes, 0xFEDCBA9876543210);
    // Differential: red 31 + 3, green 0 - 4, blue 16 + 1; the smallest modifier, +2, everywhere.
    base::append<u64>(bytes, 0xFB04810200000000);
    CHECK(decode_texel(bytes, Etc1A4, 8, 0, 1) == 0x118602FF);
    CHECK(decode_texel(bytes, Etc1A4, 8, 3, 0) == 0xCC8E02FF);
    CHECK(decode_texel(bytes, Etc1A4, 8, 4, 0) == 0);
    CHECK(decode_texel(std::span(bytes).first(15), Etc1A4, 8, 0, 1) == 0);
}

TEST_CASE("texels lie in tiles, in Z order, level after level") {
    std::vector<u8> bytes(16 * 16 + 8 * 8);
    for (size_t k = 0; k < bytes.size(); ++k) bytes[k] = static_cast<u8>(k < 256 ? k : 319 - k);
    const auto texels = decode_texture(bytes, A8, 16, 16, 2);
    REQUIRE(texels.size() == bytes.size());
    CHECK((texels[5 * 16 + 2] >> 24) == 0b100110);
    CHECK((texels[8 * 16 + 1] >> 24) == 128 + 1);
    CHECK((texels[256 + 8] >> 24) == 63 - 2);
    CHECK(decode_texture(bytes, A8, 2, 4, 9).size() == 8 + 2);

    // Narrower than a tile: only the compressed formats move on to a second row of tiles.
    CHECK(decode_texel(bytes, A8, 4, 1, 8) == decode_texel(bytes, A8, 4, 1, 0));
    CHECK(decode_texel(bytes, Etc1, 4, 1, 8) == decode_texel(std::span(bytes).subspan(32), Etc1, 4, 1, 0));
}

TEST_CASE("whole textures, single texels and patches agree") {
    SceneRandom random(1);
    for (u32 code = 0; !texture_format_name(static_cast<TextureFormat>(code)).starts_with("Unknown");
         ++code) {
        const auto format = static_cast<TextureFormat>(code);
        INFO(texture_format_name(format));
        std::vector<u8> odd(texture_byte_length(format, 21, 11, 1));
        random.fill(odd);
        base::FrameVector<u32> one_by_one;
        for (u32 k = 0; k < 21 * 11; ++k) one_by_one.push_back(decode_texel(odd, format, 21, k % 21, k / 21));
        CHECK(decode_texture(odd, format, 21, 11, 1) == one_by_one);

        std::vector<u8> before(texture_byte_length(format, 32, 16, 2));
        random.fill(before);
        std::vector<u8> after = before;
        after[after.size() / 2] ^= 0xFF;
        after.back() ^= 0xFF;
        base::FrameVector<u32> texels = decode_texture(before, format, 32, 16, 2);
        CHECK(patch_texture(texels, before, after, format, 32, 16, 2) == 2);
        CHECK(texels == decode_texture(after, format, 32, 16, 2));
    }
}
