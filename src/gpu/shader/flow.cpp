/*
 * Drives a program counter with a stack of pending ends. A run begins with `Flow::start`; then
 * `unwind` closes whatever ends at `pc`, `straight_run_limit` bounds how far the caller may
 * `advance`, and `follow` carries out the flow instruction reached. Calls, branch sides and loops
 * share one kind of entry and differ in resume point, count and step.
 */
#include "gpu/shader/flow.h"

#include <algorithm>

namespace gpu {

namespace {

using enum PicaOpcode;

void enter(Flow& flow, const FlowEntry& entry) {
    flow.stack.push_back(entry);
    flow.pc = entry.body;
}

// The uniform packs passes after the first, the initial `aL` and a signed step, from the lowest
// byte up. 0x00FF0203 gives four passes with `aL` at 2, 1, 0 and -1. `pc` must already be past the
// `Loop`, since it becomes the start of the body.
void enter_loop(Flow& flow, u32 int_uniform, u32 end) {
    flow.aL = static_cast<i32>(bits(int_uniform, 8, 8));
    enter(flow, {.end = end,
                 .resume = end,
                 .count = bits(int_uniform, 0, 8),
                 .step = sign_extend(int_uniform >> 16, 8),
                 .body = flow.pc,
                 .is_loop = true});
}

/// Outside any loop this only empties the stack.
void leave_loop(Flow& flow) {
    while (!flow.stack.empty()) {
        const FlowEntry entry = flow.stack.back();
        flow.stack.pop_back();
        if (entry.is_loop) {
            flow.pc = entry.resume;
            return;
        }
    }
}

} // namespace

bool unwind(Flow& flow) {
    while (!flow.stack.empty() && flow.stack.back().end == flow.pc) {
        FlowEntry& top = flow.stack.back();
        // Calls and branches have step 0 and leave `aL` alone. The sum is unsigned because signed
        // overflow is undefined.
        flow.aL = static_cast<i32>(static_cast<u32>(flow.aL) + static_cast<u32>(top.step));
        if (top.count != 0) {
            --top.count;
            flow.pc = top.body;
        } else {
            flow.pc = top.resume;
            flow.stack.pop_back();
        }
    }
    return flow.pc < program_word_count && flow.steps < max_shader_steps;
}

u32 straight_run_limit(const Flow& flow) {
    const u32 limit = std::min(program_word_count - flow.pc, max_shader_steps - flow.steps);
    // An end behind `pc` cannot be reached by moving forward, so it sets no limit.
    if (flow.stack.empty() || flow.stack.back().end < flow.pc) return limit;
    return std::min(limit, flow.stack.back().end - flow.pc);
}

bool tests_flags(PicaOpcode opcode) {
    return opcode == BreakC || opcode == CallC || opcode == IfC || opcode == JmpC;
}

u32 condition_holds(const DecodedInstruction& instruction, u32 flags_x, u32 flags_y) {
    // Inverting also sets the bits of unused lanes: with eight lanes, flags of 0x0F become
    // 0xFFFFFFF0. The caller must ignore bits above its lanes.
    const u32 x = instruction.wanted_x() ? flags_x : ~flags_x;
    const u32 y = instruction.wanted_y() ? flags_y : ~flags_y;
    switch (instruction.join()) {
    case ConditionJoin::either: return x | y;
    case ConditionJoin::both: return x & y;
    case ConditionJoin::x_only: return x;
    default: return y;
    }
}

bool uniform_condition_holds(const DecodedInstruction& instruction, const ShaderState& unit) {
    const bool set = bit(unit.bool_uniforms, instruction.bool_uniform());
    switch (instruction.opcode) {
    case CallU:
    case IfU: return set;
    // Bit 0 of the word inverts the test: when it is set, the jump is taken if the uniform is
    // false.
    case JmpU: return set != bit(instruction.word, 0);
    default: return true;
    }
}

void follow(Flow& flow, const DecodedInstruction& instruction, const ShaderState& unit, bool holds) {
    flow.advance(1);
    const u32 next = flow.pc;
    const u32 target = instruction.target();
    const u32 target_end = target + instruction.length();

    switch (instruction.opcode) {
    // Using up the steps makes the next `unwind` report the end.
    case End: flow.steps = max_shader_steps; break;
    case Break:
    case BreakC:
        if (holds) leave_loop(flow);
        break;
    case Call:
    case CallC:
    case CallU:
        if (holds) enter(flow, {.end = target_end, .resume = next, .body = target});
        break;
    case IfU:
    case IfC:
        if (holds)
            enter(flow, {.end = std::max(target, next), .resume = target_end, .body = next});
        else
            enter(flow, {.end = target_end, .resume = target_end, .body = target});
        break;
    case Loop: enter_loop(flow, unit.int_uniforms[instruction.int_uniform()], target + 1); break;
    case JmpC:
    case JmpU:
        if (holds) flow.pc = target;
        break;
    default: break;
    }
}

} // namespace gpu
