/*
 * Runs vertex and geometry programs over numbered input records, so that the positions that come
 * out tell which vertices were shaded and in what order. ShadingScene calls the shading of a draw
 * directly; another case sends a whole command list through RasterScene and looks at the pixels.
 * The last two cases search a shader's code for the uniforms that can reach an output, without
 * running it.
 */
#include <doctest/doctest.h>

#include <numeric>

#include "gpu/shader/uniform_use.h"
#include "gpu/vertex/shade_draw.h"
#include "support/log_capture.h"
#include "support/raster_scene.h"

using namespace gpu;

namespace {

/// Hands on its first input as the position.
constexpr auto copying_shader = "Mov o0 v0; End";

/// Record k holds k in every component of v0, and -k in v1.
std::vector<InputRecord> numbered_records(size_t count) {
    std::vector<InputRecord> records(count);
    for (size_t k = 0; k < count; ++k) {
        records[k][0].fill(static_cast<f32>(k));
        records[k][1].fill(-static_cast<f32>(k));
    }
    return records;
}

struct ShadingScene {
    base::FrameVector<ShadedVertex> shade(std::string_view vertex_program, std::string_view geometry_program,
                                          size_t count,
                                          std::optional<std::span<const u32>> positions = std::nullopt) {
        const auto vertex_unit = unit_with_program(assemble_shader(vertex_program));
        const auto geometry_unit = unit_with_program(assemble_shader(geometry_program));
        // Without a geometry program an empty one is assembled all the same, and this register
        // keeps it from running.
        registers[reg::geometry_stage] = geometry_program.empty() ? 0 : 2;
        return shade_draw_vertices(registers,
                                   {vertex_unit, geometry_unit, numbered_records(count), positions})
            .vertices;
    }

    Registers registers{};
    LogCapture log;
};

} // namespace

TEST_CASE_FIXTURE(ShadingScene, "vertices keep their order however they are cut into chunks") {
    for (const size_t count : {0, 1, 2047, 2048, 5003}) {
        std::vector<f32> seen, expected(count);
        std::iota(expected.begin(), expected.end(), 0.0f);
        for (const ShadedVertex& vertex : shade(copying_shader, "", count))
            seen.push_back(vertex.position[0]);
        CHECK(seen == expected);
    }
}

TEST_CASE_FIXTURE(ShadingScene,
                  "a geometry invocation takes whole vertices and drops the vectors left over") {
    // Two vectors a vertex, from o1 and o4; three an invocation, into v5, v0 and v2.
    registers[reg::vertex_unit + reg::unit::output_mask] = 0b10010;
    // Counts are stored less one: 1 stands for two vectors here, and 2 in input_count for three.
    registers[reg::vectors_per_shaded_vertex] = 1;
    registers[reg::geometry_unit + reg::unit::input_count] = 2;
    registers[reg::geometry_unit + reg::unit::input_permutation] = 0x205;
    constexpr auto one_triangle =
        "SetEmit 0; Mov o0 v5; Emit; SetEmit 1; Mov o0 v0; Emit; SetEmit 2 primitive; Mov o0 v2; Emit; End";
    for (const u32 elements : {5, 1201}) {
        std::vector<u32> backwards(elements);
        std::iota(backwards.rbegin(), backwards.rend(), 0);
        std::vector<f32> seen, expected;
        // With 5 elements the records come as 4, 3, 2, 1, 0. Three vectors need two vertices: 4,
        // -4 and 3 are used and -3 is dropped, then 2, -2 and 1 likewise. Record 0 has no partner
        // left and gives nothing.
        for (f32 first = elements - 1; first > 0; first -= 2)
            expected.insert(expected.end(), {first, -first, first - 1});
        for (const ShadedVertex& vertex :
             shade("Mov o1 v0; Mov o4 v1; End", one_triangle, elements, backwards))
            seen.push_back(vertex.position[0]);
        CHECK(seen == expected);
    }

    registers[reg::geometry_mode] = 1;
    for (int draw = 0; draw < 2; ++draw) CHECK(shade(copying_shader, one_triangle, 6).empty());
    CHECK(log.count("geometry shader mode 1 is not implemented") == 1);
}

TEST_CASE_FIXTURE(ShadingScene, "a draw keeps only so many triangles of a geometry program") {
    const auto vertices =
        shade(copying_shader, "Mov o0 v0; SetEmit 2 primitive; Emit; Emit; Emit; Emit; Emit; End", 60000);
    REQUIRE(vertices.size() == 3 * max_geometry_triangles);
    // Every invocation gives five triangles, so the last one kept, number max_geometry_triangles -
    // 1, comes from the vertex with a fifth of that number, cut to a whole one.
    CHECK(vertices.back().position[0] == (max_geometry_triangles - 1) / 5);
    CHECK(log.count("dropping the rest") == 1);
}

