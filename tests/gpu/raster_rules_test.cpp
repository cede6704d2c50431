// Values worked out by hand, for what the plain rasterizer and the real one could get wrong together.
#include <doctest/doctest.h>

#include <cmath>

#include "gpu/command/lut_ports.h"
#include "gpu/formats/float_formats.h"
#include "support/raster_scene.h"

using namespace gpu;

namespace {

constexpr u32 white = 0xFFFFFFFF, clamp_to_border = 0x1100;

struct SmallScene : RasterScene {
    SmallScene() : RasterScene(16, 16) {}

    RasterStats fill(const Vec4& color = {1, 1, 1, 1}, f32 z = -0.5f) {
        return draw(flat_quad(-1, -1, 1, 1, color, z));
    }

    // Takes corners in pixels counted from the bottom left: 0 becomes -1, 4 becomes -0.5 and 16
    // becomes 1.
    RasterStats draw_corners(std::initializer_list<std::array<f32, 2>> pixels) {
        std::vector<ShadedVertex> vertices;
        for (const auto& [x, y] : pixels)
            vertices.push_back({.position = {x / 8 - 1, y / 8 - 1, -0.5f, 1}, .color = {1, 1, 1, 1}});
        return draw(vertices);
    }
};

} // namespace

TEST_CASE_FIXTURE(SmallScene,
                  "both windings cover the same pixels, and a slanted edge leaves its centres out") {
    // A pixel's centre lies inside when x + y + 1 < 4, which leaves 3 + 2 + 1 = 6 pixels. Centres
    // such as (0.5, 3.5) lie on the slanted edge itself and do not count.
    CHECK(draw_corners({{0, 0}, {4, 0}, {0, 4}}).pixels_written == 6);
    CHECK(draw_corners({{0, 0}, {0, 4}, {4, 0}}).pixels_written == 6);
    for (u32 k = 0; k < 256; ++k) CHECK(pixel(k % 16, k / 16) == (k % 16 + k / 16 < 3 ? white : 0));
}

TEST_CASE("a mesh covers every pixel exactly once, however far its corners lie") {
    for (const f32 reach : {1.5f, 1e3f, 1e6f, 1e12f, 1e30f}) {
        RasterScene scene(64, 64);
        // Inverting turns 0 into white the first time and back into 0 the second, so a gap and a
        // pixel drawn twice both show. The count of writes also catches a pixel drawn three times.
        scene.registers[reg::logic_op] = static_cast<u32>(LogicOp::invert);
        // The hub lies on a pixel's centre, and so do its horizontal, vertical and diagonal spokes.
        constexpr f32 hub = 1.0f / 64, rim[][2] = {{1, 0},   {1, 1},     {0, 1},  {-1, 1}, {-1, 0.3f},
                                                   {-1, -1}, {0.7f, -1}, {1, -1}, {1, 0}};
        // The hub is at (1 / 64 + 1) * 32 = 32.5 pixels. The rim ends with the point it starts
        // with, which closes the ring of eight triangles, and even the smallest reach puts it
        // outside the picture.
        std::vector<ShadedVertex> fan{{.position = {hub, hub, 0, 1}}};
        for (const auto& [x, y] : rim) fan.push_back({.position = {hub + x * reach, hub + y * reach, 0, 1}});
        scene.registers[reg::primitive_config] = 2 << 8;
        INFO(reach);
        CHECK(scene.draw(fan).pixels_written == 64 * 64);
        CHECK(scene.pixels() == std::vector<u32>(64 * 64, white));
    }
}

TEST_CASE("the bottom left pixel lies in the last row of the buffer, unless the picture is flipped") {
    RasterScene scene(240, 400);
    const auto corner = flat_quad(-1, -1, -1 + 2.0f / 240, -1 + 2.0f / 400);
    scene.draw(corner);
    // Word 94122 is pixel (0, 399) counted from the top: the 50th row of tiles starts at 49 * 8 *
    // 240 = 94080, and in a tile the bits of x and y alternate, which puts row 7 of column 0 at 2
    // + 8 + 32 = 42.
    CHECK(base::load<u32>(&scene.vram()[4 * 94122]) == white);
    CHECK(base::load<u32>(&scene.vram()[0]) == 0);
    scene.registers[reg::framebuffer_size] &= ~(1u << 24);
    scene.draw(corner);
    CHECK(base::load<u32>(&scene.vram()[0]) == white);
}

