// The batch shader's arithmetic, written once for vectors of any width and compiled once for each instruction
// set. A `Simd` names its vector types `Floats` and `Mask`, and supplies `sqrt` and `lane_bits`.
#pragma once

#include "base/bytes.h"
#include "base/sat.h"
#include "gpu/shader/arithmetic.h"
#include "gpu/shader/batch_state.h"

namespace gpu {

/// Works on as many lanes as a vector holds, from `first_lane` on.
template <class Simd, u32 first_lane> class BatchArithmetic {
public:
    // `aL` is a copy that stays fixed for the whole run, as no instruction handled here changes
    // it.
    BatchArithmetic(BatchState& registers, const BatchUniforms& uniform_rows, i32 loop_counter)
        : state(registers), uniforms(uniform_rows), aL(loop_counter) {}

    // Stops at the first instruction that `execute` refuses and returns the number done before it,
    // which may be less than the span's size.
    u32 run(std::span<const DecodedInstruction> instructions) {
        u32 done = 0;
        while (done < instructions.size() && execute(instructions[done])) ++done;
        return done;
    }

private:
    using Floats = typename Simd::Floats;
    using Mask = typename Simd::Mask;

    static constexpr u32 width = sizeof(Floats) / sizeof(f32);

    // One vector for each component, so a lane's four numbers lie in four different vectors.
    struct Value {
        Floats x, y, z, w;
    };

    // Operands are fetched only by the cases that use them, as not every opcode has three. They
    // are copies, and the result is complete before it is written, so an instruction may overwrite
    // its own source.
    bool execute(const DecodedInstruction& instruction) {
        const auto a = [&] { return fetch(instruction.src1); };
        const auto b = [&] { return fetch(instruction.src2); };
        const auto c = [&] { return fetch(instruction.src3); };
        const auto write = [&](const Value& result) { write_result(instruction, result); };

        using enum PicaOpcode;
        switch (instruction.opcode) {
        case Add: write(add(a(), b())); break;
        case Mul: write(products(a(), b())); break;
        case Mad:
        case MadI: write(add(products(a(), b()), c())); break;
        case Dp3: write(all(dot<3>(a(), b()))); break;
        case Dp4: write(all(dot<4>(a(), b()))); break;
        case Dph:
        // The first operand's w counts as 1: (1, 2, 3, 9) and (4, 5, 6, 7) give 4 + 10 + 18 + 7 =
        // 39.
        case DphI: write(all(dot<3>(a(), b()) + b().w)); break;
        case Dst:
        case DstI: write(distance_vector(a(), b())); break;
        case Ex2: write(all(lane_by_lane(a().x, shader_exp2))); break;
        case Lg2: write(all(lane_by_lane(a().x, shader_log2))); break;
        case LitP: write(prepare_lighting(a())); break;
        case Sge:
        case SgeI: write(each(a(), b(), [](Floats p, Floats q) { return one_where(p >= q); })); break;
        case Slt:
        case SltI: write(each(a(), b(), [](Floats p, Floats q) { return one_where(p < q); })); break;
        case Flr: write(floor(a())); break;
        // A comparison with NaN is false, so the second operand wins: the maximum of NaN and 1 is
        // 1, but of 1 and NaN is NaN. `Min` does the same, so swapping the operands would change
        // results.
        case Max: write(each(a(), b(), [](Floats p, Floats q) { return p > q ? p : q; })); break;
        case Min: write(each(a(), b(), [](Floats p, Floats q) { return p < q ? p : q; })); break;
        case Rcp: write(all(1 / a().x)); break;
        case Rsq: write(all(1 / Simd::sqrt(a().x))); break;
        case Mov: write(a()); break;
        case Mova: set_addresses(instruction, a()); break;
        case Cmp: compare(instruction, a(), b()); break;
        // Flow, emit and unknown opcodes end the run here and are left to the caller.
        default: return false;
        }
        return true;
    }

    Value fetch(const SourceOperand& operand) {
        const BatchRegister& source = source_register(operand);
        // Negation flips the sign bit alone, so it also works on zeros, infinities and NaNs: 1.5,
        // 0x3FC00000, becomes 0xBFC00000.
        const Mask sign = Mask{} + (operand.negate ? INT32_MIN : 0);
        const auto component = [&](unsigned i) {
            const f32* lanes = source[operand.swizzle[i]].lanes + first_lane;
            return std::bit_cast<Floats>(base::load<Mask>(reinterpret_cast<const u8*>(lanes)) ^ sign);
        };
        return {component(0), component(1), component(2), component(3)};
    }

    const BatchRegister& source_register(const SourceOperand& operand) {
        // Inputs and temporaries share one array below `first_uniform`; higher indices count
        // uniforms.
        if (operand.index < first_uniform) return state.sources[operand.index];
        const u32 number = operand.index - first_uniform;
        if (operand.relative == Relative::none) [[likely]]
            return uniforms[number];
        if (operand.relative == Relative::aL) return uniform_at(number, aL);
        // The address registers can differ in each lane, so the row must be put together lane by
        // lane, whereas `aL` is the same for all.
        return gather(number, operand.relative == Relative::a0x ? state.a0x : state.a0y);
    }

    // The sum is unsigned, so a negative one wraps to a huge number and ends at the zero row like
    // one that is too large. Uniform 5 with offset -2 reads row 3; with -6 it reads the zero row.
    const BatchRegister& uniform_at(u32 number, i32 offset) const {
        return uniforms[std::min(number + static_cast<u32>(offset), float_uniform_count)];
    }

    /// An instruction has at most one relative source, so one place for the result is enough.
    [[gnu::noinline, gnu::flatten]] const BatchRegister& gather(u32 number,
                                                                const std::array<i32, batch_lanes>& offsets) {
        for (u32 lane = first_lane; lane < first_lane + width; ++lane) {
            const BatchRegister& uniform = uniform_at(number, offsets[lane]);
            // A uniform has the same value in all its lanes, so lane 0 will do.
            for (unsigned i = 0; i < 4; ++i) gathered[i].lanes[lane] = uniform[i].lanes[0];
        }
        return gathered;
    }

    void write_result(const DecodedInstruction& instruction, const Value& result) {
        // Below `first_temporary` a destination means an output, though the same number as a
        // source means an input.
        BatchRegister& target = instruction.dest < first_temporary ? state.outputs[instruction.dest]
                                                                   : state.sources[instruction.dest];
        const DecodedInstruction masked{.mask = instruction.mask}; // a store could change the original
        // Components outside the mask keep their old values.
        const auto write = [&](unsigned i, Floats value) {
            if (masked.writes(i)) base::store(reinterpret_cast<u8*>(target[i].lanes + first_lane), value);
        };
        write(0, result.x);
        write(1, result.y);
        write(2, result.z);
        write(3, result.w);
    }

    static void set_flag(u32& flags, Mask holds) {
        // Replaces only this vector's bits: four lanes starting at lane 4 own 0xF0, and the other
        // four bits stay as they were.
        constexpr u32 own_lanes = ((1u << width) - 1) << first_lane;
        flags = (flags & ~own_lanes) | Simd::lane_bits(holds) << first_lane;
    }

    // x and y have a comparison each, and both flags are replaced every time.
    void compare(const DecodedInstruction& instruction, const Value& a, const Value& b) {
        set_flag(state.cmp_x, shader_compare(instruction.comparison(0), a.x, b.x));
        set_flag(state.cmp_y, shader_compare(instruction.comparison(1), a.y, b.y));
    }

    void set_addresses(const DecodedInstruction& instruction, const Value& a) {
        for (u32 lane = 0; lane < width; ++lane) {
            // A plain cast of a float outside the range of i32 would be undefined in C++, hence
            // `base::sat`.
            if (instruction.writes(0)) state.a0x[first_lane + lane] = base::sat<i32>(a.x[lane]);
            if (instruction.writes(1)) state.a0y[first_lane + lane] = base::sat<i32>(a.y[lane]);
        }
    }

    // With 9 in a.y and a.z and 1/3 in b.y and b.w this gives (1, 3, 9, 1/3): a constant, the
    // distance, its square and its inverse.
    static Value distance_vector(const Value& a, const Value& b) {
        return {splat(1), multiply(a.y, b.y), a.z, b.w};
    }

    // Sets both flags as well, whatever the destination mask says. A NaN in x or w becomes zero,
    // since it fails the test, while a NaN in y passes both limits and stays.
    Value prepare_lighting(const Value& a) {
        set_flag(state.cmp_x, a.x >= 0);
        set_flag(state.cmp_y, a.w >= 0);
        const Floats zero{}, limit = splat(specular_exponent_limit);
        return {a.x > 0 ? a.x : zero,
                a.y < -limit  ? -limit
                : a.y > limit ? limit
                              : a.y,
                zero, a.w > 0 ? a.w : zero};
    }

    /// Zero times infinity is zero here.
    static Floats multiply(Floats a, Floats b) {
        // A NaN product of two operands that are not NaN can only be zero times infinity; a NaN
        // that came in is passed on.
        const Floats product = a * b;
        return ((product != product) & (a == a) & (b == b)) ? Floats{} : product;
    }

    // `multiply` only differs where a plain product is NaN. That is rare, and shows in any sum with that
    // product.
    static Value products(const Value& a, const Value& b) {
        const Value plain = each(a, b, [](Floats p, Floats q) { return p * q; });
        // Infinities of opposite sign also make this sum NaN. That costs a second pass but gives
        // the same products.
        if (!any_nan((plain.x + plain.y) + (plain.z + plain.w))) [[likely]]
            return plain;
        return each(a, b, [](Floats p, Floats q) { return multiply(p, q); });
    }

    // For (0, 1, 1) and (infinity, 2, 3) the plain sum is NaN, and the second pass gives 0 + 2 + 3
    // = 5. Both passes add in the same order, so rounding does not depend on which one ran.
    template <unsigned terms> static Floats dot(const Value& a, const Value& b) {
        const auto sum_of = [&](auto product) {
            const Floats three = product(a.x, b.x) + product(a.y, b.y) + product(a.z, b.z);
            return terms == 3 ? three : three + product(a.w, b.w);
        };
        const Floats plain = sum_of([](Floats p, Floats q) { return p * q; });
        if (!any_nan(plain)) [[likely]]
            return plain;
        return sum_of([](Floats p, Floats q) { return multiply(p, q); });
    }

    static Value add(const Value& a, const Value& b) {
        return each(a, b, [](Floats p, Floats q) { return p + q; });
    }

    static Value floor(const Value& a) {
        return each(a, a, [](Floats p, Floats) {
            return lane_by_lane(p, [](f32 v) { return __builtin_floorf(v); });
        });
    }

    // Calls a scalar function for each lane, for operations that must give the same bits at any
    // vector width.
    static Floats lane_by_lane(Floats value, auto function) {
        for (u32 lane = 0; lane < width; ++lane) value[lane] = function(value[lane]);
        return value;
    }

    static Value each(const Value& a, const Value& b, auto operation) {
        return {operation(a.x, b.x), operation(a.y, b.y), operation(a.z, b.z), operation(a.w, b.w)};
    }

    static Value all(Floats value) { return {value, value, value, value}; }
    static Floats splat(f32 value) { return Floats{} + value; }
    static Floats one_where(Mask holds) { return holds ? splat(1) : Floats{}; }
    // NaN is the only value that differs from itself; one in any lane of the vector is enough.
    static bool any_nan(Floats value) { return Simd::lane_bits(value != value) != 0; }

    BatchState& state;
    const BatchUniforms& uniforms;
    const i32 aL;
    // Holds the last gathered row until the next `gather`; `fetch` copies out of it at once.
    BatchRegister gathered;
};

} // namespace gpu
