/*
 * Translates one arithmetic instruction into nodes of the current block. An emitter first fetches
 * the operands as four values, one for each component, and each value holds that component for all
 * four lanes. It then computes a full result and writes the components that the instruction names;
 * address and flag instructions write their own variables instead. In quick mode, floor and
 * lighting go through helpers that take and return values in scratch slots, while exponent and
 * logarithm do so in both modes.
 */
#include "gpu/shader/jit/instructions.h"

#include "gpu/shader/arithmetic.h"

namespace gpu::jit {

namespace {

enum Component : u32 { x, y, z, w };

/// All four components are always made; those that nobody uses are dropped later.
using Vector = std::array<Value, 4>;

Vector all(Value value) {
    return {value, value, value, value};
}

Vector each(auto component) {
    return {component(x), component(y), component(z), component(w)};
}

class InstructionEmitter {
public:
    // All operands are read here, before anything is written, so an instruction that overwrites
    // its own source still computes from the old values. An operand that the opcode lacks repeats
    // `a`, which adds no nodes.
    InstructionEmitter(BlockBuilder& builder, const DecodedInstruction& decoded, CompileMode mode)
        : block(builder), instruction(decoded), calls_helpers(mode == CompileMode::quick),
          a(fetch(decoded.src1)), b(source_count(decoded.opcode) > 1 ? fetch(decoded.src2) : a),
          c(source_count(decoded.opcode) > 2 ? fetch(decoded.src3) : a) {}

    void emit() {
        if (instruction.opcode == PicaOpcode::Mova) return set_addresses();
        if (instruction.opcode == PicaOpcode::Cmp) return set_flags();
        const Vector result = compute();
        for (u32 i = x; i <= w; ++i)
            if (instruction.writes(i))
                block.write_variable(register_variable(instruction.dest, i), result[i]);
    }

private:
    Vector compute() {
        using enum PicaOpcode;
        switch (instruction.opcode) {
        case Add: return each([&](u32 i) { return block.add(a[i], b[i]); });
        case Mul: return each([&](u32 i) { return product(i); });
        case Mad:
        case MadI: return each([&](u32 i) { return block.add(product(i), c[i]); });
        case Dp3: return all(emit_dot(3));
        case Dp4: return all(emit_dot(4));
        case Dph:
        // The first operand's w counts as 1: (1, 2, 3) with (4, 5, 6, 7) gives 4 + 10 + 18 + 7 =
        // 39.
        case DphI: return all(block.add(emit_dot(3), b[w]));
        case Dst:
        case DstI: return {block.constant(1), product(y), a[z], b[w]};
        case Ex2: return all(call_scratch_helper(Helper::exp2, {a[x]})[0]);
        case Lg2: return all(call_scratch_helper(Helper::log2, {a[x]})[0]);
        case LitP: return prepare_lighting();
        case Sge:
        case SgeI: return one_where(Predicate::greater_equal);
        case Slt:
        case SltI: return one_where(Predicate::less);
        case Flr: return floor();
        case Max: return each([&](u32 i) { return block.make(Op::max, a[i], b[i]); });
        case Min: return each([&](u32 i) { return block.make(Op::min, a[i], b[i]); });
        case Rcp: return all(reciprocal(a[x]));
        case Rsq: return all(reciprocal(block.make(Op::square_root, a[x])));
        default: return a;
        }
    }

    Vector fetch(const SourceOperand& operand) {
        const Vector source = source_register(operand);
        return each([&](u32 i) {
            const Value value = source[operand.swizzle[i]];
            return operand.negate ? block.make(Op::negate, value) : value;
        });
    }

    Vector source_register(const SourceOperand& operand) {
        // Indexes run through inputs, temporaries and uniforms in turn. A temporary's index gives
        // its variable directly, so index 16 leads to variable 64.
        if (operand.index < first_temporary)
            return each([&](u32 i) { return block.make({Op::input, 4 * operand.index + i}); });
        if (operand.index < first_uniform)
            return each([&](u32 i) { return block.read_variable(register_variable(operand.index, i)); });

        const u32 number = operand.index - first_uniform;
        if (operand.relative == Relative::none)
            return each([&](u32 i) { return block.make({Op::uniform, 4 * number + i}); });
        if (operand.relative != Relative::aL)
            return gather(number,
                          block.read_variable(address_variables + (operand.relative == Relative::a0y)));
        // aL is the same for all lanes, so one load serves them and each component is spread from
        // it. The factor repeats i in all four bit pairs: for z, 2 gives 0b10101010.
        const Value uniform = block.make({Op::loop_uniform, number});
        return each([&](u32 i) { return shuffle(uniform, uniform, 0b01010101 * i); });
    }

