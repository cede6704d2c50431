// Which way a draw takes, and which bytes of guest memory it touches.
#include <doctest/doctest.h>

#include "gpu/raster/buffer_rows.h"
#include "support/fake_renderer.h"
#include "support/log_capture.h"
#include "support/raster_scene.h"

using namespace memory;
using namespace gpu;

namespace {

// Red reads the same in either byte order, so raw memory can be compared with it directly. Green
// does not, and is swapped before it is written as a texel.
constexpr u32 red = 0xFF0000FF, green = 0xFF00FF00;
using Calls = std::vector<std::string>;

struct DrawScene : RasterScene {
    DrawScene() : RasterScene(16, 16) {}

    void draw_red() { draw_through_list(flat_quad(-1, -1, 1, 1, {1, 0, 0, 1})); }

    // A texture of one colour makes every covered pixel equal to it, whatever the coordinates.
    void show_texture() {
        set_texture(0, 16, 16, std::vector<u32>(256, red));
        set_stage(0, CombinerOperation::replace, 3);
    }
};

// The base class is built before the members, so gpu exists when the renderer is installed into
// it.
struct RendererScene : DrawScene {
    FakeRenderer& renderer = FakeRenderer::install(gpu);
    LogCapture log;
};

} // namespace

TEST_CASE("only the strips that hold the rows are touched") {
    const auto strips = [](u32 width, RowRange rows) {
        const StripRange range = strips_of_rows({0, 4, width, 240}, rows);
        return std::pair(range.offset, range.length);
    };
    // A strip of 240 pixels has 240 * 8 * 4 = 7680 bytes. The end row is exclusive: rows 5 to 8
    // touch strips 0 and 1.
    CHECK(strips(240, {5, 9}) == std::pair(0u, 15360u));
    CHECK(strips(240, {219, 230}) == std::pair(27 * 7680u, 15360u));
    // Only 29 whole tiles count, so a strip has 232 * 8 * 4 = 7424 bytes. The four pixels left
    // over fall into the first tile of the next strip, which adds 256 bytes to the two strips.
    CHECK(strips(236, {5, 9}) == std::pair(0u, 15104u));
    // The last strip has no next one, so the range stops at the end of the buffer.
    CHECK(strips(236, {239, 240}) == std::pair(29 * 7424u, 7424u));
    // Less than one whole tile in width leaves nothing to touch.
    CHECK(strips(7, {0, 240}).second == 0);
}

TEST_CASE("a buffer whose width is not whole tiles is not overrun") {
    for (const u32 width : {4, 236}) {
        RasterScene scene(width, 16);
        scene.draw(flat_quad(-1, -1, 1, 1));
        // Whole tiles per row, times two rows of tiles, times 256 bytes a tile: 0 for a width of 4
        // and 14848 for 236.
        const u32 size = width / 8 * 2 * 256;
        CHECK(std::count(scene.vram().begin(), scene.vram().begin() + size, 0xFF) == size);
        // The wider range finds the same count, so no white byte lies behind the buffer.
        CHECK(std::count(scene.vram().begin(), scene.vram().begin() + 0x10000, 0xFF) == size);
    }
}

TEST_CASE_FIXTURE(
    DrawScene, "of a buffer without a size, a huge viewport makes a bounded one and an infinite one none") {
    // The bounded buffer of 2048 by 2048 pixels takes 16 MiB, more than VRAM has, so it must lie
    // in FCRAM.
    registers[reg::color_buffer_address] = fcram_base / 8;
    registers[reg::framebuffer_size] = 0;
    const auto with_half_size = [&](u32 f24) {
        registers[reg::viewport_half_width] = registers[reg::viewport_half_height] = f24;
        return draw(flat_quad(-1, -1, 1, 1)).pixels_written;
    };
    // All exponent bits set over an empty mantissa is infinity in this 24-bit float format.
    CHECK(with_half_size(0x7F0000) == 0);
    CHECK(with_half_size(f32_to_f24(1e5f)) == 2048 * 2048);
}

TEST_CASE_FIXTURE(DrawScene, "colour is written back when a pixel passed, depth whenever it may be") {
    const auto write_backs = [&](u32 mask, u32 depth_may_be_written) {
        registers[reg::depth_color_mask] = mask;
        registers[reg::depth_buffer_write] = depth_may_be_written;
        // Each write-back moves the generation on by one, so from zero it counts them.
        view.write_generation = 0;
        draw(flat_quad(-1, -1, 1, 1));
        return view.write_generation;
    };
    CHECK(write_backs(0x0F11, 1) == 2);
    // With 0 as the compare function no pixel passes. Colour is then left out, while depth is
    // still written back.
    CHECK(write_backs(0x0F01, 1) == 1);
    // Now the depth buffer may not be written, and the one write-back is that of colour.
    CHECK(write_backs(0x1F11, 0) == 1);
    CHECK(write_backs(0x0000, 1) == 0);
}

