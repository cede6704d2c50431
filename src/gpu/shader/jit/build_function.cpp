#include "gpu/shader/jit/build_function.h"

#include "gpu/formats/vectors.h"
#include "gpu/shader/jit/flow_plan.h"
#include "gpu/shader/jit/instructions.h"

namespace gpu::jit {

namespace {

using enum PicaOpcode;

/// Lanes that have jumped ahead, and run again from `pc` on.
struct Join {
    u32 pc;
    Value lanes;
};

class FunctionBuilder {
public:
    FunctionBuilder(const ProgramInfo& built, const FlowPlan& planned, CompileMode compile_mode)
        : program(built), flow(planned), mode(compile_mode), state_blocks(flow.plans.size()),
          visited(flow.plans.size()) {}

    Function build() {
        current = new_block();
        bail_out = new_block();
        set_start_values();
        jit_emit_run(go_to(0));
        for (const StateNumber state : flow.order) {
            if (visited[state]) continue;
            current = block_for_state(state);
            jit_emit_run(state);
        }
        current = bail_out;
        end_block(exits::BailOut{}, {});
        return std::move(function);
    }

private:
    /// The state that goes on in the current block; nothing when that block has ended.
    using Next = std::optional<StateNumber>;

    void set_start_values() {
        for (Variable variable = 0; variable < variable_count; ++variable) {
            const bool is_temporary = variable >= first_temporary_variable && variable < address_variables;
            block.write_variable(variable, block.constant(is_temporary ? default_vector[variable % 4] : 0));
        }
    }

    void jit_emit_run(Next state) {
        while (state) {
            visited[*state] = true;
            state = std::visit([this](const auto& planned) { return emit(planned); }, flow.plans[*state]);
        }
    }

    Next emit(const plan::Finish&) { return end_block(exits::Finish{}, {}); }
    Next emit(const plan::Redirect& redirect) { return go_to(redirect.next); }

    Next emit(const plan::LoopEnd& end) {
        const BlockNumber again = new_block();
        end_block(exits::LoopEnd{end.uniform, end.depth}, {again, block_for_state(end.exit)});
        current = again;
        return go_to(end.again);
    }

    Next emit(const plan::Step& step) {
        const DecodedInstruction& instruction = counted(step.pc);
        switch (instruction.opcode) {
        case Loop: split_block(exits::LoopStart{instruction.int_uniform(), step.depth}); break;
        case SetEmit: split_block(exits::SetEmit{instruction.word}); break;
        case Emit: split_block(exits::Emit{}); break;
        default: emit_arithmetic(instruction);
        }
        return go_to(step.next);
    }

    Next emit(const plan::UniformBranch& branch) {
        const DecodedInstruction& instruction = counted(branch.pc);
        std::vector<BlockNumber> ways{block_for_state(branch.taken), block_for_state(branch.not_taken)};
        if (wants_clear_uniform(instruction)) std::swap(ways[0], ways[1]);
        return end_block(exits::BoolBranch{instruction.bool_uniform()}, std::move(ways));
    }

    Next emit(const plan::LaneBranch& branch) {
        const DecodedInstruction& instruction = counted(branch.pc);
        const bool must_agree = std::holds_alternative<plan::MustAgree>(branch.form);
        const BlockNumber mixed = must_agree ? bail_out : new_block();
        block.make(Op::lane_bits, lane_condition(instruction));
        end_block(exits::LaneBranch{},
                  {block_for_state(branch.taken), block_for_state(branch.not_taken), mixed});
        if (must_agree) return std::nullopt;

        current = mixed;
        const Value holds = lane_condition(instruction);
        if (const auto* skip = std::get_if<plan::MaskedSkip>(&branch.form)) {
            emit_predicated_range(skip->range, block.inverse(holds), {{skip->target, holds}});
            return go_to(skip->next);
        }
        const auto& pair = std::get<plan::MaskedPair>(branch.form);
        emit_predicated_range(pair.first, holds);
        emit_predicated_range(pair.second, block.inverse(holds));
        return go_to(pair.next);
    }

