/*
 * Makes random or flat geometry, sets up a GPU's registers and VRAM for it, draws, and reads the
 * picture back. Vertices go one of two ways: through `assemble` and the software rasterizer
 * directly, or into a vertex buffer and a command list that the GPU runs. Both ways take their
 * settings from the same registers, and the pixel readers look up the colour format there too, so
 * the registers must still describe the buffer when a picture is read.
 */
#include "support/raster_scene.h"

#include <cmath>
#include <utility>

#include "gpu/draw/draw_software.h"
#include "gpu/draw/fragment_setup.h"
#include "gpu/formats/tiling.h"
#include "gpu/triangles/assemble.h"
#include "support/pictures.h"

using namespace memory;
using namespace gpu;

std::vector<u32> SceneRandom::words(size_t count) {
    std::vector<u32> result(count);
    for (u32& value : result) value = word();
    return result;
}

// Rounds up to whole words, and draws one word too many when the size divides by 4: 8 bytes take
// three words. Changing that would shift everything drawn later from the same seed.
void SceneRandom::fill(std::span<u8> bytes) {
    std::memcpy(bytes.data(), words(bytes.size() / 4 + 1).data(), bytes.size());
}

// Position is multiplied by w beforehand, so that after the division x and y lie within `spread`
// of the centre and z lies between -1 and 0. Braces evaluate from left to right, which keeps the
// order of draws fixed.
ShadedVertex SceneRandom::vertex(f32 center_x, f32 center_y, f32 spread) {
    const f32 w = between(1, 3);
    ShadedVertex v{.position = {w * (center_x + between(-spread, spread)),
                                w * (center_y + between(-spread, spread)), -w * between(0, 1), w}};
    for (f32& channel : v.color) channel = between(0, 1);
    for (f32& component : v.quaternion) component = between(-1, 1);
    for (auto& uv : v.uv) uv = {between(-1, 2), between(-1, 2)};
    v.view = {between(-1, 1), between(-1, 1), between(0.5f, 2)};
    v.uv0_w = between(0.5f, 2);
    return v;
}

// The corners share one centre, so a triangle is at most twice `spread` wide and high.
std::vector<ShadedVertex> SceneRandom::triangles(size_t count, f32 spread) {
    std::vector<ShadedVertex> vertices;
    while (vertices.size() < 3 * count) {
        const f32 x = between(-1, 1), y = between(-1, 1);
        for (int corner = 0; corner < 3; ++corner) vertices.push_back(vertex(x, y, spread));
    }
    return vertices;
}

std::vector<ShadedVertex> flat_quad(f32 x0, f32 y0, f32 x1, f32 y1, const Vec4& color, f32 z) {
    const auto corner = [&](f32 u, f32 v) {
        return ShadedVertex{.position = {u == 0 ? x0 : x1, v == 0 ? y0 : y1, z, 1},
                            .color = color,
                            .quaternion = {0, 0, 0, 1},
                            .uv = {{{u, v}, {u, v}, {u, v}}},
                            .view = {0, 0, 1},
                            .uv0_w = 1};
    };
    // Both triangles share the diagonal from (x0, y0) to (x1, y1) and turn the same way, so
    // culling treats them alike.
    return {corner(0, 0), corner(1, 0), corner(1, 1), corner(0, 0), corner(1, 1), corner(0, 1)};
}

RasterScene::RasterScene(u32 buffer_width, u32 buffer_height) : width(buffer_width), height(buffer_height) {
    // `set_texture` writes through this virtual mapping, while the registers name physical
    // addresses.
    memory.map_physical(vram_virtual_base, vram_base, vram_size, permission::read_write, MemoryState::Static);
    reset_registers();
}

