/*
 * Checks the way from a draw's indices and shader outputs to triangles in the window: topologies
 * are expanded, outputs are gathered into vertices, and triangles are clipped, culled and placed
 * in the draw area. Most cases run on a scene with a viewport of 400 by 240, set registers
 * directly and then look at what `assemble`, `area` or a decoding function returns. A register
 * keeps its value until the case changes it, so later checks in a case build on the earlier ones.
 */
#include <doctest/doctest.h>

#include "gpu/triangles/assemble.h"
#include "gpu/triangles/primitives.h"
#include "support/raster_scene.h"

using namespace gpu;

namespace {

using Indices = std::vector<u32>;

// The viewport's size enters into the expected numbers below: x = 0 lies at 200, y = 0.5 at (0.5 +
// 1) * 120 = 180.
struct AssemblyScene : RasterScene {
    AssemblyScene() : RasterScene(400, 240) {}
};

Indices expanded(Topology topology, u64 elements, const IndexSource& source) {
    // The stray 99 must not turn up in a result: old contents of the scratch list are to be
    // replaced, not added to.
    Indices scratch{99};
    const auto list =
        std::get<ExpandedIndices>(expand_primitive_indices(topology, elements, source, scratch)).indices;
    return {list.begin(), list.end()};
}

/// Counter-clockwise; `z` and `w` are those of the last vertex, the only red one.
std::vector<ShadedVertex> triangle(f32 z = -0.5f, f32 w = 1) {
    return {{.position = {0, 0, -0.5f, 1}},
            {.position = {1, 0, -0.5f, 1}},
            {.position = {0, 1, z, w}, .color = {1}}};
}

} // namespace

TEST_CASE("topologies expand to triangles") {
    // Every second triangle of a strip has its first two corners swapped, which keeps the winding
    // the same: 2, 1, 3 instead of 1, 2, 3. A sequential source that starts at 7 still gives
    // indices from 0.
    CHECK(expanded(Topology::strip, 5, ListedIndices{}) == Indices{0, 1, 2, 2, 1, 3, 2, 3, 4});
    CHECK(expanded(Topology::fan, 5, SequentialIndices{7, 5}) == Indices{0, 1, 2, 0, 2, 3, 0, 3, 4});
    CHECK(expanded(Topology::fan, 2, ListedIndices{}).empty());
    // The fourth index begins a triangle that is never completed, so it is dropped. The repeated 4
    // stays, although that triangle has no area.
    const Indices positions{4, 4, 2, 1};
    CHECK(expanded(Topology::geometry, 4, ListedIndices{positions}) == Indices{4, 4, 2});
    // As 16-bit numbers, these bytes are 256 to 259. With 256 as the lowest index, they come out
    // as 0 to 3.
    const u8 wide[] = {0, 1, 1, 1, 2, 1, 3, 1};
    CHECK(expanded(Topology::fan, 4, BufferIndices{true, 256, wide}) == Indices{0, 1, 2, 0, 2, 3});

    // Bytes that count from 0 need no rewriting, so even a strip is passed on as it is.
    Indices scratch;
    const auto strip = expand_primitive_indices(Topology::strip, 8, BufferIndices{false, 0, wide}, scratch);
    CHECK(std::get<PassThroughIndices>(strip).strip);
}

