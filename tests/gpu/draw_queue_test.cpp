// Draws that wait for each other within a list must leave what they leave when each has a list of its own
// and is drawn at once.
#include <doctest/doctest.h>

#include <cstring>
#include <utility>

#include <fmt/format.h>

#include "support/fake_renderer.h"
#include "support/log_capture.h"
#include "support/raster_scene.h"

using namespace memory;
using namespace gpu;

namespace {

// A strip is one row of tiles: 64 * 8 pixels of 4 bytes are 2048 bytes, an eighth of the buffer.
constexpr u32 side = 64, buffer_size = 4 * side * side, strip_size = buffer_size / 8;
constexpr u32 color = vram_base, depth = vram_base + RasterScene::depth_offset;
constexpr u32 texture = vram_base + RasterScene::texture_offset(0);

/// Where the title has mapped the first pages of VRAM a second time.
constexpr u32 mirror = 0x08000000;

constexpr u32 vertices_per_draw = 90, draws_of_vertices = 8;

/// Random triangles over noise, half see-through, so that every draw and their order show in the result.
struct Script : RasterScene {
    // Both scripts seed their generator with 1, so noise, texture and triangles agree as long as
    // the same calls draw from it in the same order. The setup list runs at once, and each script
    // starts with an empty list of its own.
    explicit Script(bool one_list) : RasterScene(side, side), together(one_list) {
        memory.map_physical(mirror, color, 2 * buffer_size, permission::read_write, MemoryState::Private);
        random.fill(vram().first(2 * buffer_size));
        set_texture(0, side, side, random.words(side * side));
        set_light(4);
        set_stage(0, CombinerOperation::replace, 0);
        registers[reg::color_operation] = 1 << 8;
        registers[reg::blend_function] = 0x76760000;
        registers[reg::depth_color_mask] = 0x1F01 | static_cast<u32>(CompareFunction::always) << 4;
        start_list(random.triangles(draws_of_vertices * vertices_per_draw / 3, 0.5f)).run(gpu, view);
    }

    // Address registers count in units of 8 bytes, hence the factor here and the divisions by 8
    // elsewhere.
    u32 vertex_buffer() const { return 8 * registers[reg::attribute_base]; }

    Script& write(u32 id, u32 value) {
        list.write(id, value);
        return *this;
    }

    Script& target(u32 address) { return write(reg::color_buffer_address, address / 8); }

    Script& show(CombinerSource source) { return write(reg::combiner_stage[0], static_cast<u32>(source)); }

    // Each draw takes the next 90 vertices and the ninth starts over at vertex 0. The kick must
    // come last, because it starts the draw with the registers as they stand. A script that is not
    // together runs its list here, so that its draws have no others to wait for.
    Script& draw(u32 kick = reg::draw_arrays) {
        write(reg::first_vertex, draws++ % draws_of_vertices * vertices_per_draw);
        write(reg::vertex_count, vertices_per_draw).write(kick, 1);
        if (!together) run();
        return *this;
    }

    // Every call takes 256 fresh words, so two uploads to the same table differ and a draw that
    // saw the wrong one shows it.
    Script& upload_table(u32 index_register, u32 index, u32 port) {
        list.write(index_register, index).stream(port, random.words(256));
        return *this;
    }

    // Swapping in an empty builder first means that commands already run are not run again by the
    // next call.
    void run() { std::exchange(list, {}).run(gpu, view); }