void RasterScene::reset_registers() {
    // `registers` refers to the GPU's own set, so this clears that. The lighting table from
    // `set_light` lies outside it and stays.
    registers = {};
    registers[reg::viewport_half_width] = f32_to_f24(width / 2.0f);
    registers[reg::viewport_half_height] = f32_to_f24(height / 2.0f);
    // With this scale a z/w of -0.5 becomes a depth of 0.5.
    registers[reg::depth_scale] = f32_to_f24(-1);
    registers[reg::depth_map_enable] = 1;
    for (const u32 stage : reg::combiner_stage) registers[stage] = 0x0FFF0FFF;
    registers[reg::logic_op] = static_cast<u32>(LogicOp::copy);
    registers[reg::depth_color_mask] = 0xF00;
    registers[reg::color_buffer_write] = 0xF;
    registers[reg::depth_buffer_write] = 3;
    registers[reg::depth_buffer_format] = 3;
    // Addresses are stored in units of 8 bytes.
    registers[reg::color_buffer_address] = (vram_base + color_offset) / 8;
    registers[reg::depth_buffer_address] = (vram_base + depth_offset) / 8;
    // The height is stored less one: 64 by 32 gives 0x0101F040.
    registers[reg::framebuffer_size] = 1 << 24 | (height - 1) << 12 | width;
}

std::span<u8> RasterScene::vram() {
    return {memory.physical.host_pointer(vram_base, vram_size), vram_size};
}

// `texels` must hold one or more whole levels and nothing else, since the loop halves the sides
// until the texels are used up. For 16 by 16 with 320 texels, the second level starts at 256 and
// the level field becomes 1. Units lie 0x80000 bytes apart, which is room for 512 by 256 texels; a
// larger texture runs into the next unit's.
void RasterScene::set_texture(u32 unit, u32 texture_width, u32 texture_height, std::span<const u32> texels,
                              u32 parameters) {
    std::vector<u8> bytes(4 * texels.size());
    u32 levels = 0;
    for (size_t first = 0; first < texels.size(); ++levels) {
        const u32 columns = texture_width >> levels, rows = texture_height >> levels;
        for (u32 k = 0; k < columns * rows; ++k)
            encode_pixel(ColorFormat::Rgba8, texels[first + k],
                         &bytes[4 * (first + tiled_pixel_index(k % columns, k / columns, columns))]);
        first += columns * rows;
    }
    memory.write_bytes(vram_virtual_base + texture_offset(unit), bytes);
    const u32 words[] = {texture_width << 16 | texture_height, parameters, (levels - 1) << 16,
                         (vram_base + texture_offset(unit)) / 8};
    std::copy_n(words, std::size(words), &registers[reg::texture_unit[unit] + 1]);
    registers[reg::texture_config] |= 1 << unit;
}

void RasterScene::set_stage(u32 stage, CombinerOperation operation, u32 sources) {
    constexpr u32 both_halves = 0x10001;
    // The product copies the low half into the high one: sources 0x0F3 become 0x00F300F3, for
    // colour and alpha.
    registers[reg::combiner_stage[stage]] = sources * both_halves;
    registers[reg::combiner_stage[stage] + 2] = static_cast<u32>(operation) * both_halves;
}

void RasterScene::set_light(f32 shininess) {
    constexpr u32 white = 255 << 20 | 255 << 10 | 255, one = 0x3C00, two = 0x4000;
    const u32 light[] = {white, 0, white, 0, one << 16 | one, two, 0, 0, 0, 1};
    std::copy_n(light, std::size(light), &registers[reg::light]);
    registers[reg::lighting_enable] = 1;
    registers[reg::lighting_config1] = ~(1u << 16);
    for (u32 k = 0; k < 256; ++k) {
        // Each entry holds a value and the step to the next one. For a shininess of 2, entry 128
        // is 0.25 with a step of about 0.0039.
        const f32 here = std::pow(k / 256.0f, shininess), next = std::pow((k + 1) / 256.0f, shininess);
        gpu.lighting_luts.tables[lighting_table::d0][k] = {here, next - here};
    }
}

