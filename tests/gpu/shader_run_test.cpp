// What programs compute. Every case runs on the interpreter, on each batch kernel and as both kinds of
// compiled code.
#include <doctest/doctest.h>

#include <algorithm>
#include <cmath>

#include <fmt/ranges.h>

#include "gpu/shader/arithmetic.h"
#include "gpu/shader/batch.h"
#include "gpu/shader/dispatch.h"
#include "gpu/shader/interpreter.h"
#include "gpu/shader/jit/compiled_shader.h"
#include "support/log_capture.h"
#include "support/random_programs.h"
#include "support/shader_assembler.h"

using namespace gpu;

namespace {

// The sink keeps a reference, so the vector must outlive it. Records may arrive in several batches
// and are appended in that order.
OutputSink append_to(std::vector<OutputRecord>& outputs) {
    return [&outputs](auto records) { outputs.insert(outputs.end(), records.begin(), records.end()); };
}

constexpr f32 inf = INFINITY, not_a_number = NAN;

/// Bit for bit, but for the sign and payload of a NaN, which no instruction can tell.
bool same(const Vec4& a, const Vec4& b) {
    return std::equal(a.begin(), a.end(), b.begin(), [](f32 x, f32 y) {
        return std::bit_cast<u32>(x) == std::bit_cast<u32>(y) || (std::isnan(x) && std::isnan(y));
    });
}

// Works through nested lists level by level until the elements are Vec4, where the overload above
// takes over. Lists of different lengths are not the same.
template <class List> bool same(const List& a, const List& b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(), [](auto& x, auto& y) { return same(x, y); });
}

struct Outcome {
    std::vector<OutputRecord> outputs;
    std::vector<EmittedTriangles> triangles;
    bool compiled_throughout = true; ///< no program was refused, and no group bailed out
};

/// Gives the interpreter's outcome, after checking that the other executors' is the same.
Outcome run_everywhere(const ShaderUnit& unit, const std::vector<InputRecord>& inputs) {
    Outcome expected;
    InterpreterState state;
    for (const InputRecord& input : inputs) {
        // Each invocation gets an empty buffer, so its triangles are kept apart from those of the
        // others.
        EmitBuffer emit;
        state.inputs = input;
        run_interpreter(unit, state, &emit);
        expected.outputs.push_back(state.outputs);
        expected.triangles.push_back(emit.triangles);
    }
    // The interpreter gives outputs and triangles in one run. The other executors have a call for
    // each, so every program runs once as a vertex program and once as a geometry program.
    const auto check = [&](auto&& shader) {
        Outcome outcome;
        shader.shade_vertices(inputs, append_to(outcome.outputs));
        shader.run_geometry(inputs, outcome.triangles);
        CHECK(same(outcome.outputs, expected.outputs));
        CHECK(same(outcome.triangles, expected.triangles));
    };
    // The SSE2 kernel is tested on every host, next to the one that the host would choose.
    for (const BatchKernel kernel : {batch_kernel_sse2, best_batch_kernel()})
        check(BatchShader(unit, kernel));
    for (const CompileMode mode : {CompileMode::quick, CompileMode::full}) {
        CAPTURE(mode);
        const auto compiled = compile_program(*unit.program_info, unit.entry_point, mode);
        // A refused program has no code to run and only clears compiled_throughout. It is not a
        // failure here, so cases that insist on compiled code must check the flag.
        if (compiled) check(CompiledShader(unit, *compiled));
        // The bail-outs can be read only after check() has run the code. A group that bailed out
        // still had to give the right result.
        expected.compiled_throughout &= compiled && compiled->bail_outs == 0;
    }
    return expected;
}

/// cN is (N, N + 0.5, 0, 1); b1 is set; i0 runs four times from 10 in steps of -2, i1 twice from 0.
ShaderUnit unit_running(const std::string& text) {
    ShaderUnit unit = unit_with_program(assemble_shader(text + "; End"));
    // No two uniforms share x or y, so a wrong index shows in the result; c2, for one, is (2, 2.5,
    // 0, 1).
    for (u32 i = 0; i < float_uniform_count; ++i) unit.float_uniforms[i] = {f32(i), i + 0.5f, 0, 1};
    unit.bool_uniforms = 2;
    // From the low byte up: rounds less one, start, signed step. In 0xFE0A03 these are 3, 10 and
    // -2, so aL takes 10, 8, 6 and 4.
    unit.int_uniforms = {0xFE0A03, 0x010001};
    return unit;
}