TEST_CASE("a geometry shader turns points into squares that face one way") {
    RasterScene scene(256, 256);
    std::vector<ShadedVertex> points;
    for (u32 k = 0; k < 1024; ++k) {
        const f32 x = k % 32 / 16.0f - 1, y = k / 32 / 16.0f - 1;
        points.push_back({.position = {x, y, 0, 1}, .color = {(x + 1) / 2, (y + 1) / 2, 1, 1}});
    }
    // Points are 1 / 16 apart, which is 8 of the 256 pixels, and a square's side is 1 / 32, or 4
    // pixels. So the lower left quarter of each 8 by 8 cell must be filled and the rest empty.
    const Vec4 sides[] = {{1 / 32.0f, 0, 0, 0}, {0, 1 / 32.0f, 0, 0}};
    const LogCapture log(base::LogLevel::trace);
    // The fourth emit replaces corner 2 and keeps 0 and 1, so its triangle lies across the edge
    // between them and would wind the other way. `reversed` turns it back; without that, culling
    // would take one half of each square.
    scene.start_list(points)
        .write(reg::separate_geometry_program, 1)
        .upload_program(reg::geometry_unit, assemble_shader(R"(
            Mov o1 v1
            SetEmit 0; Add o0 c0 v0; Emit
            SetEmit 1; Add o0 c1 v0; Emit
            SetEmit 2 primitive; Mov o0 v0; Emit
            SetEmit 2 primitive reversed; Add r0 c0 v0; Add o0 c1 r0; Emit
            End)"))
        .set_uniforms(reg::geometry_unit, 0, sides)
        .write(reg::geometry_stage, 2)
        .write(reg::vectors_per_shaded_vertex, 1)
        .write(reg::geometry_unit + reg::unit::input_count, 1)
        .write(reg::geometry_unit + reg::unit::input_permutation, 0x10)
        .write(reg::cull_mode, 2)
        .draw_arrays(0, 1024)
        .run(scene.gpu, scene.view);
    scene.keep("geometry-squares");

    u32 wrong = 0;
    for (u32 k = 0; k < 256 * 256; ++k)
        wrong += (scene.pixel(k % 256, k / 256) != 0) != (k % 8 < 4 && k / 256 % 8 < 4);
    CHECK(wrong == 0);
    CHECK(log.count("2 per vertex, 2 per invocation, input map 0x10, output mask 0x0, 2 non-zero uniforms") ==
          1);
}

TEST_CASE("the uniforms that feed an output are found through temporaries, branches and calls") {
    // Mul reads r0 before anything writes it, yet c2 and c93 count: the search does not go by the
    // order of the code. c5 ends in a temporary that no output reads, c6 lies behind End, and c7
    // lies behind the range that Call runs.
    const ShaderUnit unit = unit_with_program(assemble_shader(R"(
        Mul r1 c1 r0
        IfU b0 else done
        Mov r0 c2
        else:
        Call first last
        done:
        Add o0 c3 r1
        Mov o1 c4
        Mov r5 c5
        End
        Mov o0 c6
        first:
        Mad r0 v0 c93[a0.x] r0
        last:
        Mov o0 c7)"));
    const UniformUse position = uniforms_feeding_outputs(*unit.program_info, 0, 1);
    CHECK(position.direct == 0b1110);
    // The address register's value is not known, so c93 and the two uniforms after it are all
    // marked.
    CHECK(position.relative == (decltype(position.relative){7} << 93));
    CHECK(uniforms_feeding_outputs(*unit.program_info, 0, 2) == UniformUse{.direct = 1 << 4});
}

TEST_CASE("the search for uniforms ends on a program made of calls and jumps") {
    // Every call opens a range with an end of its own, and in each the jumps lead everywhere.
    const auto flow = [](PicaOpcode opcode, u32 target) { return u32(opcode) << 26 | target << 10 | 2; };
    std::vector<u32> words;
    // An even word calls the two words that begin with itself, and an odd one jumps back to half
    // its own place. Followed blindly, that never ends.
    for (u32 pc = 0; pc < program_word_count; ++pc)
        words.push_back(pc % 2 == 0 ? flow(PicaOpcode::Call, pc) : flow(PicaOpcode::JmpC, pc / 2));
    // Only the last word writes an output, so the search must not just end but also get this far.
    words.back() = u32(PicaOpcode::Mov) << 26 | (first_uniform + 9) << 12;
    CHECK(uniforms_feeding_outputs(*unit_with_program({.words = words}).program_info, 0, 1).direct == 1 << 9);
}