TEST_CASE_FIXTURE(SmallScene, "the colour buffer's register numbers the format with an alpha bit first") {
    // Opaque red fills just red and alpha, so the word shows the layout: 0xF801 ends in a single
    // bit of alpha, 0xF800 has none, and 0xF00F has four bits for each.
    for (const auto& [code, stored] : {std::pair{2, 0xF801}, {3, 0xF800}, {7, 0xF00F}}) {
        registers[reg::color_buffer_format] = code << 16;
        fill({1, 0, 0, 1});
        CHECK(base::load<u16>(color_bytes(3, 3)) == stored);
    }
}

TEST_CASE("a sprite over a panel of the same depth has no holes") {
    RasterScene scene(64, 64);
    SceneRandom random(1);
    const auto quad = [&](f32 least, f32 most, f32 z) {
        const auto side = [&] { return random.between(least, most); };
        // Braces evaluate the calls of `side` from left to right. As plain arguments their order
        // would be up to the compiler, and the same seed could give other quads.
        return std::apply(flat_quad, std::tuple{-side(), -side(), side(), side(), Vec4{1, 1, 1, 1}, z});
    };
    for (int pair = 0; pair < 20; ++pair) {
        const f32 z = -random.between(0, 1);
        scene.registers[reg::depth_color_mask] = 0x1F00;
        scene.draw(quad(0.8f, 1, z));
        // The sprite is tested for equal depth and writes none, so a depth that depended on the
        // quad's own corners would cost it pixels.
        scene.registers[reg::depth_color_mask] = 0xF01 | static_cast<u32>(CompareFunction::equal) << 4;
        const RasterStats sprite = scene.draw(quad(0.2f, 0.7f, z));
        CHECK(sprite.pixels_written > 100);
        CHECK(sprite.depth_failures == 0);
    }
}

TEST_CASE("an opaque white wall stays so under perspective") {
    RasterScene scene(64, 64);
    scene.registers[reg::alpha_test] = 0xFF01 | static_cast<u32>(CompareFunction::equal) << 4;
    auto wall = flat_quad(-1, -1, 1, 1);
    for (ShadedVertex& corner : wall) {
        // Scaling all four components leaves a corner where it is on the screen but gives the two
        // sides different w. Colours then go through a division, and an alpha that came out a hair
        // below 1 would be cut to 254 and fail the test for 255.
        const f32 w = corner.position[0] < 0 ? 1.3f : 7.7f;
        for (f32& component : corner.position) component *= w;
    }
    CHECK(scene.draw(wall).alpha_failures == 0);
    CHECK(scene.pixels() == std::vector<u32>(64 * 64, white));
}

TEST_CASE_FIXTURE(SmallScene, "depth is cut to the buffer's steps, and a w-buffer multiplies it") {
    registers[reg::depth_color_mask] |= 1 << 12;
    fill();
    // Depth 0.5 of 16777215 steps is 8388607.5, and the half is cut off.
    CHECK(depth_word(5, 5) == 8388607);

    auto quad = flat_quad(-2, -2, 2, 2, {}, -0.25f);
    // With w = 2 the corners still land on those of the picture, and depth is 0.25 / 2 = 0.125.
    // The w-buffer multiplies by w again: 0.25 * 65535 = 16383.75, stored as 16383.
    for (ShadedVertex& vertex : quad) vertex.position[3] = 2;
    registers[reg::depth_map_enable] = 0;
    registers[reg::depth_buffer_format] = 0;
    draw(quad);
    CHECK(base::load<u16>(&vram()[depth_offset]) == 16383);
}

TEST_CASE_FIXTURE(SmallScene, "a slanted surface drawn a second time has the same depth") {
    const auto triangles =
        std::vector<ShadedVertex>{{{-1, -1, -0.1f, 1}}, {{2, -2, -1.7f, 2}}, {{0, 3, -1, 3}}};
    for (const u32 format : {0, 2, 3}) {
        registers[reg::depth_buffer_format] = format;
        registers[reg::depth_color_mask] = 0x1F00;
        const RasterStats first = draw(triangles);
        REQUIRE(first.pixels_written > 20);
        // The first pass wrote depth without a test; this one lets only equal depth through. Equal
        // counts mean that no pixel missed its own depth.
        registers[reg::depth_color_mask] = 0xF01 | static_cast<u32>(CompareFunction::equal) << 4;
        CHECK(draw(triangles) == first);
    }
}

