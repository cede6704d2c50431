// Which programs are compiled, when, and what becomes of their code. What it computes is in
// shader_run_test.cpp.
#include <doctest/doctest.h>

#include <fmt/format.h>

#include "gpu/shader/dispatch.h"
#include "gpu/shader/jit/compile_service.h"
#include "gpu/shader/jit/compiled_shader.h"
#include "support/eventually.h"
#include "support/log_capture.h"
#include "support/raster_scene.h"

using namespace gpu;

namespace {

// The host is asked once, while the file's static objects are set up. The test cases below read
// the result as they register themselves in that same pass, so this has to stand above them.
const doctest::skip without_avx(!host_runs_compiled_shaders());

// With c1 at all ones, "Add r0 c1 r0" counts how often it runs. A loop runs once more than the low
// byte of its integer uniform, so i0 runs once and i1 256 times. Labels left at the end of the
// text land on the appended End.
ShaderUnit unit_running(const std::string& text) {
    ShaderUnit unit = unit_with_program(assemble_shader(text + "; End"));
    unit.float_uniforms[1] = {1, 1, 1, 1};
    unit.int_uniforms = {0, 255};
    return unit;
}

// Each copy ends in a semicolon, so another instruction can follow directly. Zero times gives an
// empty string.
std::string repeated(u32 times, const std::string& text) {
    std::string all;
    while (times-- > 0) all += text + ";";
    return all;
}

/// The flag x holds for the first vertex of the first `mixed` groups, and for no other.
std::vector<InputRecord> groups(size_t count, size_t mixed = 0) {
    // Four vertices make a group, and new records are zero. Setting v0.x of one vertex in four
    // makes its group's lanes disagree. `mixed` must not exceed `count`.
    std::vector<InputRecord> inputs(4 * count);
    for (size_t group = 0; group < mixed; ++group) inputs[4 * group][0][0] = 1;
    return inputs;
}

// With c0 at zero, x is set where v0.x is above 0. Nothing here fills v0.y, so y stays clear in
// all lanes.
const std::string set_flag = "Cmp lt lt c0 v0;";

// The outputs are dropped. Callers are after the counts that the run leaves in `compiled`, such as
// bail_outs, so it must be the code of this unit's program.
void run(const ShaderUnit& unit, CompiledProgram& compiled, const std::vector<InputRecord>& inputs) {
    CompiledShader(unit, compiled).shade_vertices(inputs, [](auto) {});
}

// The caller shares ownership of the code, so it stays usable even after the service has let go of
// it.
std::shared_ptr<CompiledProgram> wait_for_code(CompileService& service, const ShaderUnit& unit, bool full) {
    std::shared_ptr<CompiledProgram> compiled;
    // Each poll asks the service anew and stores its answer. If time runs out the case ends here,
    // so callers may dereference the result.
    REQUIRE(
        eventually([&] { return (compiled = service.compiled_program(unit)) && compiled->full == full; }));
    return compiled;
}

} // namespace

TEST_CASE("a group bails out only where its lanes cannot be masked, or it runs too long" * without_avx) {
    // The one group has x set in its first lane only. In the rows that are true, that lane alone
    // leaves a loop, reaches an Emit or a Loop, enters an inner branch, leaves a called function
    // or jumps backwards. The two long loops run 256 times: 190 Nops make 48,640 steps and 200
    // make 51,200, and the limit on a run lies between them.
    const std::pair<std::string, bool> cases[] = {
        {"IfC x else end; IfC y a a; Nop; a: JmpU b0 else; Nop; else: Nop; end:", false},
        {"CallC x f end; End; f: JmpC y end; Nop; end:", false},
        {"JmpC x a; JmpC y b; a: Nop; b:", false},
        {"JmpC x end; IfC y a a; JmpC y a; a: Nop; end:", false},
        {"Loop i1 end;" + repeated(190, "Nop") + "end:", false},
        {"Loop i1 end;" + repeated(200, "Nop") + "end:", true},
        {"Loop i0 end; BreakC x; end:", true},
        {"IfC x end end; Emit; end:", true},
        {"IfC x end end; Loop i0 end; Nop; end:", true},
        {"JmpC x inside; IfC y end end; Nop; inside: Nop; end:", true},
        {"Call f end; End; f: JmpC x beyond; Nop; end: Nop; beyond:", true},
        {"JmpU !b0 start; back: End; start: JmpC x back", true},
    };
    for (const auto& [text, bails_out] : cases) {
        CAPTURE(text);
        const ShaderUnit unit = unit_running(set_flag + text);
        const auto compiled = compile_program(*unit.program_info, 0, CompileMode::full);
        REQUIRE(compiled);
        run(unit, *compiled, groups(1, 1));
        // One group ran, so the count is exactly 1 or 0.
        CHECK(compiled->bail_outs == u64{bails_out});
    }
}

