#include "gpu/shader/uniform_use.h"

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

namespace gpu {

namespace {

using Range = std::pair<u32, u32>;
using InstructionSet = std::bitset<program_word_count>;

/// Marks the instructions of a range, and adds the ranges that they lead into to `pending`. `reached` is
/// shared by the ranges with this end: from an instruction that one of them has met, the way is known.
void walk(const ProgramInfo& program, Range range, InstructionSet& reached, std::vector<Range>& pending) {
    using enum PicaOpcode;
    for (u32 pc = range.first; pc < std::min(range.second, program_word_count) && !reached[pc];) {
        reached.set(pc);
        const DecodedInstruction& instruction = program.instructions[pc];
        const u32 target = instruction.target(), target_end = target + instruction.length();
        u32 next = pc + 1;
        switch (instruction.opcode) {
        case End: return;
        case IfU:
        case IfC:
            pending.insert(pending.end(), {{pc + 1, target}, {target, target_end}});
            next = target_end;
            break;
        case Loop:
            pending.emplace_back(pc + 1, target + 1);
            next = target + 1;
            break;
        case Call:
        case CallC:
        case CallU: pending.emplace_back(target, target_end); break;
        case JmpC:
        case JmpU: pending.emplace_back(target, range.second); break;
        default: break;
        }
        if (next <= pc) return;
        pc = next;
    }
}

InstructionSet reachable_instructions(const ProgramInfo& program, u32 entry_point) {
    std::map<u32, InstructionSet> by_range_end;
    for (std::vector<Range> pending{{entry_point, program_word_count}}; !pending.empty();) {
        const Range range = pending.back();
        pending.pop_back();
        walk(program, range, by_range_end[range.second], pending);
    }
    InstructionSet reached;
    for (const auto& [end, instructions] : by_range_end) reached |= instructions;
    return reached;
}

/// `live` has a bit for each output and temporary whose value matters.
void note_source(const SourceOperand& source, u32& live, UniformUse& use) {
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
    const InstructionSet reached = reachable_instructions(program, entry_point);
    UniformUse use;
    for (u32 live = output_mask, live_before = 0; live != live_before;) {
        live_before = live;
        for (u32 pc = 0; pc < program_word_count; ++pc) {
            const DecodedInstruction& instruction = program.instructions[pc];
            if (!reached[pc] || !writes_register(instruction.opcode) || !bit(live, instruction.dest))
                continue;
            const SourceOperand sources[] = {instruction.src1, instruction.src2, instruction.src3};
            for (const SourceOperand& source : std::span(sources, source_count(instruction.opcode)))
                note_source(source, live, use);
        }
    }
    return use;
}

} // namespace gpu
