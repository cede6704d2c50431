/*
 * Builds scenes whose command lists stress drawing in different ways: many small draws with
 * changing state, layers of lit meshes, and passes that read what the previous one drew. State
 * that holds for a whole frame goes straight into the scene's registers, while whatever changes
 * between draws is written into the list. A list writes its changing registers before its first
 * draw, so it can be run again and again from the same state. Each builder returns the size that
 * the caller needs to process the stored list.
 */
#include "frames.h"

using namespace gpu;

namespace {

constexpr u32 width = 240, height = 400;

u32 store(const CommandListBuilder& list, RasterScene& scene) {
    return list.store(scene.memory, CommandListBuilder::list_address);
}

u32 store_small_draws(RasterScene& scene) {
    SceneRandom random(1);
    // Both units are given texels so that memory holds two textures; the loop below only switches
    // the address of unit 0 between them.
    for (const u32 unit : {1, 0}) scene.set_texture(unit, 32, 32, random.words(32 * 32), 6);
    scene.set_light(8);
    scene.registers[reg::texture_config] = 1;
    scene.registers[reg::depth_color_mask] = 0x1F01 | u32(CompareFunction::less_or_equal) << 4;
    scene.set_stage(0, CombinerOperation::modulate, 0x30);

    CommandListBuilder list = scene.start_list(random.triangles(4 * small_draw_count, 0.01f));
    list.upload_program(reg::vertex_unit,
                        assemble_shader("Dp4 o0.x c0 v0; Dp4 o0.y c1 v0; Dp4 o0.z c2 v0; Dp4 o0.w c3 v0;"
                                        "Mov o1 v1; Mov o2 v2; Mov o3 v3; Mov o4 v4; Mov o5 v5; End"));
    for (u32 k = 0; k < small_draw_count; ++k) {
        // Draws 0 to 3 of every 16 get 0x310031 and the other twelve 0x300030. The texture
        // alternates with each group of four: draw 0 selects offset 0, draw 4 offset 1, draw 8
        // offset 0 again.
        if (k % 4 == 0) {
            list.write(reg::texture0_address,
                       (memory::vram_base + RasterScene::texture_offset(k / 4 % 2)) / 8)
                .write(reg::combiner_stage[0], k % 16 == 0 ? 0x310031 : 0x300030)
                .write(reg::combiner_stage[0] + 3, random.word());
        }
        // The rows left short are filled with zeros, so this is the identity with a random shift
        // in x, which the program applies through its four Dp4.
        const Vec4 matrix[] = {{1, 0, 0, random.between(-0.1f, 0.1f)}, {0, 1}, {0, 0, 1}, {0, 0, 0, 1}};
        list.set_uniforms(reg::vertex_unit, 0, matrix).draw_arrays(12 * k, 12);
    }
    return store(list, scene);
}

void use_lit_texture(RasterScene& scene) {
    scene.set_texture(0, 256, 256, SceneRandom(0).words(256 * 256), 0x2206);
    scene.set_light(20);
    scene.set_stage(0, CombinerOperation::multiply_add, 0x213);
    scene.registers[reg::depth_color_mask] = 0x1F01 | u32(CompareFunction::less_or_equal) << 4;
}

/// Covers the whole buffer with squares of `side` pixels.
std::vector<ShadedVertex> mesh(u32 side) {
    std::vector<ShadedVertex> vertices;
    // Maps 0 to -1 and size to 1. Clamping ends the last square at the edge: with a side of 3, the
    // last row spans only pixels 399 to 400.
    const auto at = [](u32 pixel, u32 size) { return 2.0f * std::min(pixel, size) / size - 1; };
    for (u32 y = 0; y < height; y += side)
        for (u32 x = 0; x < width; x += side)
            for (const ShadedVertex& vertex :
                 flat_quad(at(x, width), at(y, height), at(x + side, width), at(y + side, height)))
                vertices.push_back(vertex);
    return vertices;
}

/// Covers the buffer `layers` times.
u32 store_layers(RasterScene& scene, u32 layers, u32 side, u32 vertices_a_draw) {
    use_lit_texture(scene);
    const std::vector<ShadedVertex> vertices = mesh(side);
    CommandListBuilder list = scene.start_list(vertices);
    for (u32 layer = 0; layer < layers; ++layer)
        for (u32 first = 0; first < vertices.size(); first += vertices_a_draw)
            list.draw_arrays(first, std::min<u32>(vertices_a_draw, vertices.size() - first));
    return store(list, scene);
}

// Squares of 5 pixels make 48 x 80 = 3840, or 23040 vertices at six each. That is 38 draws of 600
// and one of 240 a layer, 234 in all.
u32 store_lit_layers(RasterScene& scene) {
    return store_layers(scene, 6, 5, 600);
}

u32 store_large_meshes(RasterScene& scene) {
    return store_layers(scene, 4, 3, 64000);
}

/// Each pass draws into the texture that the next one reads, so none can be put off.
u32 store_passes(RasterScene& scene) {
    constexpr u32 passes = 100, side = 256;
    use_lit_texture(scene);
    scene.set_texture(1, side, side, SceneRandom(1).words(side * side), 0x2206);
    scene.registers[reg::texture_config] = 1;
    // The target takes the size of the textures, since each of them is also drawn into.
    scene.registers[reg::framebuffer_size] = 1 << 24 | (side - 1) << 12 | side;
    scene.registers[reg::texture_unit[0] + 1] = side << 16 | side;
    CommandListBuilder list = scene.start_list(SceneRandom(2).triangles(200, 0.1f));
    for (u32 k = 0; k < passes; ++k) {
        const auto buffer = [](u32 unit) {
            return (memory::vram_base + RasterScene::texture_offset(unit)) / 8;
        };
        // Even passes draw into texture 0 and read texture 1, odd ones the reverse. Both addresses
        // must change together, or a pass would read its own target.
        list.write(reg::color_buffer_address, buffer(k % 2))
            .write(reg::texture0_address, buffer((k + 1) % 2))
            .draw_arrays(0, 600);
    }
    return store(list, scene);
}

} // namespace

const Frame small_draws{"2,000 small draws", store_small_draws};

std::span<const Frame> all_frames() {
    // The span points into this array, which must be static to outlive the call.
    static const Frame frames[] = {small_draws,
                                   {"230 lit draws", store_lit_layers},
                                   {"4 lit meshes", store_large_meshes},
                                   {"100 passes", store_passes}};
    return frames;
}