    /// Each lane reads a uniform of its own; the four are then turned from rows into columns.
    Vector gather(u32 number, Value offsets) {
        const Vector rows = each([&](u32 lane) {
            return block.make({Op::lane_uniform, 4 * number + lane, {offsets, no_value, no_value}});
        });
        // For x, interleaving gives x0 x1 y0 y1 and x2 x3 y2 y3, and the shuffle takes the lower
        // half of both: x0 x1 x2 x3. For y it takes the upper halves; z and w do the same with the
        // high interleave.
        return each([&](u32 i) {
            const Op interleave = i < z ? Op::interleave_low : Op::interleave_high;
            const Value front = block.make(interleave, rows[0], rows[1]);
            const Value back = block.make(interleave, rows[2], rows[3]);
            return shuffle(front, back, i % 2 == 0 ? 0b01000100 : 0b11101110);
        });
    }

    Value shuffle(Value front, Value back, u32 lanes) {
        return block.make({Op::shuffle, lanes, {front, back, no_value}});
    }

    Value product(u32 i) { return block.make(Op::product, a[i], b[i]); }
    // A real division, since the processor's approximate reciprocal would give other bits.
    Value reciprocal(Value value) { return block.make(Op::divide, block.constant(1), value); }

    Value emit_dot(u32 terms) {
        // Starts with the first product rather than zero, which would turn a sum of -0 into +0.
        // The terms are added from x onwards, as another order could round differently.
        Value sum = product(x);
        for (u32 i = y; i < terms; ++i) sum = block.add(sum, product(i));
        return sum;
    }

    Vector one_where(Predicate predicate) {
        return each([&](u32 i) {
            const Value mask = block.compare(predicate, a[i], b[i]);
            // The mask keeps or clears the bits of 1.0. Neither predicate holds for a NaN, so that
            // gives 0.
            return block.make(Op::bit_and, mask, block.constant(1));
        });
    }

    Vector floor() {
        if (calls_helpers) return call_scratch_helper(Helper::floor, {a[x], a[y], a[z], a[w]});
        return each([&](u32 i) { return block.make(Op::floor, a[i]); });
    }

    Vector prepare_lighting() {
        const Value zero = block.constant(0);
        // Both flags are written whatever components the instruction names.
        block.write_variable(flag_variables + x, block.compare(Predicate::greater_equal, a[x], zero));
        block.write_variable(flag_variables + y, block.compare(Predicate::greater_equal, a[w], zero));
        if (calls_helpers) {
            const Vector clamped = call_scratch_helper(Helper::lit, {a[x], a[y], a[w]});
            return {clamped[0], clamped[1], zero, clamped[2]};
        }
        // The order of operands decides what a NaN does: `max` and `min` give their second one
        // when the comparison fails. A NaN in y therefore stays a NaN, while one in x or w becomes
        // zero.
        const Value raised = block.make(Op::max, block.constant(-specular_exponent_limit), a[y]);
        return {block.make(Op::max, a[x], zero),
                block.make(Op::min, block.constant(specular_exponent_limit), raised), zero,
                block.make(Op::max, a[w], zero)};
    }

    Vector call_scratch_helper(Helper helper, std::initializer_list<Value> operands) {
        u32 slot = 0;
        for (const Value operand : operands)
            block.make({Op::to_scratch, slot++, {operand, no_value, no_value}});
        block.make({Op::call, static_cast<u32>(helper)});
        // Read at once, because the next helper's operands go into the same slots.
        return each([&](u32 i) { return block.make({Op::from_scratch, i}); });
    }

    void set_addresses() {
        for (const u32 i : {x, y})
            if (instruction.writes(i)) block.write_variable(address_variables + i, saturated(a[i]));
    }

    /// The processor gives the smallest integer for every value that does not fit. Inverted, that is the
    /// greatest.
    Value saturated(Value value) {
        // 3e9 truncates to 0x80000000 and is inverted to 0x7FFFFFFF; -3e9 keeps 0x80000000. A NaN
        // is not ordered with itself, so the last mask makes it 0.
        const Value too_great = block.compare(Predicate::greater_equal, value, block.constant(0x1p31f));
        const Value integers = block.make(Op::bit_xor, block.make(Op::truncate, value), too_great);
        return block.make(Op::bit_and, integers, block.compare(Predicate::ordered, value, value));
    }

    void set_flags() {
        using enum Predicate;
        // In the order of `Comparison`.
        static constexpr Predicate predicates[] = {equal,      not_equal, less,
                                                   less_equal, greater,   greater_equal};
        for (const u32 i : {x, y}) {
            const Comparison comparison = instruction.comparison(i);
            block.write_variable(
                flag_variables + i,
                comparison == Comparison::always
                    ? block.all_lanes()
                    : block.compare(predicates[static_cast<size_t>(comparison)], a[i], b[i]));
        }
    }

    BlockBuilder& block;
    const DecodedInstruction& instruction;
    const bool calls_helpers;
    // Declared after the members that `fetch` uses, and in this order, because `b` and `c` may
    // copy `a` during construction.
    const Vector a, b, c;
};

} // namespace

void jit_emit_instruction(BlockBuilder& block, const DecodedInstruction& instruction, CompileMode mode) {
    // The test precedes the emitter because constructing one already adds nodes for the operands.
    if (!is_flow(instruction.opcode) && instruction.opcode != PicaOpcode::Unknown)
        InstructionEmitter(block, instruction, mode).emit();
}

} // namespace gpu::jit
