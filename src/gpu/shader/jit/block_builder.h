// Collects the nodes of one block after the other. A node that the block already has is used again, and a
// variable that the block has written is not read back.
#pragma once

#include <bit>
#include <map>

#include "gpu/shader/jit/function.h"

namespace gpu::jit {

class BlockBuilder {
public:
    BlockBuilder() { written.fill(no_value); }

    Value make(Op op, Value a, Value b = no_value, Value c = no_value) { return make({op, 0, {a, b, c}}); }
    Value make(const Node&);
    Value constant(f32 value) { return make({Op::constant, std::bit_cast<u32>(value)}); }
    Value all_lanes() { return make({Op::constant, ~u32{0}}); }
    Value inverse(Value mask) { return make(Op::bit_xor, mask, all_lanes()); }
    Value compare(Predicate predicate, Value a, Value b) {
        return make({Op::compare, static_cast<u32>(predicate), {a, b, no_value}});
    }

    /// a + b. If an operand was only negated, this becomes a subtraction.
    Value add(Value a, Value b);

    Value read_variable(Variable);

    /// Lanes outside `lane_mask` keep the value that they had.
    void write_variable(Variable, Value);

    void count_instruction() { ++block.instruction_count; }

    /// Gives the block, and begins the next.
    Block finish(Exit, std::vector<BlockNumber> successors);

    /// The lanes that the instruction at hand runs in; `no_value` for all.
    Value lane_mask = no_value;

private:
    Block block;
    std::map<Node, Value> known;
    std::array<Value, variable_count> written;
};

} // namespace gpu::jit