// Components left out are zero, and that includes the expected ones: a component of o0 that the
// program does not write must stay 0.
struct Case {
    const char* program;
    Vec4 v0, v1, o0;
};

// Each program runs for a single vertex, so lanes cannot part here. The value compared is the
// interpreter's; run_everywhere has already held the others against it.
void check_cases(std::initializer_list<Case> cases) {
    for (const Case& c : cases) {
        const Vec4 result = run_everywhere(unit_running(c.program), {{c.v0, c.v1}}).outputs[0][0];
        INFO(fmt::format("{} gives {}", c.program, result));
        CHECK(same(result, c.o0));
    }
}

} // namespace

TEST_CASE("arithmetic") {
    constexpr f32 limit = 127.99610137939453f;
    // Zero times infinity is 0 while NaN times zero stays NaN, so Mad gives inf * 0 + 1 = 1. Max
    // and Min return the second operand unless the first wins the comparison: a NaN in front is
    // dropped, one behind is kept, and 0 against -0 gives -0. Dp3 adds from the left: 1e8 + 1
    // rounds back to 1e8, so taking 1e8 away leaves 0, where another order would give 1.
    check_cases({
        {"Nop", {}, {}, {0, 0, 0, 0}},
        {"Mov o0 r5", {}, {}, {0, 0, 0, 1}},
        {"Mov o0.xzw -v0.wwxy", {1, 0, 3, 4}, {}, {-4, 0, -1, -0.0f}},
        {"Mov r0 v0; Mov r0 r0.wzyx; Add o0 r0 v1", {1, 2, 3, 4}, {10, 20, 30, 40}, {14, 23, 32, 41}},
        {"Mul o0 v0 v1", {0, not_a_number, -inf, -2}, {inf, 0, 0, 0}, {0, not_a_number, 0, -0.0f}},
        {"Mad o0 v0 c3 v1", {2, 2, inf, 2}, {1, 1, 1, 1}, {7, 8, 1, 3}},
        {"MadI o0 v0 v1 c3", {2, 2, 2, 2}, {1, 2, 3, 4}, {5, 7.5f, 6, 9}},
        {"Dp4 o0 v0 v1", {0, 1, 0, 3}, {inf, 2, 0, 1}, {5, 5, 5, 5}},
        {"Dp3 o0.x v0 v1", {1e8f, 1, -1e8f, 9}, {1, 1, 1, 9}, {0, 0, 0, 0}},
        {"Dph o0.x v0 v1; DphI o0.y v0 c2", {1, 2, 3, not_a_number}, {1, 1, 1, 4}, {10, 8, 0, 0}},
        {"Dst o0 v0 v1", {9, 2, 3, 9}, {9, 5, 9, 7}, {1, 10, 3, 7}},
        {"Ex2 o0.x v0; Lg2 o0.y v0.y; Lg2 o0.z v0.z; Lg2 o0.w v0.w",
         {-3, 1024, 0, -1},
         {},
         {0.125f, 10, -inf, not_a_number}},
        {"Rcp o0.xy v0; Rsq o0.z v0.y; Rsq o0.w v0.z", {-0.0f, 4, -1}, {}, {-inf, -inf, 0.5f, not_a_number}},
        {"LitP o0 v0", {-3, 200, 5, not_a_number}, {}, {0, limit, 0, 0}},
        {"LitP o0 v0", {3, -200, 5, 2}, {}, {3, -limit, 0, 2}},
        {"Sge o0 v0 v1", {1, 2, 3, not_a_number}, {2, 2, 2, 2}, {0, 1, 1, 0}},
        {"SltI o0 v0 c2.x", {1, 2, 3, not_a_number}, {}, {1, 0, 0, 0}},
        {"Flr o0 v0", {-0.5f, 2.9f, -0.0f, 3e9f}, {}, {-1, 2, -0.0f, 3e9f}},
        {"Max o0 v0 v1", {not_a_number, 1, 3, 0}, {1, not_a_number, 2, -0.0f}, {1, not_a_number, 3, -0.0f}},
        {"Min o0 v0 v1", {not_a_number, 1, 3, 0}, {1, not_a_number, 2, -0.0f}, {1, not_a_number, 2, -0.0f}},
    });
}

