/*
 * Works out backwards which variables matter at the end of each block, then rebuilds each block's
 * node list from what is left. The first part repeats over the whole layout until nothing changes,
 * and must be complete before the second begins, because rebuilding a block takes its assignments
 * away. While a block is copied, its nodes get new numbers, stores are put in right behind the
 * values they store, and WatchedNodes adds watches where they are due.
 */
#include "gpu/shader/jit/prune.h"

#include <algorithm>
#include <bitset>
#include <optional>
#include <ranges>
#include <utility>

namespace gpu::jit {

namespace {

using Variables = std::bitset<variable_count>;

std::vector<bool> needed_nodes(const Block& block, const Variables& needed_after) {
    std::vector<bool> needed(block.nodes.size());
    for (const auto& [variable, value] : block.assignments)
        if (needed_after[variable]) needed[value] = true;
    // Operands come before the nodes that use them, so a single pass from the end reaches
    // everything that an effect or a needed assignment depends on.
    for (size_t k = block.nodes.size(); k-- > 0;) {
        if (is_effect(block.nodes[k].op)) needed[k] = true;
        for (const Value operand : block.nodes[k].operands)
            if (needed[k] && operand != no_value) needed[operand] = true;
    }
    return needed;
}

Variables needed_before(const Block& block, Variables variables) {
    const std::vector<bool> needed = needed_nodes(block, variables);
    // Assigned variables are taken out before the ones that are read are put in. A block that adds
    // 1 to a variable both reads and assigns it, and still needs its earlier value.
    for (const Assignment& assignment : block.assignments) variables.reset(assignment.variable);
    for (size_t k = 0; k < needed.size(); ++k)
        if (needed[k] && block.nodes[k].op == Op::variable) variables.set(block.nodes[k].detail);
    return variables;
}

/// For each block, the variables whose values at its end still matter.
std::vector<std::optional<Variables>> find_needed_variables(const Function& function) {
    Variables outputs;
    for (Variable variable = 0; variable < first_temporary_variable; ++variable)
        outputs[variable] = bit(function.outputs, variable / 4);

    std::vector<Variables> before(function.blocks.size());
    std::vector<std::optional<Variables>> after(function.blocks.size());
    for (bool changed = true; std::exchange(changed, false);) {
        for (const BlockNumber number : function.layout | std::views::reverse) {
            const Block& block = function.blocks[number];
            const bool hands_out = std::holds_alternative<exits::Finish>(block.exit) ||
                                   std::holds_alternative<exits::Emit>(block.exit);
            Variables needed = hands_out ? outputs : Variables{};
            for (const BlockNumber successor : block.successors) needed |= before[successor];
            // On the first visit `after` is empty, which differs even from a set without
            // variables. So each block in the layout gets an entry, and prune() can rely on it.
            if (after[number] == needed) continue;
            after[number] = needed;
            before[number] = needed_before(block, needed);
            changed = true;
        }
    }
    return after;
}

/// Copies nodes into a new list, with watches in between.
class WatchedNodes {
public:
    Value add(const Node& node) {
        bool may_be_wrong = node.op == Op::product;
        // A doubtful operand either makes the result doubtful too, if the operation passes NaNs
        // on, or gets its watch here, ahead of the node. Clearing the flag keeps later uses, or a
        // second use by the same node, from adding another watch.
        for (const Value operand : node.operands) {
            if (operand == no_value || !unwatched[operand]) continue;
            if (passes_nans_on(node.op)) {
                may_be_wrong = true;
            } else {
                unwatched[operand] = false;
                append({Op::watch, 0, {operand, no_value, no_value}}, false);
            }
        }
        return append(node, may_be_wrong);
    }

    std::vector<Node> nodes;

private:
    Value append(const Node& node, bool may_be_wrong) {
        nodes.push_back(node);
        unwatched.push_back(may_be_wrong);
        return static_cast<Value>(nodes.size() - 1);
    }

    std::vector<bool> unwatched;
};

/// A value is stored as soon as it is made, so that it need not keep a register until the block ends.
void prune_block(Block& block, const Variables& needed_after) {
    const std::vector<bool> needed = needed_nodes(block, needed_after);
    std::vector<Assignment> stores = std::move(block.assignments);
    std::erase_if(stores, [&](const Assignment& store) { return !needed_after[store.variable]; });
    // Sorted by value, the stores can be followed with one iterator alongside the nodes. Several
    // variables may take the same value, hence the inner loop below.
    std::ranges::stable_sort(stores, {}, &Assignment::value);

    WatchedNodes kept;
    std::vector<Value> renumbered(needed.size());
    auto store = stores.begin();
    for (Value value = 0; value < needed.size(); ++value) {
        if (!needed[value]) continue;
        Node node = block.nodes[value];
        for (Value& operand : node.operands)
            if (operand != no_value) operand = renumbered[operand];
        renumbered[value] = kept.add(node);
        for (; store != stores.end() && store->value == value; ++store)
            kept.add({Op::store, store->variable, {renumbered[value], no_value, no_value}});
    }
    block.nodes = std::move(kept.nodes);
}

} // namespace

void prune(Function& function) {
    const auto needed = find_needed_variables(function);
    for (const BlockNumber number : function.layout) {
        Block& block = function.blocks[number];
        prune_block(block, *needed[number]);
        for (const Node& node : block.nodes)
            if (node.op == Op::input) function.inputs |= static_cast<u16>(1 << node.detail / 4);
    }
}

} // namespace gpu::jit
