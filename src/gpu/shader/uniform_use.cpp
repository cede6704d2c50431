/*
 * Works backwards from the wanted outputs: an instruction with a live destination makes its source
 * temporaries live and its uniforms count, and the passes over the reachable code repeat until
 * nothing more turns live.
 */
#include "gpu/shader/uniform_use.h"

#include "gpu/shader/reachable.h"

namespace gpu {

namespace {

/// `live` has a bit for each output and temporary whose value matters.
void note_source(const SourceOperand& source, u32& live, UniformUse& use) {
    // Inputs share their indices with the outputs, so marking one would make an unrelated output
    // live.
    if (source.index < first_temporary) return;
    if (source.index < first_uniform)
        live |= 1u << source.index;
    else if (source.relative == Relative::none)
        use.direct.set(source.index - first_uniform);
    else
        use.relative |= ~decltype(use.relative){} << (source.index - first_uniform);
}

} // namespace

UniformUse uniforms_feeding_outputs(const ProgramInfo& program, u32 entry_point, u16 output_mask) {
    const std::vector<u32> reached = find_reachable_instructions(program, entry_point);
    UniformUse use;
    // If instruction 3 moves a uniform to temporary 0 and instruction 4 moves that to output 0,
    // the first pass only makes the temporary live, as bit 16, and the second finds the uniform.
    for (u32 live = output_mask, live_before = 0; live != live_before;) {
        live_before = live;
        for (const u32 pc : reached) {
            const DecodedInstruction& instruction = program.instructions[pc];
            if (!writes_register(instruction.opcode) || !bit(live, instruction.dest)) continue;
            const SourceOperand sources[] = {instruction.src1, instruction.src2, instruction.src3};
            for (const SourceOperand& source : std::span(sources, source_count(instruction.opcode)))
                note_source(source, live, use);
        }
    }
    return use;
}

} // namespace gpu