TEST_CASE_FIXTURE(AssemblyScene, "a buffer is as large as its register says, and the viewport is cut to it") {
    const auto rectangle = [&] {
        const DrawArea drawn = area();
        CHECK(std::pair(drawn.width, drawn.height) == std::pair(240u, 400u));
        return std::array{drawn.rectangle.x0, drawn.rectangle.y0, drawn.rectangle.x1, drawn.rectangle.y1};
    };
    // The height is stored less one: 399 means 400 rows. With bit 24 clear, rows count from the
    // other end, so the 240 rows of the viewport start at 400 - 240 = 160.
    registers[reg::framebuffer_size] = 399 << 12 | 240;
    CHECK(rectangle() == std::array{0, 160, 240, 400});
    registers[reg::framebuffer_size] |= 1 << 24;
    CHECK(rectangle() == std::array{0, 0, 240, 240});
    // 0x3FE is -2 in ten bits. The viewport spans -2 to 398 and 300 to 540, which the buffer cuts
    // to 0 to 240 and 300 to 400.
    registers[reg::viewport_origin] = 300 << 16 | 0x3FE;
    CHECK(rectangle() == std::array{0, 300, 240, 400});

    // A size of 0 does not cut anything: the area reaches to the viewport's far edges, -2 + 400
    // and 300 + 240.
    registers[reg::framebuffer_size] = 0;
    CHECK(area().width == 398);
    CHECK(area().height == 540);

    registers[reg::viewport_origin] = 0x01FF0200;
    CHECK(viewport_config(registers)->x == -512);
    CHECK(viewport_config(registers)->y == 511);
    // As a 24-bit float this is -200. A negative half width gives no viewport at all.
    registers[reg::viewport_half_width] = 0xC69000;
    CHECK(!viewport_config(registers));
}

TEST_CASE("window positions are rounded to sixteenths, halves away from zero") {
    // The result is `origin + (x + 1) * 200`. For 0.0002 that is 200.04, or 3200.64 sixteenths,
    // which rounds to 3201. An origin of -200.03125 leaves -0.5 sixteenths, which become -1 and
    // not 0.
    const auto window_x = [](f32 x, f32 origin = 0) {
        return to_window({.position = {x, 0, 0, 1}}, {origin, 0, 400, 240})->x;
    };
    CHECK(window_x(0.0002f) == 200.0625f);
    CHECK(window_x(0.00001f) == 200);
    CHECK(window_x(0, -200.03125f) == -0.0625f);
    // A `w` this close to zero cannot be divided by, so there is no position.
    CHECK(!to_window({.position = {0, 0, 0, 5e-9f}}, {0, 0, 400, 240}));
}

TEST_CASE_FIXTURE(AssemblyScene, "only triangles that cross a plane are clipped") {
    CHECK(assemble(triangle()).vertices.size() == 3);
    // Depth may run from `-w` to 0. Corners this slightly outside are let through, as cutting
    // there would make slivers.
    for (const f32 almost_inside : {-1.000005f, 5e-9f})
        CHECK(assemble(triangle(almost_inside)).indices.size() == 3);

    const AssembledTriangles cut = assemble(triangle(0.5f));
    // Both edges to the red corner are cut half-way, at depth 0. The four corners that remain are
    // drawn as a fan around vertex 2.
    CHECK(cut.indices == base::FrameVector<u32>{2, 3, 4, 2, 4, 5});
    CHECK(cut.vertices[4].y == 180);
    CHECK(cut.vertices[4].depth == 0);
    CHECK(cut.vertices[4].color[0] == 0.5f);

    // Here the last corner lies behind the eye. Whatever clipping leaves must have a positive `w`,
    // or the division would mirror it.
    for (const WindowVertex& vertex : assemble(triangle(0.5f, -1)).vertices) CHECK(vertex.inv_w > 0);
    // Both triangles of the quad lie wholly beyond the far plane: they are counted and leave no
    // indices.
    const AssembledTriangles behind = assemble(flat_quad(-1, -1, 1, 1, {}, -1.5f));
    CHECK(behind.clipped == 2);
    CHECK(behind.indices.empty());
}

TEST_CASE_FIXTURE(AssemblyScene, "a corner's colour is made positive and cut to 1 before it is blended") {
    for (const f32 z : {-0.5f, 0.5f}) {
        // The corner becomes {2, 3, 0.5} and then {1, 1, 0.5}. The other corners are black, so
        // half-way to it the colour is half of that. Blending first would give 1 for the first
        // channel instead of 0.5.
        auto vertices = triangle(z);
        vertices[2].color = {2, -3, 0.5f};
        // The fifth vertex is half-way to that corner, where the near plane cuts it off.
        const auto expected = z < 0 ? Vec4{1, 1, 0.5f} : Vec4{0.5f, 0.5f, 0.25f};
        CHECK(assemble(vertices).vertices[z < 0 ? 2 : 4].color == expected);
    }
}