    bool together;
    SceneRandom random{1};
    CommandListBuilder list;
    u32 draws = 0;
};

// Plays the same steps on both scripts and compares memory, registers and counters. The plain
// function pointer admits only lambdas without captures, so a play cannot carry state from one
// script into the other.
void check_same_either_way(const char* name, void (*play)(Script&)) {
    INFO(std::string(name));
    Script together(true), apart(false);
    // With a renderer no draw waits, and this one leaves them all to the software.
    FakeRenderer::install(apart.gpu).failing = true;
    const LogCapture its_complaints;
    for (Script* script : {&together, &apart}) {
        play(*script);
        // Runs what is still in the list: everything for the one script, and for the other any
        // writes after its last draw.
        script->run();
    }
    const auto same = [&](u32 address, u32 size) {
        return std::memcmp(together.memory.physical.host_pointer(address, size),
                           apart.memory.physical.host_pointer(address, size), size) == 0;
    };
    // The comparison ends where the command lists are stored, since those differ between the
    // scripts by design.
    CHECK(same(vram_base, CommandListBuilder::list_address - vram_base));
    // Some plays draw into the vertex and index data, which lie outside the range above.
    CHECK(same(apart.vertex_buffer(), 0x40000));
    CHECK(together.registers == apart.registers);
    // Waiting may neither drop a write-back nor add one, so the generation must agree as well as
    // the bytes.
    CHECK(together.view.write_generation == apart.view.write_generation);
    CHECK(together.gpu.counters.draws == apart.gpu.counters.draws);
    CHECK(together.gpu.counters.vertices == apart.gpu.counters.vertices);
}

} // namespace

TEST_CASE("what the GPU reads holds the pixels of earlier draws, and none of later ones") {
    check_same_either_way("a texture", [](Script& s) {
        for (u32 round = 0; round < 2; ++round) {
            s.target(color).show(CombinerSource::texture0).draw();
            // Texturing is switched off while the texture is the target, and the next round then
            // has to sample the new pixels.
            s.target(texture).show(CombinerSource::primary).write(reg::texture_config, 0).draw();
            s.write(reg::texture_config, 1);
        }
        // The target is still the texture itself here, so the second draw samples what the first
        // has just written.
        s.show(CombinerSource::texture0).draw().draw();
    });
    check_same_either_way("a texture in the depth buffer", [](Script& s) {
        // The depth values of the first draw are read as texels, so a check against the colour
        // buffer alone would miss this.
        s.draw().write(reg::texture0_address, depth / 8).show(CombinerSource::texture0).draw();
    });
    check_same_either_way("a texture under another address", [](Script& s) {
        // The mirror names the same bytes as the colour buffer, so comparing addresses as numbers
        // does not reveal the overlap.
        s.draw().write(reg::texture0_address, mirror / 8).show(CombinerSource::texture0).draw();
    });
    check_same_either_way("vertices", [](Script& s) {
        // Green is the byte of a float that moves a vertex without sending it away.
        s.write(reg::depth_color_mask, 0x200).draw().target(s.vertex_buffer()).draw();
        // Starting over makes the following draws fetch the first vertices, which the draw before
        // has painted over.
        s.draws = 0;
        s.draw().target(color).draw();
    });
    check_same_either_way("indices", [](Script& s) {
        constexpr u32 offset = 0x20000;
        // The indices start halfway into the target: it begins 0x20000 bytes after the vertices,
        // and they begin 0x2000 bytes further on.
        s.write(reg::index_buffer, offset + buffer_size / 2).target(s.vertex_buffer() + offset).draw().draw();
        s.target(color).draw(reg::draw_elements);
    });
    check_same_either_way("commands", [](Script& s) {
        CommandListBuilder jumped_to;
        // Fills the whole colour buffer with valid writes of the fog colour. The draw then paints
        // over some of them, so the jump must run the commands as the pixels left them, and the
        // registers at the end show whether it did.
        for (u32 k = 0; k < buffer_size / 8; ++k) jumped_to.write(reg::fog_color, k);
        jumped_to.store(s.memory, color);
        s.draw().write(reg::jump_address, color / 8).write(reg::jump_size, buffer_size / 8);
        s.write(reg::jump_kick, 1);
    });
}

