/*
 * Translates the reachable part of a program in one of two shapes. If no run ends in a branch, the
 * instructions are written one after another; otherwise each run becomes a case of a switch on
 * `pc`, inside a loop that closes blocks and counts steps as `unwind` does. The body is built
 * first, because it records which inputs the surrounding shader must load. `main` then calls it
 * and maps the output registers to the shader's outputs.
 */
#include "gpu/shader/glsl/translate.h"

#include "embedded/glsl_blocks.h"
#include "embedded/glsl_head.h"
#include "embedded/glsl_placement.h"
#include "gpu/shader/flow.h"
#include "gpu/shader/glsl/instruction.h"
#include "gpu/shader/reachable.h"

namespace gpu {

namespace {

/// Drivers take seconds to compile a larger program.
constexpr u32 max_reachable_instructions = 1024;

/// A `pc` at which no block ends and no run starts.
constexpr u32 nowhere = 0xFFFFFFFF;

// The GLSL counterpart of `unwind`. It loops because the new `pc` may be the end of an enclosing
// block too. The text carries its own indentation, so it must be appended directly and not through
// `line`.
constexpr std::string_view close_finished_blocks = R"(        while (blocks > 0) {
            int top = blocks - 1;
            if (pc != block_end[top]) {
                break;
            }
            address.z += block_increment[top];
            if (block_repeat[top] == 0u) {
                pc = block_return[top];
                blocks--;
            } else {
                block_repeat[top]--;
                pc = block_start[top];
            }
        }
)";

constexpr std::string_view start_of_main = R"(void main() {
    for (int i = 0; i < 16; i++) {
        temps[i] = vec4(0.0, 0.0, 0.0, 1.0);
        outputs[i] = vec4(0.0);
    }
    address = ivec3(0);
    condition = bvec2(false);
)";

/// Without branches the runs follow each other in the program's order.
GlslBody straight_form(const ProgramInfo& program, const ReachableRuns& runs) {
    // No step budget is needed here: each instruction runs at most once, and the caller has
    // limited their number to far fewer than `max_shader_steps`.
    GlslBody body;
    for (const auto& [start, run] : runs)
        for (u32 at = start; at < run.end; ++at) glsl_instruction_expr(body, program.instructions[at]);
    return body;
}

void write_return_if(GlslBody& body, std::string_view condition) {
    body.line("if ({}) {{", condition);
    body.line("    return;");
    body.line("}}");
}

void write_run(GlslBody& body, const ProgramInfo& program, const ReachableRun& run) {
    const u32 count = run.instruction_count();
    body.line("budget += {}u;", count);
    for (u32 at = run.start; at < run.end; ++at) {
        // `budget` has counted the whole run already. So an output is written only if the steps up to here
        // were within the limit.
        const DecodedInstruction& instruction = program.instructions[at];
        const u32 done = at - run.start;
        // For a run of 10, the fifth instruction has `done` 4 and returns at a budget of 65542,
        // which means 65536 steps were taken before it. The first needs no test, since the loop
        // has just checked the budget. Temporaries need none either, as nothing reads them after
        // the return.
        if (done > 0 && writes_register(instruction.opcode) && instruction.dest < first_temporary)
            write_return_if(body, fmt::format("budget >= {}u", max_shader_steps + count - done));
        glsl_instruction_expr(body, instruction);
    }
    if (run.ending == RunEnding::branches)
        glsl_flow_instruction(body, program.instructions[run.end], run.end + 1);
    else
        body.line("pc = {}u;", run.ending == RunEnding::stops ? nowhere : run.end);
    // Leaves the switch, not the loop around it.
    body.line("break;");
}

GlslBody dispatched_form(const ProgramInfo& program, const ReachableRuns& runs, u32 entry_point) {
    GlslBody body;
    body.line("uint pc = {}u;", entry_point);
    body.line("uint budget = 0u;");
    body.line("while (true) {{");
    body.text += close_finished_blocks;
    body.indent += 4;
    // Tested after the blocks are closed, because closing one can move `pc` back into the program.
    write_return_if(body, fmt::format("pc >= {}u || budget >= {}u", program_word_count, max_shader_steps));
    body.line("switch (pc) {{");
    for (const auto& [start, run] : runs) {
        body.line("case {}u:", start);
        body.indent += 4;
        write_run(body, program, run);
        body.indent -= 4;
    }
    body.line("default:");
    body.line("    pc = {}u;", nowhere);
    body.line("    break;");
    body.line("}}");
    body.indent -= 4;
    body.line("}}");
    return body;
}

