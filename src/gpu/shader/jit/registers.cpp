/*
 * Walks a block's nodes once, in order, and turns them into steps whose operands have places, with
 * loads and spills added in front of the steps that need them. Constants, inputs, uniforms and
 * variables lie in memory already and get no step of their own; they are loaded when a use calls
 * for it. The choice of which value gives up its register rests on the list of uses still to come,
 * which is filled beforehand and shortened as operands are read. The nodes must be pruned, since a
 * value without a use would leave that list empty.
 */
#include "gpu/shader/jit/registers.h"

#include <algorithm>
#include <optional>

namespace gpu::jit {

namespace {

using Kind = Place::Kind;

/// Taking the register of a value that memory holds too needs no store, so its next use counts as this many
/// times further away.
constexpr u64 stored_value_weight = 3;

// Min and max are missing because the processor's versions give their second operand when one is a
// NaN.
bool is_commutative(Op op) {
    return op == Op::product || op == Op::add || op == Op::bit_and || op == Op::bit_or || op == Op::bit_xor;
}

Place place_in_memory(const Node& node) {
    switch (node.op) {
    case Op::constant: return {Kind::constant, node.detail};
    case Op::input: return {Kind::input, node.detail};
    case Op::uniform: return {Kind::uniform, node.detail};
    case Op::variable: return {Kind::variable, node.detail};
    default: return {};
    }
}

class Allocator {
public:
    explicit Allocator(const std::vector<Node>& block) : nodes(block), values(nodes.size()) {
        holders.fill(no_value);
        earlier_values.fill(no_value);
        // Going backwards leaves the next use at the end of each list, where it is cheap to read
        // and remove. A node that uses a value twice is entered twice, and count_use is called
        // twice for it.
        for (Value k = static_cast<Value>(nodes.size()); k-- > 0;) {
            values[k].memory = place_in_memory(nodes[k]);
            if (nodes[k].op == Op::variable) earlier_values[nodes[k].detail] = k;
            for (const Value operand : nodes[k].operands)
                if (operand != no_value) values[operand].uses.push_back(k);
        }
    }

    std::vector<MachineStep> run() {
        for (now = 0; now < nodes.size(); ++now)
            if (!lies_in_memory(nodes[now].op)) allocate(nodes[now]);
        return std::move(steps);
    }

private:
    struct Whereabouts {
        std::optional<u32> in_register;
        Place memory;
        std::vector<Value> uses; ///< still to come, the next one last
    };

    void allocate(Node node) {
        auto& [a, b, c] = node.operands;
        // A helper may overwrite the vector registers, so each value still needed must be in
        // memory before the call.
        if (node.op == Op::call)
            for (u32 number = 0; number < free_register_count; ++number) vacate(number);
        if (node.op == Op::store) rescue(earlier_values[node.detail]);
        // Only the second operand may be read from memory. Adding a register to a constant, with
        // the constant first, would cost a load; swapped, it costs none.
        if (is_commutative(node.op) && is_read_from_memory(a)) std::swap(a, b);

        MachineStep step{node.op, node.detail};
        if (a != no_value)
            step.operands[0] = node.op == Op::lane_uniform ? to_memory(a)
                               : node.op == Op::watch      ? to_anywhere(a)
                                                           : to_register(a);
        if (c != no_value) step.operands[2] = to_register(c);
        if (b != no_value) step.operands[1] = to_anywhere(b);

        // A block stores into a variable once, so the value stays there.
        if (node.op == Op::store && values[a].memory.kind == Kind::none)
            values[a].memory = {Kind::variable, node.detail};
        // Comes after all operands have their places, because a use that still counts as due now
        // protects their registers. It comes before the result gets its register, so that the
        // result can take over that of an operand used for the last time.
        for (const Value operand : node.operands)
            if (operand != no_value) count_use(operand);
        if (!is_effect(node.op)) step.target = take_register(now);
        steps.push_back(step);

        // Slots become free only here: making room for the result must not spill into a slot that the step
        // reads.
        free_slots.insert(free_slots.end(), released_slots.begin(), released_slots.end());
        released_slots.clear();
    }

    bool is_read_from_memory(Value value) const {
        // A uniform is a single float that has to be copied to all lanes first, so it goes through
        // a register.
        return !values[value].in_register && values[value].memory.kind != Kind::uniform;
    }

    Place to_anywhere(Value value) {
        return is_read_from_memory(value) ? values[value].memory : to_register(value);
    }

    Place to_register(Value value) {
        if (!values[value].in_register) {
            const u32 target = take_register(value);
            steps.push_back({Op::load, 0, target, {values[value].memory}});
        }
        return {Kind::in_register, *values[value].in_register};
    }

    // Gives a value that is only in a register a spill slot; one that memory holds already costs
    // no step. Slots whose values are used up are taken again before the frame grows.
    Place to_memory(Value value) {
        Whereabouts& where = values[value];
        if (where.memory.kind != Kind::none) return where.memory;
        if (free_slots.empty()) free_slots.push_back(slot_count++);
        where.memory = {Kind::spilled, free_slots.back()};
        free_slots.pop_back();
        steps.push_back({Op::spill, where.memory.number, 0, {Place{Kind::in_register, *where.in_register}}});
        return where.memory;
    }

    /// Fetches what a variable held before the block, if that is still needed, before it is overwritten.
    void rescue(Value value) {
        if (value == no_value || values[value].uses.empty()) return;
        to_register(value);
        // The store is about to replace what the variable held, so if this value has to leave its
        // register later, it needs a slot of its own.
        values[value].memory = {};
    }

    void count_use(Value value) {
        Whereabouts& where = values[value];
        where.uses.pop_back();
        if (!where.uses.empty()) return;
        if (where.in_register) holders[*where.in_register] = no_value;
        if (where.memory.kind == Kind::spilled) released_slots.push_back(where.memory.number);
    }

    /// Takes the register whose value is needed latest, but never that of an operand which the current node
    /// has yet to read.
    u32 take_register(Value value) {
        const auto idleness = [&](Value held) {
            if (held == no_value) return ~u64{0};
            // An operand of the current node has distance 0 and loses to the others. A value that
            // memory holds too, with its next use 4 nodes away, counts as 12 and leaves before an
            // unsaved one at distance 10.
            const u64 distance = values[held].uses.back() - now;
            return values[held].memory.kind == Kind::none ? distance : distance * stored_value_weight;
        };
        const auto number =
            static_cast<u32>(std::ranges::max_element(holders, {}, idleness) - holders.begin());
        vacate(number);
        holders[number] = value;
        values[value].in_register = number;
        return number;
    }

    void vacate(u32 number) {
        const Value held = holders[number];
        if (held == no_value) return;
        to_memory(held);
        values[held].in_register.reset();
        holders[number] = no_value;
    }

    const std::vector<Node>& nodes;
    std::vector<Whereabouts> values;
    // Mirrors `in_register`: if a value names a register, that register's entry here names the
    // value, and both must change together.
    std::array<Value, free_register_count> holders;
    std::array<Value, variable_count> earlier_values;
    std::vector<u32> free_slots, released_slots;
    u32 slot_count = 0;
    Value now = 0;
    std::vector<MachineStep> steps;
};

} // namespace

std::vector<MachineStep> allocate_registers(const std::vector<Node>& nodes) {
    // Slot numbers start again at 0 in each block, so blocks share the same part of the frame.
    return Allocator(nodes).run();
}

} // namespace gpu::jit
