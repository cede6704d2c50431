// Random register settings and triangles: every width of vectors, on one core and on all, must leave the
// bytes and the counts of the plain rasterizer.
#include <doctest/doctest.h>

#include <limits>

#include "base/environment.h"
#include "support/plain_raster/plain_raster.h"
#include "support/random_states.h"

using namespace memory;
using namespace gpu;

namespace {

constexpr u32 width = 72, height = 56, buffer_bytes = 4 * width * height;

// The differences are drawn apart from the values, not taken from the entry that follows, so a
// lookup between two entries can also come out below 0 or above 1.
void randomize_tables(Gpu& gpu, SceneRandom& random) {
    const auto fill = [&](std::span<LutEntry> table) {
        for (LutEntry& entry : table) entry = {random.between(0, 1), random.between(-0.5f, 0.5f)};
    };
    for (auto& table : gpu.lighting_luts.tables) fill(table);
    ProctexLuts& proctex = gpu.proctex_luts;
    for (auto* table : {&proctex.noise, &proctex.rgb_map, &proctex.alpha_map, &gpu.fog_lut.entries})
        fill(*table);
    for (u32 k = 0; k < 4 * proctex.colors.size(); ++k) {
        proctex.colors[k / 4][k % 4] = random.between(0, 255);
        proctex.color_differences[k / 4][k % 4] = random.between(-64, 64);
    }
}

/// From specks to triangles whose corners lie billions of pixels away, some with attributes that are no
/// numbers.
std::vector<ShadedVertex> random_triangles(SceneRandom& random) {
    std::vector<ShadedVertex> vertices = random.triangles(40, random.pick({0.03f, 0.1f, 0.3f}));
    for (const f32 spread : {1.0f, random.pick({1.0f, 30.0f, 3e4f, 1e9f})}) {
        const auto large = random.triangles(2, spread);
        // The place is a multiple of 3, so no triangle is torn apart and each vertex keeps its two
        // companions.
        vertices.insert(vertices.begin() + 3 * random.below(40), large.begin(), large.end());
    }
    for (u32 k = random.pick({0, 0, 0, 30}); k > 0; --k) {
        using Limits = std::numeric_limits<f32>;
        ShadedVertex& vertex = vertices[random.below(vertices.size())];
        auto components = std::bit_cast<std::array<f32, vertex_components>>(vertex);
        const f32 wild = random.pick({Limits::quiet_NaN(), Limits::infinity(), -1e30f, 3e9f, 0.0f});
        // The first four components are the position, which stays as it was; the wild value lands
        // in one of the attributes.
        components[4 + random.below(vertex_components - 4)] = wild;
        vertex = std::bit_cast<ShadedVertex>(components);
    }
    return vertices;
}

/// Both buffers, with a tile beyond each.
struct Buffers {
    std::vector<u8> bytes;

    // 16128 + 256 = 16384 bytes for each buffer, so in `bytes` the depth part starts at 16384. The
    // surplus makes a write past the picture's end show up in the comparison.
    static constexpr u32 size = buffer_bytes + 256;
    static constexpr u32 offsets[] = {RasterScene::color_offset, RasterScene::depth_offset};

    explicit Buffers(RasterScene& scene) {
        for (const u32 offset : offsets)
            bytes.insert(bytes.end(), &scene.vram()[offset], &scene.vram()[offset + size]);
    }

    void restore(RasterScene& scene) const {
        for (u32 k = 0; k < 2; ++k) std::copy_n(&bytes[k * size], size, &scene.vram()[offsets[k]]);
    }
};

/// MORVEK_RASTER_SCENES asks for a longer run.
u32 scene_count() {
    return std::stoul(base::environment_variable("MORVEK_RASTER_SCENES").value_or("400"));
}

} // namespace

