// Scenes that each show one side of drawing, on the computer's GPU against the software rasterizer: at
// several resolutions, and under each of the renderer's switches.
#include <doctest/doctest.h>

#include <cmath>
#include <list>
#include <thread>

#include "base/environment.h"
#include "draw_comparison.h"
#include "gpu/transfer/memory_fill.h"
#include "gpu/triangles/primitives.h"

using namespace gpu;
using memory::fcram_base;
using memory::vram_base;

namespace {

using Vertices = std::vector<ShadedVertex>;
using enum CombinerOperation;

// The comparison goes in from bit 4. less_or_equal lets a later surface of exactly the same depth
// win, which the sprites in depths rely on.
constexpr u32 nearer_wins = 0x1F01 | u32(CompareFunction::less_or_equal) << 4;
constexpr u32 blend_on = 1 << 8, by_source_alpha = 0x76760000;
constexpr u32 linear = 6, trilinear = 1 << 24 | linear;

// Sends the vertices through on_grid first. leaning_pictures and the last triangle of depths call
// draw_through_list themselves, so their positions go in as computed.
void draw(Canvas& canvas, const Vertices& vertices) {
    canvas.draw_through_list(on_grid(vertices));
}

/// Coloured checks, with as many levels as there can be.
void set_checks(Canvas& canvas, u32 unit, u32 parameters) {
    std::vector<u32> texels;
    // Three levels, 32, 16 and 8 texels wide, follow each other with the largest first: 1024 + 256
    // + 64 = 1344 texels.
    for (u32 side = 32; side >= 8; side /= 2) {
        for (u32 k = 0; k < side * side; ++k) {
            // Places are scaled to the largest level, so that each level shows the same checks: at
            // side 16, k = 17 is column 1 of row 1 and becomes x = 2, y = 2.
            const u32 x = k % side * 32 / side, y = k / side * 32 / side;
            // Adding the side gives each level its own tint, so a wrongly chosen level changes the
            // picture. The channels stay within a byte, at most 248, 248, 160 and 255.
            texels.push_back(pack_color(8 * x, 8 * y, (x / 8 + y / 8) % 2 * 128 + side, 255 - 4 * x));
        }
    }
    canvas.set_texture(unit, 32, 32, texels, parameters);
}

/// A quad that leans away, with its far edge at four times the distance.
Vertices floor_quad(f32 x0, f32 x1) {
    Vertices quad = flat_quad(x0, -1, x1, 1);
    for (ShadedVertex& corner : quad) {
        const f32 w = corner.position[1] < 0 ? 1 : 4;
        // Multiplying by w cancels the later division, so the corners keep their places on screen
        // while everything between them is interpolated in perspective. Depth after the division
        // is -0.2 * w: -0.2 near, -0.8 far.
        corner.position = {corner.position[0] * w, corner.position[1] * w, -0.2f * w * w, w};
        // Coordinates from 0 to 1 become -1 to 2 across and -1 to 5 along the floor, so that
        // textures are also sampled beyond their edges.
        for (auto& uv : corner.uv) uv = {3 * uv[0] - 1, 6 * uv[1] - 1};
        // This gives 0.75 near and 1.5 far, unlike the position's own w of 1 and 4, so taking one
        // for the other shows.
        corner.uv0_w = 0.5f + w / 4;
    }
    return quad;
}

void triangles(Canvas& canvas) {
    SceneRandom random(1);
    canvas.registers[reg::depth_color_mask] = nearer_wins;
    // One viewport for each way of culling, upright and flipped.
    for (u32 k = 0; k < 6; ++k) {
        // The viewports start at -4, 38 and 80 and are 48 wide: the first sticks out of the
        // buffer, and neighbours overlap by 6.
        canvas.set_viewport(k % 3 * 42 - 4, 0, 48, 32);
        canvas.registers[reg::cull_mode] = k % 3;
        // Bit 24 changes only at k = 0 and k = 3, so the first three draws share one orientation
        // and the last three the other.
        canvas.registers[reg::framebuffer_size] ^= k % 3 == 0 ? 1 << 24 : 0;
        draw(canvas, random.triangles(12, 0.7f));
    }
}

/// The viewport reaches past one edge of the buffer after the other.
void shaken_picture(Canvas& canvas) {
    SceneRandom random(9);
    canvas.registers[reg::depth_color_mask] = nearer_wins;
    for (const i32 far : {2, 8, 16}) {
        for (const auto& [x, y] : {std::pair{-far, 0}, {far, 0}, {0, -far}, {0, far}}) {
            canvas.set_viewport(x, y, Canvas::columns, Canvas::rows);
            // There are four draws for each distance, so a direction meets the same orientation at
            // all three distances.
            canvas.registers[reg::framebuffer_size] ^= 1 << 24;
            draw(canvas, random.triangles(4, 0.7f));
        }
    }
}

void edges_on_pixel_centres(Canvas& canvas) {
    // Clip space is 2 wide, so these are halves of an unscaled pixel. With an even number of
    // columns, odd multiples such as 33 and 97 fall on pixel centres.
    const f32 x = 1.0f / Canvas::columns, y = 1.0f / Canvas::rows;
    // Under xor a pixel that is drawn twice cancels out and one left out stays as it was, so both
    // mistakes show along the diagonal that the two triangles of a quad share.
    canvas.registers[reg::logic_op] = u32(LogicOp::bit_xor);
    for (const u32 upright : {0, 1}) {
        canvas.registers[reg::framebuffer_size] = upright << 24 | (canvas.height - 1) << 12 | canvas.width;
        Vertices quads = flat_quad(-97 * x, 5 * y, -33 * x, 37 * y, {1, 0, 0, 1});
        // Its x runs from 97 down to 33, so this quad winds the other way round than the first.
        std::ranges::copy(flat_quad(97 * x, 5 * y, 33 * x, 53 * y, {0, 1, 1, 1}), std::back_inserter(quads));
        draw(canvas, quads);
    }
}

void textures(Canvas& canvas) {
    constexpr u32 border = 0x1100, repeat = 0x2200, mirror = 0x3300, projective = 3 << 28;
    canvas.registers[reg::texture_unit[0]] = 0xFF2080F0;
    set_checks(canvas, 1, repeat | trilinear);
    set_checks(canvas, 2, mirror);
    // This register holds the level bias in steps of 1/256, so 128 is half a level. It is or-ed in
    // to keep the bits that are already there.
    canvas.registers[reg::texture_unit[2] + 3] |= 128;
    canvas.set_stage(0, interpolate, 0xE43);
    canvas.set_stage(1, interpolate, 0xEF5);
    // The shares steer the two interpolating stages: the first two strips show texture 0, the
    // third, with both shares zero, texture 1, and the last texture 2.
    const struct {
        u32 parameters, first_share, third_share;
    } strips[] = {{border | linear, ~0u, 0}, {projective | repeat | linear, ~0u, 0}, {0, 0, 0}, {0, 0, ~0u}};
    for (f32 x = -1; const auto& strip : strips) {
        set_checks(canvas, 0, strip.parameters);
        canvas.registers[reg::combiner_stage[0] + 3] = strip.first_share;
        canvas.registers[reg::combiner_stage[1] + 3] = strip.third_share;
        draw(canvas, floor_quad(x, x + 0.5f));
        x += 0.5f;
    }
}

/// Pictures that touch half-way between two pixels, in each of the eight ways to lie. None of them may show
/// its border, nor its first texels where the last ones end.
void scrolled_pictures(Canvas& canvas) {
    std::vector<u32> texels(16 * 16, pack_color(0, 0, 255, 255));
    // Only the first row and first column are white. A sample that wraps round at the far end of a
    // picture therefore shows up as a white line.
    for (u32 k = 0; k < 16; ++k) texels[k] = texels[16 * k] = ~0u;
    constexpr u32 repeat = 0x2200, border = 0x1100;
    canvas.set_stage(0, replace, 3);
    // Bit 0 selects wrapping or border together with the buffer's orientation, bit 1 mirrors u,
    // and bit 2 swaps the axes. Together they give the eight ways.
    for (u32 way = 0; way < 8; ++way) {
        canvas.set_texture(0, 16, 16, texels, way % 2 == 0 ? repeat : border);
        canvas.registers[reg::framebuffer_size] = way % 2 << 24 | (canvas.height - 1) << 12 | canvas.width;
        const f32 x = way / 4.0f - 1 - 1.0f / Canvas::columns;
        // Starting half a pixel below -1, y also reaches 1 - 1 / rows, which is still less than 1.
        // So a fifth picture fills the last half pixel of each column.
        for (f32 y = -1 - 1.0f / Canvas::rows; y < 1; y += 0.5f) {
            Vertices picture = flat_quad(x, y, x + 0.25f, y + 0.5f);
            for (ShadedVertex& corner : picture) {
                // The references write through to the corner. The mirroring has to come before the
                // swap, or it would act on the other axis.
                auto& [u, v] = corner.uv[0];
                if (bit(way, 1)) u = 1 - u;
                if (bit(way, 2)) std::swap(u, v);
            }
            draw(canvas, picture);
        }
    }
}

/// Pictures that lean by a sixteenth of a pixel, and none of which may show its border.
void leaning_pictures(Canvas& canvas) {
    canvas.set_texture(0, 16, 16, std::vector<u32>(16 * 16, pack_color(0, 0, 255, 255)), 0x1100);
    canvas.registers[reg::texture_unit[0]] = ~0u;
    canvas.set_stage(0, replace, 3);
    constexpr f32 x_step = 2.0f / Canvas::columns, y_step = 2.0f / Canvas::rows;
    // Corners start on pixel centres, half a pixel in from the edge. There are four pictures
    // across and two up, since the next start would lie beyond 1.
    for (f32 x = -1 + x_step / 2; x < 1; x += 0.5f) {
        for (f32 y = -1 + y_step / 2; y < 1; ++y) {
            Vertices picture = flat_quad(x, y, x + 0.5f, y + 1);
            for (ShadedVertex& corner : picture) {
                const auto [u, v] = corner.uv[0];
                // Moving x by v and y by u turns the picture very slightly, so its edges pass just
                // beside the pixel centres instead of through them. A sample taken a little
                // outside the picture would show the border, which differs from the texels.
                corner.position[0] -= v * x_step / 16;
                corner.position[1] += u * y_step / 16;
            }
            canvas.draw_through_list(picture);
        }
    }
}

/// Two levels are mixed, whose texels differ in size and in color where they meet the border.
void borders_between_levels(Canvas& canvas) {
    constexpr u32 border = 0x1100;
    std::vector<u32> texels(16 * 16, pack_color(255, 0, 0, 255));
    // The smaller level is appended behind the larger one: 256 texels of the first colour, then 64
    // of the second.
    texels.resize(texels.size() + 8 * 8, pack_color(0, 255, 0, 255));
    canvas.set_texture(0, 16, 16, texels, border | trilinear);
    canvas.registers[reg::texture_unit[0]] = 0xFFFF0000;
    // The texture is enlarged fourfold; this bias leads half-way to its second level.
    canvas.registers[reg::texture_unit[0] + 3] |= 640;
    canvas.set_stage(0, replace, 3);
    Vertices quad = flat_quad(-1, -1, 1, 1);
    // u now runs from -0.5 to 1.5, so the texture fills the middle half of the quad and the border
    // lies on both sides.
    for (ShadedVertex& corner : quad) corner.uv[0] = {2 * corner.uv[0][0] - 0.5f, corner.uv[0][1]};
    draw(canvas, quad);
}

void lit_ball_in_fog(Canvas& canvas) {
    SceneRandom random(2);
    canvas.load_tables(random);
    // Gives a point of a half ball: 16 columns go once around, 6 rows go from the pole to the rim.
    // The quaternion turns the z axis by the angle `down` onto the normal at that point.
    const auto corner = [&](u32 column, u32 row) {
        const f32 around = column * 6.2832f / 16, down = row * 1.5708f / 6, half = std::sin(down / 2);
        // Either sign is the same rotation.
        const f32 sign = random.one_in(2) ? 1 : -1;
        const f32 x = std::sin(down) * std::cos(around), y = std::sin(down) * std::sin(around);
        return ShadedVertex{.position = {0.48f * x, 0.96f * y, 0.5f * std::cos(down) - 0.9f, 1},
                            .color = {1, 0.6f, 0.3f, 1},
                            .quaternion = {-sign * half * std::sin(around), sign * half * std::cos(around), 0,
                                           sign * std::cos(down / 2)},
                            .view = {-x, -y, 3}};
    };
    Vertices ball;
    for (u32 k = 0; k < 16 * 6; ++k) {
        // at % 2 steps one column and at / 2 one row. For k = 17 the triangles are (1,1) (2,1)
        // (2,2) and (1,1) (2,2) (1,2). In row 0 the first triangle has no area, as its upper
        // corners meet at the pole.
        for (const u32 at : {0, 1, 3, 0, 3, 2}) ball.push_back(corner(k % 16 + at % 2, k / 16 + at / 2));
    }
    canvas.set_light(20);
    canvas.registers[reg::light + 3] = 40 << 20 | 40 << 10 | 40;
    canvas.set_stage(0, multiply_add, 0x210);
    canvas.registers[reg::combiner_update] = 5;
    canvas.registers[reg::fog_color] = 0x604020;
    draw(canvas, ball);
}

/// Within one batch all tables change and come back; in the last strip only a part of one changes.
void tables_that_change(Canvas& canvas) {
    canvas.set_light(1);
    canvas.set_stage(0, replace, 2);
    for (u32 k = 0; k < 4; ++k) {
        // The seeds run 7, 8, 7, 7, so the second strip has tables of its own and the third goes
        // back to those of the first.
        SceneRandom random(k == 1 ? 8 : 7);
        canvas.load_tables(random);
        canvas.registers[reg::combiner_update] = k == 0 ? 0 : 5;
        Vertices strip = flat_quad(k / 2.0f - 1, -1, k / 2.0f - 0.5f, 1);
        // The view direction varies from -4 to 4 up the strip, so that one strip reads many places
        // of the tables.
        for (ShadedVertex& corner : strip) corner.view[0] = 4 * corner.position[1];
        // Forty zeros are written from index 200 on, after the strip's draw. Only at k = 3 does
        // another draw follow in the same list, and it repaints the first triangle with the partly
        // changed table.
        CommandListBuilder list = canvas.start_list(strip);
        list.draw_arrays(0, 6)
            .write(reg::lighting_lut_index, 200)
            .stream(reg::lighting_lut_data, std::vector<u32>(40));
        if (k == 3) list.draw_arrays(0, 3);
        list.run(canvas.gpu, canvas.view);
    }
}

void procedural_bricks(Canvas& canvas) {
    SceneRandom random(3);
    canvas.load_tables(random);
    const u32 words[] = {1 << 16 | 1 << 15 | 6 << 6 | 3 << 3 | 3, 0x0400'0300, 0x0800'0200, 0x3400'3400,
                         128 << 11 | 1};
    // The five words go into consecutive registers, so their order in `words` is the order of the
    // registers.
    std::ranges::copy(words, &canvas.registers[reg::proctex_config]);
    canvas.registers[reg::texture_config] = 1 << 10;
    canvas.set_stage(0, replace, 6);
    draw(canvas, floor_quad(-1, 1));
}

// Three passes build on each other: triangles mark the stencil, a blended quad over the whole
// canvas shows only where the marks match, and more triangles go through the alpha test. Their
// order matters, as each pass finds the buffers as the one before left them.
void stencil_and_blending(Canvas& canvas) {
    SceneRandom random(4);
    Registers& registers = canvas.registers;
    registers[reg::stencil_test] = 0xFF00FF01 | u32(CompareFunction::always) << 4;
    registers[reg::stencil_actions] = u32(StencilAction::increment) << 8;
    registers[reg::depth_color_mask] = 0x1000;
    draw(canvas, random.triangles(10, 0.8f));

    registers[reg::stencil_test] = 0x0101FF01 | u32(CompareFunction::equal) << 4;
    registers[reg::stencil_actions] = u32(StencilAction::invert) << 4;
    registers[reg::depth_color_mask] = nearer_wins;
    registers[reg::color_operation] = blend_on;
    registers[reg::blend_function] = by_source_alpha;
    draw(canvas, flat_quad(-1, -1, 1, 1, {1, 0.5f, 0, 0.7f}));

    // Stencil testing and its actions end here, but color_operation and blend_function are not
    // touched, so the last triangles are still blended.
    registers[reg::stencil_test] = registers[reg::stencil_actions] = 0;
    registers[reg::depth_color_mask] = 0x600;
    registers[reg::alpha_test] = 0x8001 | u32(CompareFunction::greater) << 4;
    draw(canvas, random.triangles(6, 0.8f));
}

/// A sprite at the depth of its panel, for each way to map depth; then a floor that reaches behind the eye.
void depths(Canvas& canvas) {
    Registers& registers = canvas.registers;
    registers[reg::depth_color_mask] = nearer_wins;
    // Depth is z / w * scale + offset in the first three. The panel's -0.37 becomes 0.37, 0.715
    // and 0.61. Under the third map the floor's far edge comes to 1.9, beyond the range of 0 to 1.
    const struct {
        f32 scale, offset;
        u32 without_w;
    } maps[] = {{-1, 0, 1}, {0.5f, 0.9f, 1}, {-3, -0.5f, 1}, {-0.25f, 0, 0}};
    for (f32 x = -1; const auto& map : maps) {
        registers[reg::depth_scale] = f32_to_f24(map.scale);
        registers[reg::depth_offset] = f32_to_f24(map.offset);
        registers[reg::depth_map_enable] = map.without_w;
        draw(canvas, flat_quad(x, 0, x + 0.45f, 0.9f, {0.2f, 0.4f, 1, 1}, -0.37f));
        // Panel and sprite share one z but not their corners. The sprite is whole only if both
        // arrive at exactly the same depth for each pixel.
        draw(canvas, flat_quad(x + 0.07f, 0.13f, x + 0.4f, 0.6f, {1, 1, 0, 1}, -0.37f));
        draw(canvas, floor_quad(x + 0.2f, x + 0.3f));
        x += 0.5f;
    }
    const auto corner = [](f32 x, f32 distance, Vec4 color) {
        // z turns positive below a distance of 1, and at 0 w is 0 as well, so that corner cannot
        // be divided by w and the triangle has to be clipped first. It is drawn with the last of
        // the depth maps still set.
        return ShadedVertex{.position = {x, -0.5f, (1 - distance) / 2, distance}, .color = color};
    };
    canvas.draw_through_list(
        Vertices{corner(-2, 2, {1, 0, 0, 1}), corner(2, 2, {0, 1, 0, 1}), corner(0, 0, {0, 0, 1, 1})});
}

/// Two arrays of small types, by indices of either width and in every topology; then immediate vertices.
void vertex_formats(Canvas& canvas) {
    // The four arrays lie 0x1000 or so apart, and the longest has 160 bytes, so they cannot
    // overlap. The colours start at an odd address on purpose of their three-byte stride.
    constexpr u32 base = fcram_base + 0x2100000, colors = 0x1001, wide = 0x2000, narrow = 0x3000;
    std::vector<u8> places, tints, wide_indices, narrow_indices;
    for (u32 k = 0; k < 40; ++k) {
        // Points alternate between a lower and an upper line while x goes from -456 to 456 in
        // steps of 48, which makes a zigzag for strips.
        base::append(places, std::array{i16(k / 2 * 48 - 456), i16(k % 2 ? 96 + 8 * (k % 3) : -96)});
        base::append(tints, std::array{u8(6 * k), u8(k * k), u8(255 - 5 * k)});
        // The remainder is taken before the subtraction: k = 5 gives 39 - 35 % 30 = 34. Indices
        // stay within 10 to 39, and the first ten come again at the end.
        base::append(wide_indices, u16(39 - k * 7 % 30));
        base::append(narrow_indices, u8(39 - k));
    }
    for (const auto& [offset, bytes] :
         {std::pair{0u, places}, {colors, tints}, {wide, wide_indices}, {narrow, narrow_indices}})
        write_physical(canvas.memory, base + offset, bytes);

    CommandListBuilder list = canvas.start_list({});
    // The loop runs i0 + 1 times and adds 0.375 to y each time, from -1.125: row 0 lies at -0.75
    // and row 4 at 0.75. The colour factors of 2 / 255 and -1 / 255 also take colours above 1 and
    // below 0.
    list.upload_program(reg::vertex_unit,
                        assemble_shader("Mad o0 v0 c0 r0; Mul o1 c1 v1; Mov r0 c2; "
                                        "Loop i0 end; Add r0 c3 r0; end: Mad o0 v0 c0 r0; End"))
        .set_uniforms(reg::vertex_unit, 0,
                      std::array<Vec4, 4>{{{1 / 512.0f, 1 / 512.0f},
                                           {2 / 255.0f, 1 / 255.0f, -1 / 255.0f, 1},
                                           {0, -1.125f, -0.5f, 1},
                                           {0, 0.375f}}})
        .write_from(reg::output_map_count, {2, 0x03020100, 0x0B0A0908})
        .write_from(reg::attribute_base,
                    {base / 8, 0x96, 1 << 28, 0, 0, 1 << 28 | 4 << 16, colors, 1, 1 << 28 | 3 << 16})
        .write(reg::vertex_unit + reg::unit::input_count, 1);
    // Sets the row's height and topology and returns the list, so that the draw can be chained on.
    const auto in_row = [&](u32 row, Topology topology) -> CommandListBuilder& {
        return list.write(reg::vertex_unit + reg::unit::int_uniforms, row)
            .write(reg::primitive_config, u32(topology) << 8);
    };
    in_row(0, Topology::strip).draw_arrays(3, 30);
    // 14 is no multiple of 3, so two indices are left over after four triangles.
    in_row(1, Topology::list)
        .write(reg::index_buffer, 1u << 31 | wide)
        .write(reg::vertex_count, 14)
        .write(reg::draw_elements, 1);
    in_row(2, Topology::strip)
        .write(reg::index_buffer, narrow)
        .write(reg::vertex_count, 25)
        .write(reg::draw_elements, 1);
    // Index buffer and vertex count are still those of row 2, so the same 25 narrow indices are
    // drawn as a fan.
    in_row(3, Topology::fan).write(reg::draw_elements, 1);
    in_row(4, Topology::strip).write(reg::immediate_attribute_count, 1).write(reg::fixed_attribute_index, 15);
    for (const f32 k : {0, 1, 2, 3}) {
        // Each vertex is sent as two attributes, position and then colour. The four positions
        // zigzag from -384 to 384 and make a strip of two triangles.
        for (const Vec4& attribute : {Vec4{k * 256 - 384, int(k) % 2 * 160 - 80.0f}, Vec4{255, k * 64, 0, 1}})
            list.write_from(reg::fixed_attribute_data, pack_f24_vector(attribute));
    }
    list.write(reg::fixed_attribute_index, 0).run(canvas.gpu, canvas.view);
}

/// Vertex arrays are seen for the first time, seen again and kept on the GPU, and then rewritten.
void arrays_that_change(Canvas& canvas) {
    for (const f32 x : {-0.9f, 0.1f}) {
        CommandListBuilder list =
            canvas.start_list(on_grid(flat_quad(x, -0.75f, x + 0.8f, 0.75f, {x + 0.9f, 1, 0, 1})));
        // The three draws read the same array and differ only in the viewport, which moves up by
        // its own height of 16 each time.
        for (const u32 y : {0, 16, 32})
            list.write(reg::viewport_half_height, f32_to_f24(8.0f * canvas.zoom))
                .write(reg::viewport_origin, y * canvas.zoom << 16)
                .draw_arrays(0, 6);
        list.run(canvas.gpu, canvas.view);
    }
}

void geometry_shader(Canvas& canvas) {
    Vertices points;
    for (u32 k = 0; k < 128; ++k) {
        const f32 x = k % 16 / 8.0f - 1, y = k / 16 / 4.0f - 1;
        points.push_back({.position = {x, y, 0, 1}, .color = {(x + 1) / 2, (y + 1) / 2, 1, 1}});
    }
    // Each point becomes one triangle: the point moved right by 0.125, moved up by 0.25, and the
    // point itself. These are the steps of the grid, so half of each cell is covered. The stage is
    // set back to 0 after the draw.
    canvas.start_list(points)
        .write(reg::separate_geometry_program, 1)
        .upload_program(reg::geometry_unit,
                        assemble_shader("Mov o1 v1; SetEmit 0; Add o0 c0 v0; Emit; SetEmit 1;"
                                        "Add o0 c1 v0; Emit; SetEmit 2 primitive; Mov o0 v0; Emit; End"))
        .set_uniforms(reg::geometry_unit, 0, std::array<Vec4, 2>{{{0.125f}, {0, 0.25f}}})
        .write(reg::geometry_stage, 2)
        .write(reg::vectors_per_shaded_vertex, 1)
        .write(reg::geometry_unit + reg::unit::input_count, 1)
        .write(reg::geometry_unit + reg::unit::input_permutation, 0x10)
        .draw_arrays(0, 128)
        .write(reg::geometry_stage, 0)
        .run(canvas.gpu, canvas.view);
}

/// A picture is drawn elsewhere; its colours are shown on the left, its depth's high byte on the right.
void drawn_textures(Canvas& canvas) {
    Registers& registers = canvas.registers;
    const u32 buffers[] = {(vram_base + Canvas::texture_offset(0)) / 8,
                           (vram_base + Canvas::texture_offset(1)) / 8};
    registers[reg::color_buffer_address] = buffers[0];
    registers[reg::depth_buffer_address] = buffers[1];
    registers[reg::depth_color_mask] = 0x1F00;
    SceneRandom random(5);
    // This covers the whole target first, so that neither the colours nor the depths depend on
    // what the memory held before.
    draw(canvas, flat_quad(-1, -1, 1, 1, {0, 0.3f, 0, 1}, -0.9f));
    draw(canvas, random.triangles(12, 0.7f));

    // Rendering goes back to the canvas here, and what was set above is dropped. The texture
    // settings must therefore come after it.
    canvas.reset_registers();
    registers[reg::texture_config] = 1;
    registers[reg::texture_unit[0] + 1] = canvas.width << 16 | canvas.height;
    canvas.set_stage(0, replace, 3);
    for (u32 side = 0; side < 2; ++side) {
        registers[reg::texture0_address] = buffers[side];
        registers[reg::combiner_stage[0] + 1] = side == 0 ? 0 : 0x4008;
        Vertices half = flat_quad(side - 1.0f, -1, side, 1);
        // Half the canvas shows the middle half of the picture, u from 0.25 to 0.75, so it is not
        // squeezed sideways.
        for (ShadedVertex& corner : half) corner.uv[0][0] = corner.uv[0][0] / 2 + 0.25f;
        draw(canvas, half);
    }
}

/// A buffer is drawn whole, partly cleared, and then drawn into as one of half the height.
void tall_target(Canvas& canvas) {
    SceneRandom random(6);
    canvas.registers[reg::depth_color_mask] = nearer_wins;
    draw(canvas, random.triangles(8, 0.8f));
    // Bytes in eight rows at the current zoom, four to a pixel. The fill below clears strips 3 and
    // 4, which is rows 24 to 39 before zooming.
    const u32 strip = 8 * canvas.zoom * canvas.width * 4;
    memory_fill(canvas.gpu, canvas.view, vram_base + 3 * strip, vram_base + 5 * strip, 0x802020FF, 4);
    canvas.set_viewport(16, 4, 64, 16);
    for (const u32 upright : {0, 1}) {
        // The address stays the same and only the height is halved; the register takes it less
        // one. Where a flipped row lies in memory depends on this height.
        canvas.registers[reg::framebuffer_size] =
            upright << 24 | (canvas.height / 2 - 1) << 12 | canvas.width;
        draw(canvas, random.triangles(4, 1.5f));
    }
}

struct Scene {
    const char* name;
    void (*draw)(Canvas&);
};

#define SCENE(function)                                                                                      \
    Scene {                                                                                                  \
#function, function                                                                                  \
    }
// Scenes are drawn in this order by one DrawComparison. The macro makes each name from its
// function, and `chosen` has to use exactly that spelling.
constexpr Scene scenes[] = {
    SCENE(triangles),          SCENE(edges_on_pixel_centres), SCENE(textures),       SCENE(lit_ball_in_fog),
    SCENE(procedural_bricks),  SCENE(stencil_and_blending),   SCENE(depths),         SCENE(vertex_formats),
    SCENE(arrays_that_change), SCENE(geometry_shader),        SCENE(drawn_textures), SCENE(tall_target),
    SCENE(tables_that_change), SCENE(borders_between_levels), SCENE(shaken_picture), SCENE(scrolled_pictures),
    SCENE(leaning_pictures),
};

void check_scene(DrawComparison& comparison, const Scene& scene) {
    const Difference difference = comparison.compare(scene.name, scene.draw);
    INFO(std::string(scene.name), ": ", difference.wrong, " wrong pixels");
    CHECK(difference.is_small());
    // Two empty pictures would agree as well, so more than a tenth of the pixels must have been
    // drawn.
    CHECK(difference.drawn > difference.pixels / 10);
}

/// `switches` are names of variables, with "=value" where that matters. Only the scenes whose names stand in
/// `chosen` are drawn, unless that is empty or MORVEK_ALL_SCENES is set.
void check_scenes(u32 scale, std::string_view switches, std::string_view chosen = "") {
    INFO("at resolution ", scale, " with ", std::string(switches));
    std::list<ScopedVariable> variables;
    // Without a "=", find gives npos, and npos + 1 wraps to 0, so the value is the name itself:
    // WAIT_FOR_SHADERS is set to "WAIT_FOR_SHADERS", but DEPTH_BLITS=0 to "0".
    for (const std::string& setting : base::split_words(switches))
        variables.emplace_back("MORVEK_" + setting.substr(0, setting.find('=')),
                               setting.substr(setting.find('=') + 1));
    const auto names = base::split_words(base::environment_variable("MORVEK_ALL_SCENES") ? "" : chosen);

    // Created after the variables and destroyed before them, so that the switches hold for its
    // whole life.
    DrawComparison comparison(scale);
    for (const Scene& scene : scenes) {
        if (names.empty() || std::ranges::count(names, scene.name) != 0) check_scene(comparison, scene);
    }
    CHECK(!comparison.log.has("interpreting it"));
}

} // namespace

