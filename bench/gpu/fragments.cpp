/*
 * Measures how fast the software rasterizer fills pixels for a range of fragment setups, against a
 * plain reference that draws the same triangles. Each setup function changes the registers and
 * textures of a fresh scene, often by starting from a simpler setup and overriding parts of it.
 * The triangles are assembled once and then drawn with several lane widths and with the default
 * options. At the end, one whole frame is timed from its command list, so that vertex work and
 * command reading count too.
 */
#include "fragments.h"

#include <fmt/format.h>

#include "../timing.h"
#include "base/work_pool.h"
#include "support/plain_raster/plain_raster.h"
#include "support/raster_scene.h"

using namespace gpu;

namespace {

using enum CombinerOperation;

constexpr u32 width = 240, height = 400;
constexpr u32 nearest_repeat = 0x2200, bilinear_repeat = 0x2206, trilinear = 1 << 24;

void set_noise_texture(RasterScene& scene, u32 unit, u32 parameters = bilinear_repeat) {
    // A trilinear texture needs its smaller levels as well: 65536 + 16384 + 4096 + 1024 = 87040
    // texels, down to 32 x 32.
    const u32 texels = parameters & trilinear ? 256 * 256 + 128 * 128 + 64 * 64 + 32 * 32 : 256 * 256;
    scene.set_texture(unit, 256, 256, SceneRandom(unit).words(texels), parameters);
}

void textured(RasterScene& scene) {
    set_noise_texture(scene, 0);
    scene.set_stage(0, modulate, 0x03);
    // Repeated draws of a mesh have equal depths, and less_or_equal lets them pass. With a strict
    // comparison only the first draw would write pixels, and the later, timed ones would measure
    // rejection.
    scene.registers[reg::depth_color_mask] = 0x1F01 | static_cast<u32>(CompareFunction::less_or_equal) << 4;
}

void single_texels(RasterScene& scene) {
    textured(scene);
    // Replaces the texture that textured has just set, with the same noise but other parameters,
    // so the two rows differ only in filtering.
    set_noise_texture(scene, 0, nearest_repeat);
}

void two_stages(RasterScene& scene) {
    textured(scene);
    set_noise_texture(scene, 1);
    scene.set_stage(1, add_signed, 0x4F);
}

void six_stages(RasterScene& scene) {
    two_stages(scene);
    // Stages 2 and 4 use multiply_add, 3 and 5 interpolate; the first two stay as two_stages set
    // them.
    for (u32 stage = 2; stage < 6; ++stage)
        scene.set_stage(stage, stage % 2 ? interpolate : multiply_add, 0xE3F);
}

void blended(RasterScene& scene) {
    textured(scene);
    scene.registers[reg::color_operation] = 1 << 8;
    scene.registers[reg::blend_function] = 0x76760000;
}

void mipmapped(RasterScene& scene) {
    textured(scene);
    set_noise_texture(scene, 0, bilinear_repeat | trilinear);
}

void lit(RasterScene& scene) {
    textured(scene);
    scene.set_light(20);
    scene.set_stage(0, multiply_add, 0x213);
}

/// Covers the whole buffer with squares of `side` pixels.
std::vector<ShadedVertex> mesh(u32 side) {
    std::vector<ShadedVertex> vertices;
    for (u32 y = 0; y < height; y += side) {
        for (u32 x = 0; x < width; x += side) {
            const auto at = [](u32 pixel, u32 size) { return 2.0f * std::min(pixel, size) / size - 1; };
            for (ShadedVertex v :
                 flat_quad(at(x, width), at(y, height), at(x + side, width), at(y + side, height))) {
                // The coordinates run from -1 to 1, so the texture repeats twice each way: 512
                // texels across 240 pixels, and across 400 down.
                v.uv.fill({v.position[0], v.position[1]});
                // The quaternion differs between vertices, so lighting has to work with a value
                // that changes over the surface.
                v.quaternion = {v.position[0] / 4, v.position[1] / 4, 0, 1};
                vertices.push_back(v);
            }
        }
    }
    return vertices;
}

/// Gives millions of fragments a second.
template <class Draw> f64 fragment_rate(Draw draw) {
    // One draw outside the timing counts the pixels. The rate is right only if every later draw
    // writes as many, which the depth comparison in textured allows.
    const u32 fragments = draw().pixels_written;
    return fragments / microseconds_of(draw);
}

// With the default side of 400, a single square clamped to the buffer covers everything, so the
// cost per triangle hardly counts. Small sides bring it in.
void measure(const char* name, void (*set_up)(RasterScene&), u32 side = height) {
    RasterScene scene(width, height);
    // Depth starts at its largest value so that the first draw passes. This has to precede the
    // counting draw.
    std::fill_n(&scene.vram()[RasterScene::depth_offset], 4 * width * height, 0xFF);
    set_up(scene);
    const AssembledTriangles triangles = scene.assemble(mesh(side));
    const f64 plain =
        fragment_rate([&] { return draw_plainly(scene.gpu, scene.vram(), scene.area(), triangles); });
    fmt::print("{:<28}{:>7.1f}", name, plain);
    for (const RasterOptions options : {RasterOptions{RasterLanes::four, false},
                                        {RasterLanes::eight, false},
                                        {RasterLanes::sixteen, false},
                                        {}}) {
        // A lane width beyond what this processor offers is not run; it prints 0, which keeps the
        // columns in place.
        const f64 rate = options.lanes <= widest_raster_lanes()
                             ? fragment_rate([&] { return scene.draw(triangles, options); })
                             : 0;
        fmt::print("{:>8.0f} {:>6.1f}x", rate, rate / plain);
    }
    fmt::print("\n");
}

/// A busy frame the whole way from a command list: 230 lit draws cover the buffer six times.
void measure_frame() {
    constexpr u32 layers = 6, vertices_per_draw = 600;
    RasterScene scene(width, height);
    std::fill_n(&scene.vram()[RasterScene::depth_offset], 4 * width * height, 0xFF);
    lit(scene);
    const std::vector<ShadedVertex> vertices = mesh(5);
    CommandListBuilder list = scene.start_list(vertices);
    for (u32 layer = 0; layer < layers; ++layer) {
        for (u32 first = 0; first < vertices.size(); first += vertices_per_draw)
            list.draw_arrays(first, std::min<u32>(vertices_per_draw, vertices.size() - first));
    }
    // The mesh has 3840 squares, so six layers make 46080 triangles and 576000 fragments, all of
    // them drawn in each timed run.
    const f64 microseconds = microseconds_of([&] { list.run(scene.gpu, scene.view); });
    fmt::print("a frame of {} lit triangles and {} fragments: {:.1f} ms\n", layers * vertices.size() / 3,
               layers * width * height, microseconds / 1000);
}

} // namespace

void bench_fragments() {
    fmt::print("{:<28}{:>7}{:>16}{:>16}{:>16}{:>10} cores\n", "million fragments a second", "plain",
               "4 lanes", "8 lanes", "16 lanes", base::WorkPool::shared().workers() + 1);
    measure("vertex colours", [](RasterScene&) {});
    measure("1 stage, texture, depth", textured);
    measure("the same, not filtered", single_texels);
    measure("2 stages, 2 textures", two_stages);
    measure("6 stages, 2 textures", six_stages);
    measure("blended", blended);
    measure("trilinear", mipmapped);
    measure("lit", lit);
    // A square of side 4 splits into two triangles of 4 x 4 / 2 = 8 pixels; side 5, further down,
    // gives 12.5.
    measure("1 stage, 8-pixel triangles", textured, 4);
    measure("16-pixel sprites", single_texels, 16);
    measure("lit, 12-pixel triangles", lit, 5);
    measure_frame();
}