TEST_CASE("relative addressing reaches the uniforms only, and reads zeros beyond them") {
    // Mova cuts towards zero: 2.9 and -2.9 become 2 and -2, which selects c7 and c3.
    constexpr auto both = "Mova a0.xy v0; Mov o0.xy c5[a0.x]; Mov o0.zw c5[a0.y].xxxw";
    // The uniforms end at c95, so an offset of 90 from c5 still hits and 91 reads zeros, as does
    // -6 on the other side. A huge offset also reads zeros, but NaN counts as offset 0 and gives
    // c5. An input register ignores the offset.
    check_cases({
        {both, {2.9f, -2.9f}, {}, {7, 7.5f, 3, 1}},
        {both, {90, 91}, {}, {95, 95.5f, 0, 0}},
        {both, {-6, -5}, {}, {0, 0, 0, 1}},
        {both, {3e9f, not_a_number}, {}, {0, 0, 5, 1}},
        {"Mova a0.x v0; Mova a0.xy c2[a0.x]; Mov o0 c0[a0.y]", {1}, {}, {3, 3.5f, 0, 1}},
        {"Mova a0.y v0; Mov o0 c5[a0.x]", {1, 1}, {}, {5, 5.5f, 0, 1}},
        {"Mova a0.x v0; Mov o0 v0[a0.x]", {1}, {9}, {1}},
    });
}

TEST_CASE("calls, branches and loops") {
    // For 1 < 2 and 5 != 5 the flags are true and false, so x&!y takes the first side. NaN differs
    // from itself, which sets y and leads to the else side.
    constexpr auto branch =
        "Cmp lt ne v0 v1; IfC x&!y else end; Mov o0.x c1; else: Mov o0.y c2; end: Mov o0.w c0";
    // Leaves the loop once r0.x has reached v0.x. With 2 it breaks in the second round, where aL
    // is 8. With 9 all four rounds run, and aL has also taken the step after the last one, to 2.
    constexpr auto count_up = "Loop i0 end; Add r0 c1.x r0; Cmp ge eq r0 v0; IfC x out out; Break; out: Nop; "
                              "end: Mov o0.x r0; Mov o0.y c0[aL].x";
    // A Break in a called function goes on with the next instruction but drops the return, so o0.y
    // is written and the caller's o0.x is not. The last program would never end: it is cut off
    // after 21,845 turns of three instructions, close to 65,536 in all.
    check_cases({
        {branch, {1, 5}, {2, 5}, {1, 0, 0, 1}},
        {branch, {1, not_a_number}, {2, not_a_number}, {0, 2.5f, 0, 1}},
        {"LitP r0 v0; JmpC !x|y end; Mov o0.x c1; end: Mov o0.y c1", {0, 0, 0, -1}, {}, {1, 1.5f}},
        {"Cmp always gt v0 v1; CallC x f end; CallC y f end; Mov o0.x r0; End; f: Add r0 c3 r0; end:",
         {},
         {},
         {3}},
        {"CallU b0 f end; CallU b1 f end; Call f end; Mov o0.x r0; End; f: Add r0 c3 r0; end:", {}, {}, {6}},
        {"JmpU !b0 a; Mov o0.x c1; a: JmpU b0 b; Mov o0.y c1; b: IfU b0 c c; Mov o0.w c1; c:",
         {},
         {},
         {0, 1.5f}},
        {"Loop i0 end; Add r0 c0[aL] r0; end: Mov o0.x r0; Mov o0.y c0[aL].x", {}, {}, {10 + 8 + 6 + 4, 2}},
        {"Loop i0 end; Loop i1 end; Add r0 c1 r0; end: Mov o0.x r0", {}, {}, {8}},
        {count_up, {2}, {}, {2, 8}},
        {count_up, {9}, {}, {4, 2}},
        {"Call f end; Mov o0.x c1; End; f: Break; Mov o0.y c1; end:", {}, {}, {0, 1.5f}},
        {"again: Add r0 c1 r0; Mov o0.x r0; JmpU b1 again", {}, {}, {21845}},
    });
}