std::string glsl_output_component(i32 semantic, std::string_view unmapped) {
    if (semantic == output_not_mapped) return std::string(unmapped);
    // 64 is 16 registers of four components. Semantic 6, for example, reads `outputs[1].z`.
    if (semantic < 0 || semantic >= 64) return "0.0";
    return fmt::format("outputs[{}].{}", semantic / 4, "xyzw"[semantic % 4]);
}

std::string glsl_output_components(const OutputMapTable& semantics, size_t first, size_t end,
                                   std::string_view unmapped = "0.0") {
    std::string text = glsl_output_component(semantics[first], unmapped);
    while (++first < end) text += ", " + glsl_output_component(semantics[first], unmapped);
    return text;
}

// `position` must be declared before the placement text, which adjusts it, and the depth is
// computed from it afterwards.
void write_outputs(GlslBody& shader, const OutputMapTable& semantics) {
    shader.line("vec4 position = vec4({});", glsl_output_components(semantics, 0, 4));
    shader.text += embedded::glsl_placement;
    // Unmapped colour components become 1.0 instead of 0.0. The sign is dropped before the limit
    // applies, so -0.25 gives 0.25 and -1.5 gives 1.0.
    shader.line("out_color = min(abs(vec4({})), 1.0);", glsl_output_components(semantics, 4, 8, "1.0"));
    shader.line("out_texcoords01 = vec4({});", glsl_output_components(semantics, 8, 12));
    shader.line("out_texcoord2 = vec2({});", glsl_output_components(semantics, 12, 14));
    shader.line("out_depth = position.z / position.w * depth_map.x + depth_map.y;");
    shader.line("out_quaternion = vec4({});", glsl_output_components(semantics, 14, 18));
    shader.line("out_view = vec4({}, {});", glsl_output_components(semantics, 18, 21),
                glsl_output_component(semantics[21], "1.0"));
}

std::string whole_shader(const GlslBody& body, bool dispatched, const OutputMapTable& semantics) {
    GlslBody shader;
    shader.text.reserve(8192 + body.text.size());
    shader.text.append(embedded::glsl_head) += '\n';
    if (dispatched) shader.text.append(embedded::glsl_blocks) += '\n';

    // The program gets a function of its own so that a `return` in it ends only the program;
    // `main` still writes the outputs.
    shader.text += "void run() {\n";
    for (u32 input = 0; input < first_temporary; ++input)
        if (bit(body.used_inputs, input)) shader.line("vec4 v{} = input_register({}u);", input, input);
    shader.text.append(body.text) += "}\n\n";

    shader.text += start_of_main;
    // The straight form leaves out the block declarations, so `blocks` can be named only here.
    if (dispatched) shader.line("blocks = 0;");
    shader.line("run();");
    write_outputs(shader, semantics);
    shader.text += "}\n";
    return std::move(shader.text);
}

} // namespace

base::Result<std::string> translate_to_glsl(const ProgramInfo& program, u32 entry_point,
                                            const OutputMapTable& semantics) {
    const auto runs = find_reachable_runs(program, entry_point);
    TRY(runs);
    u32 count = 0;
    bool dispatched = false;
    for (const auto& [start, run] : *runs) {
        count += run.instruction_count();
        // A single branching run is enough to put the whole program into the dispatched form.
        dispatched |= run.ending == RunEnding::branches;
    }
    if (count > max_reachable_instructions)
        return base::fail("{} reachable instructions, more than {}", count, max_reachable_instructions);

    return whole_shader(dispatched ? dispatched_form(program, *runs, entry_point)
                                   : straight_form(program, *runs),
                        dispatched, semantics);
}

} // namespace gpu