TEST_CASE_FIXTURE(DrawScene,
                  "a buffer outside VRAM and the linear heap is drawn through the title's mappings") {
    constexpr u32 address = 0x08000000;
    memory.map_physical(address, fcram_base, page_size, permission::read_write, MemoryState::Private);
    // The buffer needs 16 * 16 * 4 = 1024 bytes but starts 512 before the end of the page, so its
    // second half has no mapping. The first half must still be drawn, and the rest counted as
    // unmapped accesses.
    registers[reg::color_buffer_address] = (address + page_size - 512) / 8;
    draw_red();
    CHECK(bus_read32(memory, address + page_size - 4) == red);
    CHECK(memory.unmapped_accesses.total > 0);
}

TEST_CASE_FIXTURE(DrawScene, "where the two buffers overlap, depth wins") {
    registers[reg::depth_buffer_address] = registers[reg::color_buffer_address];
    registers[reg::depth_color_mask] = 0x1F00;
    draw_red();
    // Half of 0xFFFFFF, rounded down, is the depth of the quad; had colour been written last, red
    // would stand here.
    CHECK(base::load<u32>(color_bytes(3, 3)) == 0x7FFFFF);
}

TEST_CASE_FIXTURE(DrawScene, "a texture that a list draws into is fresh for its next draw") {
    show_texture();
    // The first draw samples the red texture, the second paints it green, and the third samples it
    // again. Texels kept from the first draw would turn the result red.
    start_list(flat_quad(-1, -1, 1, 1, {0, 1, 0, 1}))
        .draw_arrays(0, 6)
        .write(reg::combiner_stage[0], 0)
        .write(reg::color_buffer_address, (vram_base + texture_offset(0)) / 8)
        .draw_arrays(0, 6)
        .write(reg::combiner_stage[0], 0x30003)
        .write(reg::color_buffer_address, vram_base / 8)
        .draw_arrays(0, 6)
        .run(gpu, view);
    CHECK(pixels() == std::vector<u32>(256, green));
}

TEST_CASE_FIXTURE(DrawScene, "a texture is fetched only when the combiners or the lighting read it") {
    constexpr u32 normal_map_from_unit_1 = 1 << 28 | 1 << 22, shadows_from_unit_2 = 1 | 2 << 24;
    for (const auto& [lighting, fetched] :
         {std::pair{0u, ""}, {normal_map_from_unit_1, "1"}, {shadows_from_unit_2, "2"}}) {
        // The lighting bits are added with |=, so those of the previous case have to go first.
        reset_registers();
        for (u32 unit = 0; unit < 3; ++unit) set_texture(unit, 16, 16, std::vector<u32>(256, red));
        set_light(1);
        // Replace takes the first source only. The texture stands second in 0x31, so naming it
        // there must not cause a fetch.
        set_stage(0, CombinerOperation::replace, 0x31);
        registers[reg::lighting_config0] |= lighting;
        const LogCapture log(base::LogLevel::trace);
        draw_red();
        // The length of the expected unit name, 0 or 1, doubles as the number of fetches.
        CHECK(log.count("texture unit ") == std::string_view(fetched).size());
        CHECK(log.count(fmt::format("texture unit {}", fetched)) == log.count("texture unit "));
    }
}

TEST_CASE_FIXTURE(DrawScene, "a draw is traced from its registers to its result") {
    const LogCapture log(base::LogLevel::trace);
    show_texture();
    draw_red();
    CHECK(log.has("draw: 6 vertices, topology reg 0x0, viewport 16x16 @(0,0), color buffer raw 0x18000000 -> "
                  "0x1F000000 Rgba8"));
    CHECK(log.has("texture unit 0: 0x18200000 -> 0x1F200000, 16x16 Rgba8"));
    CHECK(log.has("vertex shader: entry 0, 0 non-zero uniforms, output mask 0x0, first vertex inputs [[-1, "
                  "-1, -0.5, 1],"));
    CHECK(log.has(
        "draw result: 6 verts, 2 tris (0 clipped away, 0 culled), 256 pixels written (0 failed depth"));
    CHECK(log.has("texture=true first vertex clip=[-1, -1, -0.5, 1] screen(x,y,inv_w)=(0, 0, 1), depth/color "
                  "mask 0x00000F00"));

    // An empty viewport ends the draw before it is traced, so the count stays at the one draw
    // above.
    registers[reg::viewport_half_width] = 0;
    draw_red();
    CHECK(log.count("draw: 6 vertices, topology") == 1);
}