TEST_CASE("all widths and any number of cores draw the plain rasterizer's bytes") {
    RasterScene scene(width, height);
    // Seed 0 is for what all scenes share: the tables, the texture and the buffers' first
    // contents. The scenes count from 1 and each has its own generator, so a seed gives the same
    // scene whichever ran before it.
    SceneRandom shared(0);
    randomize_tables(scene.gpu, shared);
    shared.fill(scene.vram().subspan(RasterScene::texture_offset(0), 0x8000));
    for (const u32 offset : Buffers::offsets) shared.fill(scene.vram().subspan(offset, Buffers::size));
    const Buffers before(scene);

    u64 pixels_written = 0;
    for (u32 seed = 1; seed <= scene_count(); ++seed) {
        SceneRandom random(seed);
        scene.reset_registers();
        randomize_fragment_state(scene.registers, random);
        const AssembledTriangles triangles = scene.assemble(random_triangles(random));

        // Every draw starts from the same random bytes, since depth, stencil and blending read
        // what is there and would otherwise see the result of the draw before.
        before.restore(scene);
        const RasterStats expected_stats = draw_plainly(scene.gpu, scene.vram(), scene.area(), triangles);
        const Buffers expected(scene);
        pixels_written += expected_stats.pixels_written;
        for (const RasterLanes lanes : {RasterLanes::four, RasterLanes::eight, RasterLanes::sixteen}) {
            for (const bool all_cores : {false, true}) {
                if (lanes > widest_raster_lanes()) continue;
                INFO("seed ", seed, ", ", static_cast<int>(lanes), " lanes, all cores ", all_cores);
                before.restore(scene);
                REQUIRE(scene.draw(triangles, {lanes, all_cores}) == expected_stats);
                REQUIRE(Buffers(scene).bytes == expected.bytes);
            }
        }
    }
    // Equal but empty pictures would prove nothing: on average a scene has to write more than 1000
    // pixels, in a picture of 4032.
    CHECK(pixels_written > 1000 * scene_count());
}

TEST_CASE("no register values and no vertices make a draw leave its memory") {
    RasterScene scene(width, height);
    for (u32 seed = 1; seed <= scene_count() / 4; ++seed) {
        SceneRandom random(seed);
        randomize(scene.registers, random, 0, register_count - 1);
        // Sizes stay modest so that this is quick; the largest have a test of their own.
        scene.registers[reg::viewport_half_width] = f32_to_f24(random.between(0.1f, 40));
        scene.registers[reg::viewport_half_height] = f32_to_f24(random.between(0.1f, 40));
        scene.registers[reg::viewport_origin] &= 0x000F000F;
        scene.registers[reg::framebuffer_size] &= 0x0107F07F;
        for (const u32 unit : reg::texture_unit) scene.registers[unit + 1] &= 0x007F007F;
        // These registers count in units of 8 bytes. The choices are an address below 8 MiB, one
        // in the last 32 KiB of VRAM, and the largest number there is.
        for (const u32 id : {reg::color_buffer_address, reg::depth_buffer_address, reg::texture0_address})
            scene.registers[id] =
                random.pick({random.below(0x100000), (vram_base + vram_size) / 8 - random.below(4096), ~0u});

        std::vector<ShadedVertex> vertices = random.triangles(20, 1);
        // Words of the vertices are replaced by raw random bits, positions included, so NaN and
        // infinity can turn up anywhere.
        for (u32 k = 0; k < 60; ++k)
            random.fill(
                {reinterpret_cast<u8*>(vertices.data()) + 4 * random.below(60 * vertex_components), 4});
        const AssembledTriangles triangles = scene.assemble(vertices);
        const RasterStats narrow = scene.draw(triangles, {RasterLanes::four}), wide = scene.draw(triangles);
        // A triangle can write a pixel once at most, so the limit is the number of triangles times
        // the area.
        for (const RasterStats& stats : {narrow, wide})
            CHECK(stats.pixels_written <=
                  triangles.indices.size() / 3 * scene.area().width * scene.area().height);
    }
    // An address chosen near the end of VRAM lies at most 8 * 4095 = 32760 bytes before it, so
    // everything ahead of the last 32768 bytes must still be zero. A draw that ran past the end
    // and wrapped round to the start would show here.
    const auto unused = scene.vram().first(vram_size - 8 * 4096);
    CHECK(std::count(unused.begin(), unused.end(), 0) == unused.size());
}