TEST_CASE("draws whose buffers share bytes keep their order") {
    // Moved by one strip, the two targets share seven eighths of their bytes without starting at
    // the same address.
    check_same_either_way("a strip further on",
                          [](Script& s) { s.draw().target(color + strip_size).draw().target(color).draw(); });
    // The address stays the same, but the second draw reads and writes those bytes in another
    // pixel format.
    check_same_either_way("in another format",
                          [](Script& s) { s.draw().write(reg::color_buffer_format, 3 << 16).draw(); });
    // Each buffer is written in one role and then read in the other, so neither draw can be moved
    // past the other.
    check_same_either_way("colour and depth change places", [](Script& s) {
        s.draw().target(depth).write(reg::depth_buffer_address, color / 8).draw();
    });
    // First both buffers are the same bytes, then colour lies one strip into depth, so a pixel's
    // colour falls on the depth of another pixel.
    check_same_either_way("colour over its own depth", [](Script& s) {
        s.target(depth).draw().draw().target(depth + strip_size).draw().draw();
    });
    check_same_either_way("under another address",
                          [](Script& s) { s.draw().target(mirror).draw().draw().target(color).draw(); });
    check_same_either_way("not whole tiles", [](Script& s) {
        // A half width of 34 makes the viewport 68 pixels wide, which is eight and a half tiles.
        s.write(reg::viewport_half_width, f32_to_f24(side / 2 + 2));
        for (u32 k = 0; k < draws_of_vertices; ++k) s.draw();
    });
}

TEST_CASE("a draw that waits keeps the state it was kicked with") {
    check_same_either_way("lights and their tables", [](Script& s) {
        s.show(CombinerSource::fragment_secondary).draw();
        // The same table is replaced twice between draws, and a draw still waiting must use the
        // contents it was kicked with.
        s.upload_table(reg::lighting_lut_index, lighting_table::d0 << 8, reg::lighting_lut_data).draw();
        s.upload_table(reg::lighting_lut_index, lighting_table::d0 << 8, reg::lighting_lut_data).draw();
        s.write(reg::light, 0xFF).draw().show(CombinerSource::primary).draw();
    });
    check_same_either_way("fog and procedural tables", [](Script& s) {
        s.write(reg::combiner_update, 5).write(reg::texture_config, 1 << 10).show(CombinerSource::procedural);
        // Both tables are new in each round, so three draws need three different pairs of them.
        for (u32 round = 0; round < 3; ++round) {
            s.upload_table(reg::fog_lut_index, 0, reg::fog_lut_data);
            s.upload_table(reg::proctex_lut_index, 4 << 8, reg::proctex_lut_data).draw();
        }
    });
    check_same_either_way("programs, uniforms and culling, in more draws than can wait", [](Script& s) {
        // The remainders give neighbouring draws different state: k = 7 uses constant 1, integer
        // 0, boolean 1 and cull mode 1. The integer is 1 only for every fifth draw, such as k = 4.
        for (u32 k = 0; k < 300; ++k) {
            const Vec4 shift{s.random.between(-1, 1), s.random.between(-1, 1), 0, 0};
            s.list.upload_program(reg::vertex_unit, assemble_shader(fmt::format(R"(
                End
                Mov r0 v0; Loop i0 moved; Add r0 c{} r0; moved: Mov o0 r0; Mov o1 v1
                IfU b0 else done; Mov o1 v2; else: Nop; done: End)",
                                                                                k % 2)));
            s.list.set_uniforms(reg::vertex_unit, k % 2, {&shift, 1});
            // Instruction 0 is the lone End at the top of the program, so the entry point has to
            // be 1.
            s.write(reg::vertex_unit + reg::unit::entry_point, 1);
            s.write(reg::vertex_unit + reg::unit::int_uniforms, k % 5 / 4);
            s.write(reg::vertex_unit + reg::unit::bool_uniforms, k / 2 % 2)
                .write(reg::cull_mode, k % 3)
                .draw();
        }
    });
    check_same_either_way("a geometry program between two others", [](Script& s) {
        s.draw().write(reg::separate_geometry_program, 1);
        // Emits a triangle for each vertex, made of its position and two copies with exchanged or
        // repeated coordinates.
        s.list.upload_program(reg::geometry_unit, assemble_shader(R"(
            Mov o1 v1; SetEmit 0; Mov o0 v0; Emit; SetEmit 1; Mov o0 v0.yxzw; Emit
            SetEmit 2 primitive; Mov o0 v0.yyzw; Emit; End)"));
        s.write(reg::vectors_per_shaded_vertex, 1).write(reg::geometry_unit + reg::unit::input_count, 1);
        s.write(reg::geometry_unit + reg::unit::input_permutation, 0x10);
        // The program stays loaded while the stage is switched on for one draw only, so the draws
        // around it must not pick it up.
        s.write(reg::geometry_stage, 2).draw().write(reg::geometry_stage, 0).draw();
    });
}