TEST_CASE("what is not implemented is said once a title") {
    constexpr struct {
        u32 id, value;
        std::string_view line;
    } features[] = {{reg::scissor_mode, 3, "the title uses the scissor test, which is not implemented"},
                    {reg::clip_plane_enable, 1, "uses a clip plane"},
                    {reg::texture0_parameters, 1 << 28, "uses a cube map"},
                    {reg::texture0_parameters, 2 << 28, "uses a shadow map"},
                    {reg::combiner_update, 7, "uses gas"}};
    for (const auto& [id, value, line] : features) {
        const LogCapture log;
        // A new scene stands for a new title. The log outlives both, so three draws in each must
        // add up to two lines in total.
        for (int title = 0; title < 2; ++title) {
            DrawScene scene;
            scene.show_texture();
            scene.registers[id] |= value;
            for (int draw = 0; draw < 3; ++draw) scene.draw_red();
        }
        CHECK(log.count(line) == 2);
        // Nothing else may be logged, which also shows that the other features stay quiet.
        CHECK(log.messages().size() == 2);
    }
}

TEST_CASE_FIXTURE(RendererScene, "a renderer that accepts a draw leaves guest memory alone") {
    for (const bool shades : {true, false}) {
        // With shading the renderer gets the vertices unprocessed; without it, it gets triangles
        // already assembled on the CPU, here two of them with six indices.
        renderer.shades = shades;
        renderer.calls.clear();
        renderer.on_draw = [&](const HardwareDrawInput& input) -> base::Result<void> {
            CHECK(input.fragments.color.address == vram_virtual_base);
            if (!shades) {
                CHECK(std::get<const AssembledTriangles*>(input.vertices)->indices.size() == 6);
                return {};
            }
            const auto& vertices = std::get<GpuShadedVertices>(input.vertices);
            CHECK(vertices.elements == 6);
            CHECK(std::holds_alternative<PassThroughIndices>(vertices.triangles));
            CHECK(vertices.output_map[21] == 4 * 5 + 1);
            return {};
        };
        draw_red();
        CHECK(renderer.main_calls() == Calls{"draw"});
        // The picture stays with the renderer, so guest memory still holds zero.
        CHECK(pixel(0, 0) == 0);
    }
}

TEST_CASE_FIXTURE(RendererScene,
                  "a draw that the renderer fails ends in software, except between two frames") {
    renderer.shades = renderer.failing = true;
    renderer.mode = PictureMode::inbetween;
    draw_red();
    // The draw is offered three times, yet each kind of failure is logged once.
    CHECK(renderer.main_calls() == Calls{"draw", "draw", "draw"});
    CHECK(log.count("the GPU could not shade, out of order, shading on the CPU") == 1);
    CHECK(log.count("the GPU could not draw, out of order, drawing in software") == 1);
    // Between two frames there is no software fallback, so the draw is lost and the pixel stays
    // zero.
    CHECK(pixel(0, 0) == 0);

    renderer.mode = PictureMode::normal;
    draw_red();
    // Even a failed write-back does not stop the software from drawing.
    CHECK(log.has("the GPU could not write back its buffers, out of order"));
    CHECK(pixel(0, 0) == red);
}

TEST_CASE_FIXTURE(RendererScene, "a buffer that is not whole tiles is never offered to the renderer") {
    renderer.shades = true;
    // The width grows from 16 to 20, two and a half tiles. The surfaces are written back before
    // the software draws into memory.
    registers[reg::framebuffer_size] += 4;
    draw_red();
    CHECK(renderer.main_calls() == Calls{"write_back_all"});
    CHECK(pixel(0, 0) == red);
}

TEST_CASE_FIXTURE(RendererScene,
                  "a texture on a surface is read from guest memory once the renderer has failed") {
    for (const SurfaceBinding binding : {SurfaceBinding::whole, SurfaceBinding::partial}) {
        show_texture();
        renderer.bindings[0] = binding;
        renderer.on_draw = [&](const HardwareDrawInput& input) -> base::Result<void> {
            // A texture wholly on a surface comes without texels; a partial one brings all 256,
            // and these are out of date once the write below has happened.
            CHECK(input.fragments.textures[0].texels->size() ==
                  (binding == SurfaceBinding::partial ? 256 : 0));
            // Stands for the write-back that follows the failure.
            std::vector<u8> bytes;
            for (u32 k = 0; k < 256; ++k) base::append(bytes, base::byte_swap(green));
            memory.write_bytes(vram_virtual_base + texture_offset(0), bytes);
            return base::fail("no");
        };
        // The software has to read the texture again after the failure: the red texels handed to
        // the renderer would give the wrong colour, and an empty set none at all.
        draw_red();
        CHECK(pixels() == std::vector<u32>(256, green));
    }
}