    void emit_predicated_range(InstructionRange range, Value mask, std::vector<Join> joins = {}) {
        for (u32 pc = range.start; pc < range.end;) {
            for (const Join& join : joins)
                if (join.pc == pc) mask = block.make(Op::bit_or, mask, join.lanes);

            const DecodedInstruction& instruction = counted(pc++);
            const PicaOpcode opcode = instruction.opcode;
            if (!is_flow(opcode) || opcode == Nop) {
                block.lane_mask = mask;
                emit_arithmetic(instruction);
                block.lane_mask = no_value;
                continue;
            }
            const Value holds = opcode == IfC || opcode == JmpC ? lane_condition(instruction)
                                                                : bool_uniform_mask(instruction);
            const Value taking = block.make(Op::bit_and, holds, mask);
            const Value others = block.make(Op::bit_and_not, holds, mask);
            const u32 target = instruction.target();
            if (opcode == IfC || opcode == IfU) {
                emit_predicated_range({pc, target}, taking);
                pc = target + instruction.length();
                emit_predicated_range({target, pc}, others);
            } else {
                joins.push_back({target, taking});
                mask = others;
            }
        }
    }

    void emit_arithmetic(const DecodedInstruction& instruction) {
        if (writes_register(instruction.opcode) && instruction.dest < first_temporary)
            function.outputs |= static_cast<u16>(1 << instruction.dest);
        jit_emit_instruction(block, instruction, mode);
    }

    static bool wants_clear_uniform(const DecodedInstruction& instruction) {
        return instruction.opcode == JmpU && bit(instruction.word, 0);
    }

    Value bool_uniform_mask(const DecodedInstruction& instruction) {
        const Value set = block.make({Op::bool_uniform, instruction.bool_uniform()});
        return wants_clear_uniform(instruction) ? block.inverse(set) : set;
    }

    Value lane_condition(const DecodedInstruction& instruction) {
        const auto test = [&](u32 flag, bool wanted) {
            const Value set = block.read_variable(flag_variables + flag);
            return wanted ? set : block.inverse(set);
        };
        const Value x = test(0, instruction.wanted_x()), y = test(1, instruction.wanted_y());
        switch (instruction.join()) {
        case ConditionJoin::either: return block.make(Op::bit_or, x, y);
        case ConditionJoin::both: return block.make(Op::bit_and, x, y);
        case ConditionJoin::x_only: return x;
        default: return y;
        }
    }

    const DecodedInstruction& counted(u32 pc) {
        block.count_instruction();
        return program.instructions[pc];
    }

    /// A state that nothing else leads to goes into the current block, so calls and straight code become one
    /// long run.
    Next go_to(StateNumber state) {
        if (flow.in_degree[state] == 1 && !flow.branch_target[state]) return state;
        return end_block(exits::Jump{}, {block_for_state(state)});
    }

    /// Every cycle has an edge to a state that is emitted already; such an edge passes a check of the budget.
    BlockNumber block_for_state(StateNumber state) {
        if (!state_blocks[state]) state_blocks[state] = new_block();
        if (!visited[state]) return *state_blocks[state];
        const BlockNumber check = new_block();
        function.blocks[check] = {.exit = exits::JumpBack{}, .successors = {*state_blocks[state]}};
        back_edges.push_back(check);
        return check;
    }

    BlockNumber new_block() {
        function.blocks.emplace_back();
        return static_cast<BlockNumber>(function.blocks.size() - 1);
    }

    Next end_block(Exit exit, std::vector<BlockNumber> successors) {
        function.blocks[current] = block.finish(exit, std::move(successors));
        function.layout.push_back(current);
        function.layout.insert(function.layout.end(), back_edges.begin(), back_edges.end());
        back_edges.clear();
        return std::nullopt;
    }

    void split_block(Exit exit) {
        const BlockNumber rest = new_block();
        end_block(exit, {rest});
        current = rest;
    }

    const ProgramInfo& program;
    const FlowPlan& flow;
    const CompileMode mode;
    Function function;
    BlockBuilder block;
    BlockNumber current = 0, bail_out = 0;
    std::vector<std::optional<BlockNumber>> state_blocks;
    std::vector<bool> visited;
    std::vector<BlockNumber> back_edges; ///< out of the current block
};

} // namespace

std::optional<Function> jit_build_function(const ProgramInfo& program, u32 entry_point, CompileMode mode) {
    const auto flow = jit_plan_flow(program, entry_point);
    if (!flow) return std::nullopt;
    return FunctionBuilder(program, *flow, mode).build();
}

} // namespace gpu::jit