TEST_CASE("a geometry program emits triangles from three corners that keep their contents") {
    // The first input, -7, fills corners 0 and 1 with c1 and c2, and SetEmit 3 fills the third,
    // which gives 1, 2, -7. Then only corner 0 is replaced, by c4, and the reversed triangle swaps
    // its first two corners: 2, 4, -7. The second input is above zero and jumps past both
    // triangles.
    const ShaderUnit unit = unit_running("SetEmit 0; Mov o0 c1; Emit; SetEmit 1; Mov o0 c2; Emit;"
                                         "Cmp gt gt v0 v1; JmpC x end; SetEmit 3 primitive; Mov o0 v0; Emit;"
                                         "SetEmit 0 primitive reversed; Mov o0 c4; Emit; end:");
    const std::vector<InputRecord> inputs = {{Vec4{-7}}, {Vec4{1}}};
    run_everywhere(unit, inputs);
    const auto lists = ShaderStage(unit).run_geometry_shader(inputs);
    std::vector<f32> corners;
    for (const EmittedTriangle& triangle : lists.at(0))
        for (const OutputRecord& corner : triangle) corners.push_back(corner[0][0]);
    CHECK(corners == std::vector<f32>{1, 2, -7, 2, 4, -7});
    CHECK(lists.at(1).empty());

    // Every Emit completes a triangle here and the jump back is always taken, so only the cap on
    // triangles bounds the list.
    const ShaderUnit endless = unit_running("SetEmit 0 primitive; again: Emit; JmpU b1 again");
    CHECK(ShaderStage(endless).run_geometry_shader(inputs).at(1).size() == max_triangles_per_invocation);
}

TEST_CASE("all executors give the interpreter's bits on random programs whose lanes part ways") {
    RandomPrograms random;
    u32 parted = 0, compiled = 0;
    for (u32 round = 0; round < 1500; ++round) {
        CAPTURE(round);
        const Outcome outcome = run_everywhere(random.unit(), random.inputs());
        const auto& triangles = outcome.triangles;
        // Random programs may be refused or bail out, so this counts those that stayed in compiled
        // code from start to end.
        compiled += outcome.compiled_throughout;
        // Invocations with different numbers of triangles must have taken different paths. The
        // minimum below makes sure that the programs do exercise this.
        parted += std::any_of(triangles.begin(), triangles.end(),
                              [&](auto& list) { return list.size() != triangles[0].size(); });
    }
    CHECK(parted > 150);
    if (host_runs_compiled_shaders()) CHECK(compiled > 500);
}

TEST_CASE("compiled code follows nested branches under lane masks, with all registers in use") {
    RandomPrograms random;
    for (u32 round = 0; round < 600; ++round) {
        CAPTURE(round);
        const ShaderUnit unit = random.nested_unit();
        // Nested programs must neither be refused nor bail out where the host can run compiled
        // code. Elsewhere nothing compiles, and the flag has to be false.
        CHECK(run_everywhere(unit, random.inputs()).compiled_throughout == host_runs_compiled_shaders());
    }
}

TEST_CASE("compiled code keeps more values than a page of its stack holds") {
    std::string sum;
    // Adds 96 uniforms that are read relative to a0.x. At four floats for each of four vertices
    // they come to 6,144 bytes, more than a page of 4,096.
    for (u32 k = 0; k < float_uniform_count; ++k) sum += fmt::format("Add r0 c{}[a0.x] r0;", k);
    // The second pass reads the same uniforms again, so values kept from the first are still
    // wanted.
    const ShaderUnit unit = unit_running("Mova a0.x v0;" + sum + sum + "Mov o0 r0");
    const auto outputs = run_everywhere(unit, {{Vec4{0}}, {Vec4{94}}}).outputs;
    // With offset 0 each pass adds 0 to 95, which is 4,560, and two passes give 95 * 96 = 9,120.
    CHECK(outputs[0][0][0] == 95 * 96);
    // With offset 94 only c94 and c95 exist and the other 94 reads give zero. The two vertices
    // need different sums from the same code, and nothing of the first may leak into the second.
    CHECK(outputs[1][0][0] == 2 * (94 + 95));
}