TEST_CASE("a program that goes too many ways or too deep is refused, and runs as before" * without_avx) {
    // All the loops end at the same label and i0 runs each once, so the single Add gives 1 at any
    // depth.
    const auto loops = [](u32 depth) {
        return repeated(depth, "Loop i0 end") + "Add r0 c1 r0; end: Mov o0 r0";
    };
    // Each call adds 200, so 80 calls give 16,000 and 82 give 16,400, which f32 holds exactly. The
    // sum would show a call that was lost.
    const auto calls = [](u32 count) {
        return repeated(count, "Call f end") + "Mov o0 r0; End; f: " + repeated(200, "Add r0 c1 r0") + "end:";
    };
    // The pairs straddle the limits: depth 16 passes and 17 does not, 80 calls pass and 82 do not.
    const std::tuple<std::string, bool, f32> cases[] = {
        {loops(16), true, 1}, {loops(17), false, 1}, {calls(80), true, 16000}, {calls(82), false, 16400}};
    for (const auto& [text, accepted, sum] : cases) {
        const LogCapture log(base::LogLevel::debug);
        const ShaderUnit unit = unit_running(text);
        CHECK((compile_program(*unit.program_info, 0, CompileMode::quick) != nullptr) == accepted);
        CHECK(
            log.has(fmt::format("the program {:016X} at 0 is not compiled, it goes too many ways or too deep",
                                unit.program_info->hash)) == !accepted);
        f32 result = 0;
        // The stage chooses the executor itself, so a refused program must still arrive at the
        // same sum.
        ShaderStage(unit).shade_vertices(groups(1), [&](auto outputs) { result = outputs[0][0][0]; });
        CHECK(result == sum);
    }
}

TEST_CASE("quick code comes in the background, and full code once it is busy" * without_avx) {
    CompileService service;
    ShaderUnit unit = unit_running("Mov o0 v0; Mov o1 v0");
    CHECK(!service.compiled_program(unit));
    const auto quick = wait_for_code(service, unit, false);

    // This stops one group short of the threshold. run() does not touch the service, which can
    // notice the count only when it is next asked, hence the question before full_started is
    // checked.
    run(unit, *quick, groups(groups_before_full_compile - 1));
    CHECK(service.compiled_program(unit) == quick);
    CHECK(!quick->full_started);
    run(unit, *quick, groups(1));
    // The threshold is now reached, but asking does not wait for the full code: the quick one is
    // handed out until the other is ready.
    CHECK(service.compiled_program(unit) == quick);
    const auto full = wait_for_code(service, unit, true);

    // Other uniforms and other words behind its end share the code; another entry point does not, and too
    // many of them push it out.
    unit.float_uniforms[0][0] = 5;
    unit.program[100] = 5;
    // Without its info the unit has to be prepared again, so the changed word is really looked at.
    unit.program_info.reset();
    prepare_shader_unit(unit);
    // Other entry points count down from the program's end, which keeps them apart from 0. Entry 0
    // is asked for in every turn and found each time, yet it is gone after the last one: having
    // been used just before does not save code once the limit is passed.
    for (u32 entry = 1; entry <= max_compiled_programs; ++entry) {
        unit.entry_point = 0;
        REQUIRE(service.compiled_program(unit) == full);
        unit.entry_point = program_word_count - entry;
        REQUIRE(!service.compiled_program(unit));
    }
    unit.entry_point = 0;
    CHECK(!service.compiled_program(unit));
}

