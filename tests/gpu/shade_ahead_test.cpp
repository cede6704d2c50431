// A renderer must get the same triangles whether a list's vertices were shaded ahead or not.
#include <doctest/doctest.h>

#include <cstring>

#include "gpu/draw/prepared_draws.h"
#include "support/fake_renderer.h"
#include "support/log_capture.h"
#include "support/raster_scene.h"

using namespace gpu;

namespace {

constexpr u32 vertex_count = 3000, index_offset = 0x80000;

/// With `shades` the renderer is offered unshaded vertices, which rules shading ahead out; it refuses them.
struct Script : RasterScene {
    // Both kinds of script start from the same seed and so have the same vertices and indices. The
    // vertices get into memory through a list of their own that runs before on_draw is set, so
    // nothing of it ends up in `drawn`.
    explicit Script(bool ahead) : RasterScene(64, 64) {
        start_list(random.triangles(vertex_count / 3, 0.5f)).run(gpu, view);
        renderer.shades = !ahead;
        renderer.on_draw = [this](const HardwareDrawInput& input) -> base::Result<void> {
            const auto* triangles = std::get_if<const AssembledTriangles*>(&input.vertices);
            // After this refusal the same draw comes again with assembled triangles.
            if (!triangles) return base::fail("it does not shade");
            auto& bytes = drawn.emplace_back();
            for (const auto part : {std::as_bytes(std::span((*triangles)->vertices)),
                                    std::as_bytes(std::span((*triangles)->indices))})
                bytes.insert(bytes.end(), part.begin(), part.end());
            return {};
        };
        // Each position is c0 + v0, so a draw shaded with the uniforms of another gives different
        // bytes.
        list.upload_program(reg::vertex_unit, assemble_shader("Add o0 c0 v0; Mov o1 v1; End"));
    }

    u32 buffers() const { return 8 * registers[reg::attribute_base]; }

    void shift() {
        const Vec4 by{random.between(-1, 1), random.between(-1, 1), 0, 0};
        list.set_uniforms(reg::vertex_unit, 0, {&by, 1});
    }

    /// Draws with random indices from `first` up to `first + spread`.
    void draw_indexed(u32 count, u32 first, u32 spread) {
        // The indices go into memory now, but the draw only runs with the list, so each draw needs
        // a buffer of its own. 0x1000 bytes hold 2048 indices.
        const u32 offset = index_offset + 0x1000 * index_buffers++;
        for (u32 k = 0; k < count; ++k) {
            const u16 index = static_cast<u16>(first + random.below(spread));
            std::memcpy(memory.physical.host_pointer(buffers() + offset + 2 * k, 2), &index, 2);
        }
        list.write(reg::index_buffer, 1u << 31 | offset)
            .write(reg::vertex_count, count)
            .write(reg::draw_elements, 1);
    }

    FakeRenderer& renderer = FakeRenderer::install(gpu);
    SceneRandom random{1};
    CommandListBuilder list;
    u32 index_buffers = 0;
    std::vector<std::vector<std::byte>> drawn;
};

/// Gives how many draws had to read their vertices themselves although they could have been shaded ahead.
size_t unprepared_draws(void (*play)(Script&)) {
    Script ahead(true), in_turn(false);
    size_t unprepared = 0;
    // The script that shades ahead runs last, so its count of messages is the one returned; a new
    // LogCapture each round keeps the other's out.
    for (Script* script : {&in_turn, &ahead}) {
        const LogCapture log(base::LogLevel::trace);
        play(*script);
        script->list.run(script->gpu, script->view);
        unprepared = log.count("array draw:");
    }
    CHECK(!ahead.drawn.empty());
    CHECK(ahead.drawn == in_turn.drawn);
    CHECK(ahead.registers == in_turn.registers);
    CHECK(ahead.gpu.counters.draws == in_turn.gpu.counters.draws);
    CHECK(ahead.gpu.counters.vertices == in_turn.gpu.counters.vertices);
    return unprepared;
}

} // namespace

TEST_CASE("each draw takes the job that was made from its own state") {
    CHECK(unprepared_draws([](Script& s) {
              // The uniform changes before every pair of draws, so a job that used a neighbour's
              // shows in the bytes. The array draws start at the smallest count that is prepared.
              for (u32 k = 0; k < 20; ++k) {
                  s.shift();
                  s.list.write(reg::cull_mode, k % 3).draw_arrays(30 * k, smallest_prepared_vertex_count + k);
                  s.draw_indexed(300, 100 * k, 100);
              }
              s.draw_indexed(66, 0, vertex_count); // too far apart to be copied
              s.list.write(reg::viewport_half_width, 0).draw_arrays(0, 90);
          }) == 0);
}

TEST_CASE("small, empty and immediate draws between the jobs are drawn once, in their turn") {
    CHECK(unprepared_draws([](Script& s) {
              // The first draw is one vertex short of being prepared and the second is empty. Were
              // jobs matched to draws by counting alone, the third would get the wrong one.
              s.list.draw_arrays(0, smallest_prepared_vertex_count - 1).draw_arrays(0, 0).draw_arrays(0, 90);
              s.list.write(reg::fixed_attribute_index, 15);
              // The three corners, sent through the fixed attribute registers one at a time, make
              // up one immediate triangle between the array draws.
              for (const Vec4& corner : {Vec4{0, 0, -0.5f, 1}, Vec4{1, 0, -0.5f, 1}, Vec4{0, 1, -0.5f, 1}})
                  s.list.write_from(reg::fixed_attribute_data, pack_f24_vector(corner));
              s.list.draw_arrays(90, 90).draw_arrays(0, 70000).draw_arrays(180, 90);
          }) == 1);
}

TEST_CASE("a geometry program runs ahead too") {
    CHECK(unprepared_draws([](Script& s) {
              s.list.write(reg::separate_geometry_program, 1).write(reg::geometry_stage, 2);
              s.list.write(reg::geometry_unit + reg::unit::output_mask, 1);
              // An invocation emits v0 three times with its components arranged differently, and
              // the third emit completes a triangle.
              s.list.upload_program(reg::geometry_unit, assemble_shader(R"(
                  SetEmit 0; Mov o0 v0; Emit; SetEmit 1; Mov o0 v0.yxzw; Emit
                  SetEmit 2 primitive; Mov o0 v0.yyzw; Emit; End)"));
              s.list.draw_arrays(0, 600).draw_arrays(600, 90);
          }) == 0);
}

TEST_CASE("no job is used once the renderer has written back into its vertices") {
    CHECK(unprepared_draws([](Script& s) {
              // The first draw's pixels belong where the vertices are.
              s.renderer.on_write_back = [&s, owed = true](GpuMemoryView& view, GuestRange range) mutable {
                  // The first draw must be through before memory changes, and it changes once:
                  // `owed` comes last in the condition, so it is spent only on the call that
                  // counts.
                  if (s.drawn.empty() || range.address != view.to_virtual(s.buffers()) ||
                      !std::exchange(owed, false))
                      return;
                  // The new generation marks the jobs made earlier as out of date. The zeros then
                  // alter the first vertex, so a job used all the same would give other bytes than
                  // the script that shades in turn.
                  ++view.write_generation;
                  std::ranges::fill(*direct_view(view, {range.address, 4}), 0);
              };
              // Only the first job is still good; the second and third draws read their vertices
              // themselves, which makes 2.
              s.list.draw_arrays(0, 90).draw_arrays(0, 90).draw_arrays(0, 90);
          }) == 2);
}