DrawArea RasterScene::area() const {
    return draw_area(registers, viewport_config(registers).value());
}

AssembledTriangles RasterScene::assemble(std::span<const ShadedVertex> vertices) const {
    return assemble_triangles(registers, vertices, std::nullopt, viewport_config(registers).value());
}

RasterStats RasterScene::draw(const AssembledTriangles& triangles, RasterOptions options) {
    // The epoch moves on before the units are looked up in the same cache, so each call counts as
    // a draw of its own.
    advance_texture_epoch(gpu.raster.texture_cache);
    TextureUnits textures = texture_unit_states(registers, view, gpu.raster.texture_cache, {});
    return draw_in_software(
        view, triangles, fragment_state(registers, gpu, view.linear_heap_base, area(), std::move(textures)),
        options);
}

// Until the returned list has run, the moved registers are 0, so `pixel`, `area` and `assemble`
// would not see the scene's settings.
CommandListBuilder RasterScene::start_list(std::span<const ShadedVertex> vertices) {
    constexpr u32 attributes = 6, vertex_address = fcram_base + 0x2000000;
    std::vector<u8> buffer(vertices.size() * attributes * sizeof(Vec4));
    for (size_t k = 0; k < vertices.size(); ++k)
        base::store(&buffer[k * attributes * sizeof(Vec4)], vertices[k]);
    write_physical(memory, vertex_address, buffer);

    CommandListBuilder list;
    for (u32 id = reg::cull_mode; id <= reg::light_permutation; ++id) {
        // Zeros need no write, because the register already holds 0 when the list runs.
        if (registers[id] != 0) list.write(id, std::exchange(registers[id], 0));
    }
    // Each byte of the output map, lowest first, names the meaning of one component. The order
    // follows the fields of `ShadedVertex`: the fifth output carries the third uv pair and then x
    // and y of the view, and the last carries z of the view, `uv0_w` and two unused components.
    list.upload_program(
            reg::vertex_unit,
            assemble_shader("Mov o0 v0; Mov o1 v1; Mov o2 v2; Mov o3 v3; Mov o4 v4; Mov o5 v5; End"))
        .write_from(reg::output_map_count,
                    {attributes, 0x03020100, 0x0B0A0908, 0x07060504, 0x0F0E0D0C, 0x13121716, 0x1F1F1014})
        .use_float_attributes(vertex_address, attributes);
    return list;
}

void RasterScene::draw_through_list(std::span<const ShadedVertex> vertices) {
    start_list(vertices).draw_arrays(0, static_cast<u32>(vertices.size())).run(gpu, view);
}

u8* RasterScene::color_bytes(u32 x, u32 y) {
    const u32 size = bytes_per_pixel(color_buffer_state(registers, 0).format);
    // Rows are stored from the top, hence the flip: in a height of 32, y = 0 is row 31.
    return &vram()[color_offset + size * tiled_pixel_index(x, height - 1 - y, width)];
}

u32 RasterScene::pixel(u32 x, u32 y) {
    return decode_pixel(color_buffer_state(registers, 0).format, color_bytes(x, y));
}

// Counts 4 bytes a pixel, so it fits only a depth format of that size, such as the one
// `reset_registers` chooses.
u32 RasterScene::depth_word(u32 x, u32 y) {
    return base::load<u32>(&vram()[depth_offset + 4 * tiled_pixel_index(x, height - 1 - y, width)]);
}

std::vector<u32> RasterScene::pixels() {
    std::vector<u32> result;
    for (u32 k = 0; k < width * height; ++k) result.push_back(pixel(k % width, height - 1 - k / width));
    return result;
}

void RasterScene::keep(std::string_view name) {
    std::vector<u8> rgba;
    // Alpha is forced to 255, so that the kept picture is opaque whatever the draw left there.
    for (const u32 color : pixels()) base::append(rgba, color | 0xFF000000);
    keep_picture(name, rgba, width, height);
}