TEST_CASE_FIXTURE(SmallScene, "alpha, fog and blending truncate") {
    registers[reg::alpha_test] = 128 << 8 | static_cast<u32>(CompareFunction::greater) << 4 | 1;
    // 128.9 is cut to 128, which is not greater than 128, so all 256 pixels fail; 129.1 becomes
    // 129 and passes. Rounding would let the first through too.
    CHECK(fill({1, 1, 1, 128.9f / 255}).alpha_failures == 256);
    CHECK(fill({0, 0, 0, 129.1f / 255}).pixels_written == 256);
    registers[reg::alpha_test] = 0;

    registers[reg::color_operation] = 1 << 8;
    registers[reg::blend_function] = 0x76760000;
    fill({1, 0, 0, 128.5f / 255});
    CHECK(pixel(0, 0) == pack_color(128, 0, 0, 128));
    registers[reg::color_operation] = 0;

    registers[reg::combiner_update] = 1 << 16 | 5;
    registers[reg::fog_color] = pack_color(100, 101, 0, 0);
    // A depth of 0.25, counted from the far end, is 0.75 * 128 = 96 with nothing left over, so the
    // fog factor is exactly 0.5: red (200 + 100) / 2 = 150, green 101 / 2 cut to 50, blue 255 / 2
    // cut to 127. Alpha is left alone.
    gpu.fog_lut.entries[96] = {0.5f, 0.25f};
    fill({200.5f / 255, 0, 1, 1}, -0.25f);
    CHECK(pixel(0, 0) == pack_color(150, 50, 127, 255));
}

TEST_CASE_FIXTURE(SmallScene, "every byte survives a texture, a combiner and a blend that change nothing") {
    std::vector<u32> texels;
    // Texel k has the byte k in all four channels, so each value from 0 to 255 is tried. Since
    // results are cut, one that came out slightly too small would show as k - 1.
    for (u32 k = 0; k < 256; ++k) texels.push_back(k * 0x01010101);
    set_texture(0, 16, 16, texels);
    set_stage(0, CombinerOperation::modulate, 0x03);
    registers[reg::color_operation] = 1 << 8;
    registers[reg::blend_function] = 0x0101'0101;
    fill();
    CHECK(pixels() == texels);
}

TEST_CASE_FIXTURE(SmallScene, "a picture whose texels end on pixel centres is whole, however it lies") {
    std::vector<u32> texels(64);
    for (u32 k = 0; k < 64; ++k) texels[k] = pack_color(k % 8, 7 - k / 8, 0, 255);
    set_texture(0, 8, 8, texels, clamp_to_border);
    registers[reg::texture_unit[0]] = white;
    set_stage(0, CombinerOperation::replace, 3);
    for (u32 way = 0; way < 8; ++way) {
        // Bit 0 mirrors across, bit 1 mirrors up and bit 2 swaps the axes. The same function turns
        // the corners' coordinates, which end at 1, and the expected texel, which ends at 7.
        const auto turned = [way](auto across, auto up, auto last) {
            if (bit(way, 0)) across = last - across;
            if (bit(way, 1)) up = last - up;
            return bit(way, 2) ? std::array{up, across} : std::array{across, up};
        };
        // The corners lie at 4.5 and 12.5 pixels, so pixel 4 samples the very edge of the picture.
        // Mirrored, it has the coordinate 1 and must still show column 7, not the border.
        std::vector<ShadedVertex> quad = flat_quad(-7.0f / 16, -7.0f / 16, 9.0f / 16, 9.0f / 16);
        for (ShadedVertex& corner : quad) corner.uv[0] = turned(corner.uv[0][0], corner.uv[0][1], 1.0f);
        draw(quad);
        INFO("way ", way);
        for (u32 k = 0; k < 64; ++k) {
            const auto [column, row] = turned(k % 8, k / 8, 7u);
            CHECK(pixel(4 + k % 8, 4 + k / 8) == pack_color(column, row, 0, 255));
        }
    }
}

