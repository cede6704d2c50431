/*
 * Draws flat quads with the procedural texture and reads one pixel back, whose red channel is the
 * index of the colour entry that was used. ProceduralScene fills the tables so that the way from
 * coordinates to entry can be followed by hand; each test then sets registers and calls draw_from.
 * Registers keep their values between draws, so later steps build on earlier ones.
 */
#include <doctest/doctest.h>

#include "support/raster_scene.h"

using namespace gpu;

namespace {

constexpr u32 noise_on = 1 << 15, separate_alpha = 1 << 14;

/// Straight maps, and a colour table whose red is its index: red shows the mapped value.
struct ProceduralScene : RasterScene {
    ProceduralScene() : RasterScene(128, 128) {
        ProctexLuts& tables = gpu.proctex_luts;
        const auto smooth = [](f32 x) { return x * x * (3 - 2 * x); };
        for (u32 k = 0; k < 128; ++k) {
            tables.rgb_map[k] = tables.alpha_map[k] = {k / 128.0f, 1 / 128.0f};
            // Each entry holds its value and the difference to the next, so values between two
            // entries can be interpolated.
            tables.noise[k] = {smooth(k / 128.0f), smooth((k + 1) / 128.0f) - smooth(k / 128.0f)};
        }
        for (u32 k = 0; k < 256; ++k) tables.colors[k] = {k * 1.0f, k * 0.6f, 60, 255};
        registers[reg::texture_config] = 1 << 10;
        // With 201 entries a mapped value of 1 falls on entry 200, so an entry is simply the value
        // times 200.
        registers[reg::proctex_lut_config] = 201 << 11;
        set_stage(0, CombinerOperation::replace, 6);
    }

    /// The coordinates run from (u, v) at the bottom left over `extent`.
    void draw_from(u32 config, f32 u, f32 v, f32 extent = 0) {
        registers[reg::proctex_config] = config;
        auto quad = flat_quad(-1, -1, 1, 1);
        for (ShadedVertex& vertex : quad)
            vertex.uv[0] = {u + extent * vertex.uv[0][0], v + extent * vertex.uv[0][1]};
        draw(quad);
    }
};

constexpr u32 mapped(ProceduralMapping mapping) {
    return static_cast<u32>(mapping) << 6 | 5 << 3 | 5;
}

} // namespace

TEST_CASE_FIXTURE(ProceduralScene, "clamps, shifts and mappings give the entries worked out by hand") {
    struct Case {
        u32 config;
        f32 u, v;
        u32 entry; // of 0 to 200
    };
    using enum ProceduralMapping;
    // Mode 3 mirrors: 1.25 becomes 0.75 and gives entry 150, while 2.25 becomes 0.25 and gives 50.
    // For u = 0.3 and v = 0.4 the radius is 0.5 and the mean 0.35, so mean_and_radius is 0.425,
    // entry 85. Mapping number 10 gives entry 0.
    const Case cases[] = {
        {0, 1.5f, 0, 0},
        {1, 1.5f, 0, 200},
        {2, -1.25f, 0, 50},
        {3, 1.25f, 0, 150},
        {3, 2.25f, 0, 50},
        {4, 0.6f, 0, 200},
        {1 << 16 | 3, 0.25f, 2.5f, 150},
        {1 << 16 | 3, 0.25f, 1.5f, 50},
        {2 << 16 | 2, 0.25f, 1.5f, 150},
        {mapped(v_squared), 0.3f, 0.4f, 32},
        {mapped(mean), 0.3f, 0.4f, 70},
        {mapped(mean_of_squares), 0.3f, 0.4f, 25},
        {mapped(radius), 0.3f, 0.4f, 100},
        {mapped(minimum), 0.3f, 0.4f, 60},
        {mapped(mean_and_radius), 0.3f, 0.4f, 85},
        {10 << 6, 0.3f, 0.4f, 0},
    };
    for (const Case& c : cases) {
        INFO(c.config, " at ", c.u, ", ", c.v);
        draw_from(c.config, c.u, c.v);
        CHECK(bits(pixel(9, 9), 0, 8) == c.entry);
    }
    registers[reg::proctex_lut_offset] = 100;
    draw_from(mapped(u) | separate_alpha | static_cast<u32>(v) << 10, 0.9f, 0.3f);
    // Entry 180 plus the offset of 100 is held at 255, the last colour, whose green is 0.6 * 255 =
    // 153. Alpha comes from v instead of the table: 0.3 * 255 = 76.5, cut to 76.
    CHECK(pixel(9, 9) == pack_color(255, 153, 60, 76));
}

TEST_CASE_FIXTURE(ProceduralScene, "noise moves a coordinate by the blend of its cell's four slopes") {
    registers[reg::proctex_noise_u] = registers[reg::proctex_noise_u + 1] = 4095;
    registers[reg::proctex_noise_frequency] = 0x3C003C00;
    // Half-way along the lower side of cell (3, 0). Its corners hash to 15 and 2, its row to 6, which gives
    // slopes of -1 + 2 * 7 / 15 and -1 + 2 * 13 / 15; so the noise is -0.2, and u moves from 0.3889 to
    // 0.1889.
    draw_from(mapped(ProceduralMapping::u) | noise_on, 3.5f / 9, 0);
    // 0.1889 * 200 = 37.8, which rounds to entry 38.
    CHECK(bits(pixel(9, 9), 0, 8) == 38);

    registers[reg::proctex_noise_u] = registers[reg::proctex_noise_u + 1] = 1500;
    registers[reg::proctex_noise_frequency] = 0x30003000;
    // The coordinates now run over 8 units with u mirrored, and the result is handed to keep as a
    // whole picture instead of being checked at one pixel.
    draw_from(static_cast<u32>(ProceduralMapping::u) << 6 | 3 | noise_on, 0, 0, 8);
    keep("procedural-wood");
}
