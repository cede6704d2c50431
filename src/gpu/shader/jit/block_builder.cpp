#include "gpu/shader/jit/block_builder.h"

#include <utility>

namespace gpu::jit {

Value BlockBuilder::make(const Node& node) {
    const Value next = static_cast<Value>(block.nodes.size());
    if (!is_effect(node.op) && node.op != Op::from_scratch) {
        if (const auto [entry, is_new] = known.try_emplace(node, next); !is_new) return entry->second;
    }
    block.nodes.push_back(node);
    return next;
}

Value BlockBuilder::add(Value a, Value b) {
    if (block.nodes[a].op == Op::negate) std::swap(a, b);
    const Node second = block.nodes[b];
    return second.op == Op::negate ? make(Op::subtract, a, second.operands[0]) : make(Op::add, a, b);
}

Value BlockBuilder::read_variable(Variable variable) {
    return written[variable] != no_value ? written[variable] : make({Op::variable, variable});
}

void BlockBuilder::write_variable(Variable variable, Value value) {
    written[variable] =
        lane_mask == no_value ? value : make(Op::select, read_variable(variable), value, lane_mask);
}

Block BlockBuilder::finish(Exit exit, std::vector<BlockNumber> successors) {
    for (Variable variable = 0; variable < variable_count; ++variable)
        if (written[variable] != no_value) block.assignments.push_back({variable, written[variable]});
    block.exit = exit;
    block.successors = std::move(successors);
    return std::exchange(*this, {}).block;
}

} // namespace gpu::jit