TEST_CASE("a picture shows nothing of its border, at any angle and in perspective") {
    RasterScene scene(128, 128);
    scene.set_texture(0, 8, 8, std::vector<u32>(64, 0xFFFF0000), clamp_to_border);
    scene.registers[reg::texture_unit[0]] = white;
    scene.set_stage(0, CombinerOperation::replace, 3);
    const auto has_border = [&](std::vector<ShadedVertex> quad, auto place) {
        for (ShadedVertex& corner : quad) {
            corner.position = place(corner.position[0], corner.position[1]);
            // Turned round, the coordinate 1, where the border begins, falls on the left and
            // bottom edges, whose centres belong to the quad.
            corner.uv[0] = {1 - corner.uv[0][0], 1 - corner.uv[0][1]};
        }
        std::ranges::fill(scene.vram().first(4 * 128 * 128), 0);
        CHECK(scene.draw(quad).pixels_written > 2000);
        return std::ranges::count(scene.pixels(), white) != 0;
    };
    for (int degrees = 0; degrees < 360; degrees += 5) {
        INFO(degrees, " degrees");
        const f32 x = std::cos(degrees * 0.0174533f), y = std::sin(degrees * 0.0174533f);
        CHECK(!has_border(flat_quad(-0.5f, -0.5f, 0.5f, 0.5f), [=](f32 a, f32 b) {
            return Vec4{a * x - b * y, a * y + b * x, -0.5f, 1};
        }));
    }
    // The quad's corners lie on whole pixels, so each pixel along its edges has its centre on them.
    CHECK(!has_border(flat_quad(-0.5f, -0.5f, 0.5f, 0.5f), [](f32 a, f32 b) {
        return Vec4{a - b, a + b, -0.5f, 1};
    }));
    // A quad that leans so little has edges that pass many centres closely.
    for (const f32 sixteenths : {1, 2, 3}) {
        INFO("leaning by ", sixteenths, "/16 pixel");
        CHECK(!has_border(flat_quad(-63.0f / 128, -63.0f / 128, 65.0f / 128, 65.0f / 128), [=](f32 a, f32 b) {
            // A pixel is 2 / 128 = 1 / 64 wide in clip space, so a sixteenth of it is 1 / 1024.
            const f32 lean = sixteenths / 1024;
            return Vec4{b < 0 ? a : a - lean, a < 0 ? b : b + lean, -0.5f, 1};
        }));
    }
    for (const f32 w : {1.7f, 3.0f}) {
        CHECK(!has_border(flat_quad(-63.0f / 128, -63.0f / 128, 65.0f / 128, 65.0f / 128), [=](f32 a, f32 b) {
            return b < 0 ? Vec4{a, b, -0.5f, 1} : Vec4{a * w / 2, b * w, -0.5f * w, w};
        }));
    }
}

TEST_CASE_FIXTURE(SmallScene, "the combiner buffer lags a stage behind its updates") {
    constexpr u32 initial = 0x40302010, constant = 0x80706050;
    for (const auto& [reader, expected] :
         {std::pair{0, 0u}, {1, initial}, {2, 0x40706050u}, {5, 0x40706050u}}) {
        reset_registers();
        registers[reg::combiner_buffer_color] = initial;
        // Stage 0 updates only the colour of the buffer, so the constant's 0x706050 joins the
        // initial alpha, 0x40. Stage 1 still sees the initial value and stage 2 is the first to
        // see the new one; stage 0 itself reads 0.
        registers[reg::combiner_update] = 1 << 8;
        registers[reg::combiner_stage[0] + 3] = constant;
        set_stage(0, CombinerOperation::replace, 0xE);
        set_stage(reader, CombinerOperation::replace, 0xD);
        fill();
        CHECK(pixel(0, 0) == expected);
    }
}

TEST_CASE("the short floats of lighting have no denormals, those of noise no infinity") {
    CHECK(lighting_f16_to_f32(0xC100) == -2.5f);
    // Exponent 0 still has its leading one here: half a mantissa gives 1.5 * 2^-15.
    CHECK(lighting_f16_to_f32(0x0200) == 0x1.8p-15f);
    CHECK(std::isinf(lighting_f16_to_f32(0x7C00)));
    CHECK(std::isnan(lighting_f20_to_f32(0x7F001)));
    CHECK(lighting_f20_to_f32(0xFFF3F800) == 1.5f);
    CHECK(lighting_f20_to_f32(0x80000) == 0);
    // For noise, exponent 0 is a denormal, 0.5 * 2^-14, and exponent 31 on the next line is an
    // ordinary power, 2^16.
    CHECK(proctex_f16_to_f32(0x8200) == -0x1p-15f);
    CHECK(proctex_f16_to_f32(0x7C00) == 65536);
}