// Mode 1 drops the counter-clockwise triangle, modes 2 and 3 drop the one with two corners
// swapped, and mode 0 keeps both. Bit 24 turns the picture over, which must not change any of
// this.
TEST_CASE_FIXTURE(AssemblyScene, "culling goes by the winding before the flip") {
    for (const u32 upright : {0, 1}) {
        registers[reg::framebuffer_size] = upright << 24 | 239 << 12 | 400;
        for (u32 mode = 0; mode < 4; ++mode) {
            registers[reg::cull_mode] = mode;
            // Clipped right beside its second corner, this one has two corners in one place.
            auto grazing = triangle(0.5f);
            // The winding has to come from the triangle as a whole; two corners in one place would
            // give an area of zero.
            grazing[1].position[2] = -1e-6f;
            for (auto vertices : {triangle(), triangle(0.5f), grazing}) {
                CHECK(assemble(vertices).culled == (mode == 1));
                std::swap(vertices[0], vertices[1]);
                CHECK(assemble(vertices).indices.empty() == (mode >= 2));
            }
        }
    }
}

TEST_CASE_FIXTURE(AssemblyScene, "the output map picks attributes out of the enabled registers") {
    OutputRecord outputs;
    // A component's value tells where it came from: 112 is component 12, the first of register 3.
    for (u32 k = 0; k < 64; ++k) outputs[k / 4][k % 4] = static_cast<f32>(100 + k);
    const auto vertex = [&](u16 mask) {
        return build_shaded_vertex(output_gather_table(decode_output_map(registers), mask), outputs);
    };
    registers[reg::output_map_count] = 1;
    registers[reg::output_map] = 0x0B0A0908;
    CHECK(vertex(0).color == outputs[2]); // no position: the default map
    CHECK(vertex(0).uv[0] == std::array{112.0f, 113.0f});

    // Each word describes the next enabled register, a byte for each component. The mask enables
    // registers 0, 3, 4 and 5, so the second word, the position, goes with register 3. In the
    // first word, 0x17 comes before 0x16, hence 102 before 101 in the last pair. A colour that no
    // byte names is white.
    const u32 map[] = {0x1F161710, 0x03020100, 0x07060504, 0x0F141312};
    registers[reg::output_map_count] = 4;
    std::copy_n(map, 4, &registers[reg::output_map]);
    const ShadedVertex mapped = vertex(0b111001);
    CHECK(mapped.position == outputs[3]);
    CHECK(mapped.quaternion == outputs[4]);
    CHECK(mapped.view == std::array{120.0f, 121.0f, 122.0f});
    CHECK(mapped.uv == std::array<std::array<f32, 2>, 3>{{{0, 0}, {0, 123}, {102, 101}}});
    CHECK(mapped.uv0_w == 100);
    CHECK(mapped.color == Vec4{1, 1, 1, 1});
    // Two registers are enabled, so the third word, the quaternion, has none left to describe.
    CHECK(vertex(0b1001).quaternion == Vec4{});

    CHECK(output_map_table(gpu.raster.output_map_cache, registers)[2] == 6);
    // The cached table has to follow the mask too. The second word now goes with register 2
    // instead of 1, so the third component of the position moves from 1 * 4 + 2 = 6 to 2 * 4 + 2 =
    // 10.
    registers[reg::vertex_unit + reg::unit::output_mask] = 0b101;
    const OutputMapTable table = output_map_table(gpu.raster.output_map_cache, registers);
    CHECK(table[2] == 10);
    CHECK(table[4] == output_not_mapped);
    CHECK(table[14] == output_not_enabled);
}