TEST_CASE("scenes come out as in software, at every resolution") {
    check_scenes(1, "WAIT_FOR_SHADERS");
    check_scenes(2, "WAIT_FOR_SHADERS",
                 "triangles edges_on_pixel_centres drawn_textures tall_target shaken_picture");
    check_scenes(3, "WAIT_FOR_SHADERS", "triangles textures geometry_shader tall_target scrolled_pictures");
}

TEST_CASE("scenes come out as in software, under every switch") {
    check_scenes(2, "WAIT_FOR_SHADERS CPU_SHADERS GPU_SHADERS");
    check_scenes(1, "WAIT_FOR_SHADERS INTERPRET_SHADERS GPU_TIMES", "triangles vertex_formats");
    check_scenes(1, "WAIT_FOR_SHADERS GENERIC_SHADERS", "lit_ball_in_fog depths");
    check_scenes(1, "WAIT_FOR_SHADERS STATIC_BLEND", "edges_on_pixel_centres stencil_and_blending");
    check_scenes(3, "WAIT_FOR_SHADERS FLOAT_DEPTH", "depths drawn_textures");
    check_scenes(2, "WAIT_FOR_SHADERS DEPTH_BLITS=0", "stencil_and_blending tall_target");
}

TEST_CASE("a draw goes through a generic pipeline until its own is compiled, with the same picture") {
    // Otherwise the generic pipelines that are built ahead would all come first.
    const ScopedVariable no_warm_up("MORVEK_STATIC_BLEND", "1");
    DrawComparison comparison(1);
    // WAIT_FOR_SHADERS is not set here, so that drawing can go on while the pipeline is still
    // being compiled.
    check_scene(comparison, SCENE(vertex_formats));
    const VkPipeline generic = DrawComparison::bound_pipeline();
    // The scene is drawn again each time, since only a draw can bind the finished pipeline, and
    // each picture is checked. The limit comes to at least 50 seconds of waiting.
    for (int tries = 0; tries < 1000 && DrawComparison::bound_pipeline() == generic; ++tries) {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        check_scene(comparison, SCENE(vertex_formats));
    }
    CHECK(DrawComparison::bound_pipeline() != generic);
    // However often the scene was drawn, each of these messages may come only once, so the work is
    // not repeated for later draws.
    CHECK(comparison.log.count("on the draw") == 1);
    CHECK(comparison.log.count("translated program") == 1);
    CHECK(comparison.log.count("while drawing went on") == 1);
}