TEST_CASE("code is retired when more than a quarter of at least 64 groups bail out" * without_avx) {
    const ShaderUnit unit = unit_running(set_flag + "Loop i0 end; BreakC x; end:");
    // 63 of 63 is too few groups to judge, 16 of 64 is exactly a quarter and still allowed, and 17
    // of 64 is over it. A mixed group bails out because one lane leaves the loop alone.
    for (const auto& [count, mixed, retired] : {std::tuple{63, 63, false}, {64, 16, false}, {64, 17, true}}) {
        const LogCapture log(base::LogLevel::debug);
        // A new service for each row keeps one row's counts and verdict out of the next.
        CompileService service;
        run(unit, *wait_for_code(service, unit, false), groups(count, mixed));
        // The service handed out code a moment ago, so a null answer now means that the program
        // was retired.
        CHECK(!service.compiled_program(unit) == retired);
        CHECK(log.count("a program whose vertices part ways 17 times in 64 goes back to the interpreter") ==
              retired);
    }
}

TEST_CASE("a picture stays the same while its programs go from the batch shader to full code" *
          doctest::skip(!host_runs_compiled_shaders() || !shader_jit_enabled())) {
    RasterScene scene(64, 64);
    SceneRandom random(3);
    CommandListBuilder list = scene.start_list(random.triangles(700, 0.2f));
    // The 700 triangles give the 2100 vertices of the first draw. Flag x compares v0.x with v0.y,
    // so neighbouring vertices often take different sides of the IfC and the compiled code has to
    // mask lanes.
    list.upload_program(reg::vertex_unit, assemble_shader(R"(
        Mov o0 v0; Dp3 r0 v1 v1; Rsq r0 r0; Mul r1 v1 r0; Cmp lt lt v0 v0.yx
        IfC x else end; Mul o1 r1 r1; else: Mov o1 r1.zyxw; end: End)"));
    list.write(reg::separate_geometry_program, 1).upload_program(reg::geometry_unit, assemble_shader(R"(
        Mov o1 v1; SetEmit 0; Mov o0 v0; Emit; SetEmit 1; Mul r0 v1 v1; Mad o0.x r0 v1 v0; Emit
        SetEmit 2 primitive; Mad o0.y r0 v1 v0; Emit; End)"));
    list.write(reg::vectors_per_shaded_vertex, 1).write(reg::geometry_unit + reg::unit::input_count, 1);
    list.write(reg::geometry_unit + reg::unit::input_permutation, 0x10);
    list.write(reg::geometry_unit + reg::unit::output_mask, 3);
    list.write(reg::geometry_stage, 2).draw_arrays(0, 2100).write(reg::geometry_stage, 0).draw_arrays(0, 90);
    // Zeroing 64 by 64 pixels of four bytes first means that a matching picture cannot be a
    // leftover of the last one.
    const auto picture = [&] {
        std::ranges::fill(scene.vram().first(4 * 64 * 64), 0);
        list.run(scene.gpu, scene.view);
        return scene.pixels();
    };
    // A count of groups above zero shows that the full code has drawn something, not merely that
    // it exists.
    const auto runs_full_code = [](const ShaderUnit& unit) {
        const auto compiled = CompileService::shared().compiled_program(unit);
        return compiled && compiled->full && compiled->groups_run != 0;
    };

    const std::vector<u32> first = picture();
    scene.keep("compiled_shaders");
    // An empty or flat picture would also stay the same, so the scene must first show many
    // colours.
    CHECK(std::set(first.begin(), first.end()).size() > 500);
    // Each poll draws the whole scene again. That supplies the work that brings on full code, and
    // compares the picture at whichever stage the programs have reached.
    CHECK(eventually([&] {
        REQUIRE(picture() == first);
        return runs_full_code(scene.gpu.vertex_unit) && runs_full_code(scene.gpu.geometry_unit);
    }));
}