TEST_CASE("zero times infinity is zero wherever the product goes") {
    constexpr Vec4 zeros{}, infinite{inf, inf, inf, inf};
    // Each row hands the product to another kind of instruction and is built so that a NaN would
    // change the result. Max with -1 would return -1 instead of 0, and Min with 1 would return 1.
    // As an address, 0 + 1 selects c5, while NaN would count as 0 and select c4. In the second
    // row, negating the zero gives -0, whose Rsq is minus infinity and so less than 0.
    check_cases({
        {"Mul r0 v0 v1; Max o0 r0 -r1.w", zeros, infinite, {0, 0, 0, 0}},
        {"Mul r0 v0 v1; Flr r0 -r0; Rsq r0 r0; Slt o0.x r0 r1", zeros, infinite, {1}},
        {"Mul r0 v0 v1; Min o0 r0 r1.w", zeros, infinite, {0, 0, 0, 0}},
        {"Dp3 r0 v0 v1; Cmp eq eq c0 r0; IfC x end end; Mov o0.x c1; end:", zeros, infinite, {1}},
        {"Mad r0 v0 v1 r1.w; Mova a0.x r0; Mov o0.x c4[a0.x]", zeros, infinite, {5}},
        {"Mul r0 v0 v1; Ex2 o0.x r0", zeros, infinite, {1}},
        {"Mul r0 v0 v1; Loop i1 end; Add r0 c1 r0; end: Mov o0.x r0", zeros, infinite, {2}},
    });
}

TEST_CASE("powers and logarithms are the nearest floats to the C library's doubles") {
    u32 wrong = 0;
    // Steps through the bit patterns of all floats, NaNs, infinities and denormals included, and
    // tries 214,631 of them. The counter has 64 bits because a 32-bit one would wrap and never
    // pass the bound.
    for (u64 word = 0; word <= 0xFFFFFFFF; word += 20011) {
        const f32 x = std::bit_cast<f32>(static_cast<u32>(word));
        // From 128 on the power is beyond the range of f32, so infinity is written out and not
        // left to the cast from f64.
        const f32 power = x >= 128 ? inf : f32(std::exp2(f64{x}));
        wrong += !same(Vec4{shader_exp2(x), shader_log2(x)}, Vec4{power, f32(std::log2(f64{x}))});
    }
    CHECK(wrong == 0);
}

TEST_CASE("the trace reports each invocation's first NaN, and unknown opcodes are logged") {
    // The unknown opcode at pc 0 does nothing, and the program goes on. At pc 1, Rsq turns 4 into
    // 0.5 and -1 into NaN, which Mov then passes on.
    const ShaderUnit unit = unit_running("Unknown(16); Rsq r2 v0; Mov o0 r2");
    const std::vector<InputRecord> inputs = {{Vec4{4}}, {Vec4{-1}}};
    // Tracing must not change results or the other messages, so both levels run the same checks
    // and differ only in the NaN report.
    for (const auto level : {base::LogLevel::debug, base::LogLevel::trace}) {
        const LogCapture log(level);
        std::vector<OutputRecord> outputs;
        ShaderStage(unit).shade_vertices(inputs, append_to(outputs));
        CHECK(outputs.at(0)[0][0] == 0.5f);
        CHECK(log.has("unimplemented shader opcode Unknown(16)"));
        // Exactly one report at trace level: the first invocation has no NaN, and the Mov that
        // copies the second one's is not reported again.
        CHECK(log.count("first NaN") == (level == base::LogLevel::trace));
        CHECK(log.has("first NaN at pc 1: 0x3e400000 Rsq, operands [(0, [-1") ==
              (level == base::LogLevel::trace));
    }
}