TEST_CASE_FIXTURE(SmallScene, "each lighting table dims its own share of a highlight, and no other") {
    using Channels = std::array<int, 4>;
    constexpr u32 grey = 1 << 20 | 1 << 10 | 1, full = 0xFFF, half = 0x800;
    // Full tables give 100 + 60 = 160. Table 0 halves the 100, table 1 the 60, tables 4 to 6 the
    // 60 in one channel each, and table 3 the alpha. The light's own tables, 8 + light and 16 +
    // light, halve both terms, which gives 80.
    const auto expected = [](u32 table, u32 light) -> Channels {
        if (table == 8 + light || table == 16 + light) return {80, 80, 80, 255};
        switch (table) {
        case 0: return {110, 110, 110, 255};
        case 1: return {130, 130, 130, 255};
        case 3: return {160, 160, 160, 127};
        case 4: return {160, 160, 130, 255};
        case 5: return {160, 130, 160, 255};
        case 6: return {130, 160, 160, 255};
        default: return {160, 160, 160, 255};
        }
    };
    registers[reg::lighting_enable] = 1;
    registers[reg::lighting_config0] = 8 << 4 | 1 << 3;
    set_stage(0, CombinerOperation::replace, 2);

    for (u32 light = 0; light < 8; ++light) {
        registers[reg::light_permutation] = light;
        registers[reg::light + 16 * light] = 100 * grey;
        registers[reg::light + 16 * light + 1] = 60 * grey;
        for (u32 halved = 0; halved < LightingLuts::table_count; ++halved) {
            for (u32 table = 0; table < LightingLuts::table_count; ++table) {
                registers[reg::lighting_lut_index] = table << 8;
                write_lighting_lut_data(gpu.lighting_luts, registers,
                                        std::vector<u32>(256, table == halved ? half : full));
            }
            fill();
            INFO("light ", light, ", table ", halved);
            for (u32 channel = 0; channel < 4; ++channel)
                CHECK(std::abs(int(bits(pixel(5, 5), 8 * channel, 8)) - expected(halved, light)[channel]) <=
                      1);
        }
    }
}

TEST_CASE_FIXTURE(SmallScene, "the hardware renderer's summary of the lighting") {
    set_light(1);
    registers[reg::light_count] = 1;
    registers[reg::light_permutation] = 0x05;
    registers[reg::lighting_config0] = 1 << 28 | 2 << 22 | 3 << 24 | 1 << 17 | 4 << 4 | 1;
    registers[reg::lighting_config1] = ~(1u << 21 | 1 << (8 + 5) | 1 << 24);
    registers[reg::lighting_lut_input] = 2 << 20 | 4 << 8;
    registers[reg::lighting_lut_scale] = 7 << 20;
    const LightingConfig config = *lighting_config(gpu.raster.lighting_cache, registers);
    // The ones in lighting_config1 switch things off. Its three zeros, at bits 21, 8 + 5 and 24,
    // leave three tables in the key: 5, 8 + 5 and 16.
    CHECK(lighting_key(config) == (1 << 5 | 1 << (8 + 5) | 1 << 16));

    LightingWords words;
    // The words start as 1, so one that write_lighting_key skipped would not pass for a zero.
    words.fill(1);
    write_lighting_key(config, words);
    const auto group = [&](u32 k) { return std::vector<u32>(&words[4 * k], &words[4 * k + 4]); };
    CHECK(group(0) == std::vector<u32>{4, 2, 0x121, 0x431});
    CHECK(group(1) == std::vector<u32>{0, 0, 0, 2});
    CHECK(group(6) == std::vector<u32>{1, 2, 1, 0x3F000000});
    CHECK(group(18) == std::vector<u32>{1 << 5, 5, 0, 0});
    CHECK(group(23) == std::vector<u32>{0x3F800000, 0x3F800000, 0x40000000, 0});
    CHECK(group(27) == std::vector<u32>{1 << 4 | 1, 0, 0, 0});
    CHECK(std::count(&words[4 * 28], words.data() + words.size(), 0) == 6 * 36);
}
