// The ARMv6 media instructions: arithmetic on the halves and bytes of a register, saturation, packing,
// extension, reversal and the dual multiplies.
#include <cstdlib>
#include <optional>

#include "cpu/alu.h"
#include "cpu/arm.h"

namespace cpu {

namespace {

// Computes ARMv6 media results by splitting registers into lanes or halves, working in a wider
// type and packing the parts together again. The four arm_ functions are the entry points.
// Parallel sums are driven by a table and a LaneFormat, the pack and extend group returns an
// optional value that its caller writes, and the multiplies and USAD8 share ProductOperands. An
// encoding that turns out to be undefined is reported before any destination is written. Joining
// two halves drops whatever exceeds 16 bits, so a carry cannot pass from one half to another.
constexpr u32 join_halves(u32 high, u32 low) {
    return high << 16 | (low & 0xFFFF);
}

/// In the order of bits 21-20.
enum class LaneResult : u8 { undefined, wrapped, saturated, halved };

// What sets one parallel operation apart from the others. Signedness and the treatment of the
// result come from other opcode bits, so eight entries serve all the variants.
struct ParallelOperation {
    /// 0 where the encoding is undefined.
    u32 lane_bits;
    /// One bit for each lane that subtracts.
    u32 subtracting_lanes;
    // The halves of the second operand change places before the lanes are computed. ASX then gives
    // n.low - m.high in lane 0 and n.high + m.low in lane 1.
    bool exchanges_halves;
};

/// Indexed by bits 7-5.
constexpr ParallelOperation parallel_operations[] = {
    {16, 0b00, false},  // ADD16
    {16, 0b01, true},   // ASX
    {16, 0b10, true},   // SAX
    {16, 0b11, false},  // SUB16
    {8, 0b0000, false}, // ADD8
    {0, 0, false},      //
    {0, 0, false},      //
    {8, 0b1111, false}, // SUB8
};

// Lanes are numbered from the least significant end. Values are held in an i32, which has room for
// the exact sum or difference of two lanes of 8 or 16 bits.
struct LaneFormat {
    u32 width;
    bool is_signed;

    i32 read(u32 word, u32 lane) const {
        return static_cast<i32>(is_signed ? signed_field(word, lane * width, width)
                                          : bits(word, lane * width, width));
    }
    i32 lowest() const { return is_signed ? -(1 << (width - 1)) : 0; }
    // 8 bits give -128 to 127 when signed and 0 to 255 when unsigned.
    i32 highest() const { return lowest() + (1 << width) - 1; }

    // For a signed 8-bit lane, 100 + 100 = 200 becomes 0xC8 wrapped, 127 saturated and 100 halved.
    // Halving shifts the exact value, so the carry or the sign is not lost: -1 stays -1 and gives
    // 0xFF.
    u32 narrow(i32 exact, LaneResult how) const {
        const i32 value = how == LaneResult::saturated ? std::clamp(exact, lowest(), highest())
                          : how == LaneResult::halved  ? exact >> 1
                                                       : exact;
        return bits(static_cast<u32>(value), 0, width);
    }
};

/// The operand of SSAT, USAT and PKH. Shifting right by 31 gives the same bits as by 32.
u32 shifted_operand(u32 m, u32 opcode) {
    const u32 amount = bits(opcode, 7, 5);
    return bit(opcode, 6) ? static_cast<u32>(static_cast<i32>(m) >> (amount == 0 ? 31 : amount))
                          : m << amount;
}

// The signed range has one bit more than magnitude_bits, for the sign: 7 means -128 to 127 when
// signed but 0 to 127 when unsigned. The bound is an i64 because 1 << 31 does not fit in an i32.
u32 saturate_to_bits(Psr& psr, i32 value, u32 magnitude_bits, bool is_unsigned) {
    const i64 bound = i64{1} << magnitude_bits;
    return static_cast<u32>(saturate(psr, value, is_unsigned ? 0 : -bound, bound - 1));
}

// PKHBT, PKHTB, SSAT, USAT
u32 pack_or_saturate(Cpu& cpu, u32 opcode, u32 n, u32 m) {
    const u32 operand = shifted_operand(m, opcode);
    // Bits 22-20 are zero only for PKH. Its bit 6 picks the shift and also which half the shifted
    // operand supplies: the low half after a right shift, the high half after a left shift.
    if (bits(opcode, 20, 3) == 0) {
        return bit(opcode, 6) ? join_halves(n >> 16, operand) : join_halves(operand >> 16, n);
    }
    return saturate_to_bits(cpu.cpsr, static_cast<i32>(operand), bits(opcode, 16, 5), bit(opcode, 22));
}

// SSAT16, USAT16
u32 saturate_halves(Cpu& cpu, u32 opcode, u32 m) {
    const auto half = [&](bool top) {
        return saturate_to_bits(cpu.cpsr, signed_half(m, top), bits(opcode, 16, 4), bit(opcode, 22));
    };
    // Each half is limited separately, and either one can report saturation in the status
    // register.
    return join_halves(half(true), half(false));
}

// Extends bytes 0 and 2 of m. With no addend, the unsigned form turns 0x11223344 into 0x00220044.
template <class T> u32 extend_and_add_halves(u32 addend, u32 m) {
    return join_halves((addend >> 16) + extend<T>(m >> 16), addend + extend<T>(m));
}

// Each of the four GE bits chooses one byte: 0b0011 takes the low two bytes from n and the high
// two from m.
u32 select_bytes(u32 ge, u32 n, u32 m) {
    u32 from_n = 0;
    for (u32 byte = 0; byte < 4; ++byte) {
        from_n |= bit(ge, byte) ? 0xFFu << 8 * byte : 0;
    }
    return (n & from_n) | (m & ~from_n);
}

// Bits are taken from the bottom and pushed up by later ones, so bit 0 ends as bit 31.
u32 reverse_bits(u32 value) {
    u32 reversed = 0;
    for (u32 index = 0; index < 32; ++index) {
        reversed = reversed << 1 | bits(value, index, 1);
    }
    return reversed;
}

/// Nothing for an undefined encoding.
std::optional<u32> pack_saturate_reverse(Cpu& cpu, u32 opcode) {
    const u32 rn = register_at(opcode, 16);
    const u32 n = cpu.r[rn];
    const u32 m = cpu.r[register_at(opcode, 0)];
    // Bit 5 is clear for PKH, SSAT and USAT alone. They go first because part of their immediate
    // lies in bits that the switch below tests.
    if (!bit(opcode, 5)) {
        return pack_or_saturate(cpu, opcode, n, m);
    }
    // Rn = 15 marks the forms without addition, such as SXTB, so r15 itself must not be added.
    const u32 addend = rn == reg_pc ? 0 : n;
    // The field counts bytes, which gives rotations by 0, 8, 16 or 24.
    const u32 rotated = std::rotr(m, static_cast<int>(8 * bits(opcode, 10, 2)));
    // clang-format off
    switch (bits(opcode, 20, 3) << 3 | bits(opcode, 5, 3)) {
    // In these labels the digits before the mark are bits 22-20 and those after it bits 7-5.
    case 0b000'011: return extend_and_add_halves<i8>(addend, rotated); // SXTAB16, SXTB16
    case 0b010'011: return addend + extend<i8>(rotated);               // SXTAB, SXTB
    case 0b011'011: return addend + extend<i16>(rotated);              // SXTAH, SXTH
    case 0b100'011: return extend_and_add_halves<u8>(addend, rotated); // UXTAB16, UXTB16
    case 0b110'011: return addend + extend<u8>(rotated);               // UXTAB, UXTB
    case 0b111'011: return addend + extend<u16>(rotated);              // UXTAH, UXTH
    case 0b010'001:                                                    // SSAT16
    case 0b110'001: return saturate_halves(cpu, opcode, m);            // USAT16
    case 0b000'101: return select_bytes(cpu.cpsr.ge, n, m);            // SEL
    case 0b011'001: return reverse_bytes(m);                           // REV
    case 0b011'101: return reverse_bytes_in_halves(m);                 // REV16
    case 0b111'101: return reverse_signed_half(m);                     // REVSH
    case 0b111'001: return reverse_bits(m);                            // RBIT
    default:        return std::nullopt;
    }
    // clang-format on
}

/// The multiplies and USAD8 have their destination where the other media instructions have Rn.
struct ProductOperands {
    // Ra = 15 stands for no addend, which makes SMUAD out of SMLAD and USAD8 out of USADA8. The
    // registers are read here, before any result is written, so the destination may also be an
    // operand.
    ProductOperands(const Cpu& cpu, u32 opcode)
        : rd(register_at(opcode, 16)), n(cpu.r[register_at(opcode, 0)]), m(cpu.r[register_at(opcode, 8)]),
          addend(register_at(opcode, 12) == reg_pc ? 0 : cpu.r[register_at(opcode, 12)]) {}

    u32 rd;
    u32 n;
    u32 m;
    u32 addend;
};

// Bit 5 crosses the halves of m. The sum needs 64 bits: with all halves at -32768 it is
// 0x80000000, one more than an i32 holds.
i64 dual_product(const ProductOperands& x, u32 opcode) {
    const bool exchanges = bit(opcode, 5);
    const i64 low = signed_half(x.n, false) * signed_half(x.m, exchanges);
    const i64 high = signed_half(x.n, true) * signed_half(x.m, !exchanges);
    return bit(opcode, 6) ? low - high : low + high;
}

// The addend is placed in the upper word and the product is added or subtracted in full, so a
// borrow from the low word counts. For 1 minus a product of 1 the upper word is 0; with rounding
// it is 1.
u32 most_significant_word(const ProductOperands& x, u32 opcode) {
    const u64 product = static_cast<u64>(i64{static_cast<i32>(x.n)} * static_cast<i32>(x.m));
    const u64 addend = u64{x.addend} << 32;
    const u64 rounding = bit(opcode, 5) ? 0x80000000 : 0;
    return static_cast<u32>(((bit(opcode, 6) ? addend - product : addend + product) + rounding) >> 32);
}

} // namespace

void arm_parallel_add_sub(Cpu& cpu, u32 opcode, StepEvent& event) {
    const ParallelOperation operation = parallel_operations[bits(opcode, 5, 3)];
    const auto how = static_cast<LaneResult>(bits(opcode, 20, 2));
    // Either field can make the encoding undefined: an empty table entry or the value 00 in bits
    // 21-20.
    if (operation.lane_bits == 0 || how == LaneResult::undefined) {
        return undefined_instruction(cpu, opcode, event);
    }
    const LaneFormat format{operation.lane_bits, !bit(opcode, 22)};
    const u32 n = cpu.r[register_at(opcode, 16)];
    // Rotating by 16 swaps the halves.
    const u32 m = std::rotr(cpu.r[register_at(opcode, 0)], operation.exchanges_halves ? 16 : 0);
    const u32 lane_bytes = format.width / 8;

    u32 result = 0;
    u32 ge = 0;
    for (u32 lane = 0; lane < 4 / lane_bytes; ++lane) {
        const bool subtracts = bit(operation.subtracting_lanes, lane);
        const i32 exact = format.read(n, lane) + (subtracts ? -format.read(m, lane) : format.read(m, lane));
        result |= format.narrow(exact, how) << lane * format.width;
        // GE means a result of at least zero for signed lanes, no borrow for unsigned subtraction
        // and a carry for unsigned addition. It is judged on the exact value, before narrowing.
        if (format.is_signed || subtracts ? exact >= 0 : exact > format.highest()) {
            // GE has one bit per byte, so a 16-bit lane sets two: lane 1 sets 0b1100.
            ge |= ((1u << lane_bytes) - 1) << lane * lane_bytes;
        }
    }
    // The saturating and halving forms leave GE as it was, so a later SEL still sees the earlier
    // flags.
    if (how == LaneResult::wrapped) {
        cpu.cpsr.ge = static_cast<u8>(ge);
    }
    write_register(cpu, register_at(opcode, 12), result);
}

void arm_pack_saturate_reverse(Cpu& cpu, u32 opcode, StepEvent& event) {
    if (const std::optional<u32> result = pack_saturate_reverse(cpu, opcode)) {
        write_register(cpu, register_at(opcode, 12), *result);
    } else {
        undefined_instruction(cpu, opcode, event);
    }
}

void arm_signed_multiply_dual(Cpu& cpu, u32 opcode, StepEvent& event) {
    const ProductOperands x(cpu, opcode);
    switch (bits(opcode, 20, 3)) {
    case 0b000: // SMLAD, SMUAD, SMLSD, SMUSD
        // The total is formed in 64 bits, so that wrap_setting_q can tell whether it fits in 32.
        return write_register(cpu, x.rd,
                              wrap_setting_q(cpu.cpsr, dual_product(x, opcode) + static_cast<i32>(x.addend)));
    case 0b100: // SMLALD, SMLSLD
        // The accumulator is a register pair, so x.addend is not used here. Casting a negative
        // product to u64 still adds correctly modulo 2^64.
        return write_long(cpu, opcode, read_long(cpu, opcode) + static_cast<u64>(dual_product(x, opcode)));
    case 0b101: // SMMLA, SMMUL, SMMLS
        return write_register(cpu, x.rd, most_significant_word(x, opcode));
    default: return undefined_instruction(cpu, opcode, event);
    }
}

// USAD8, USADA8
void arm_sum_absolute_differences(Cpu& cpu, u32 opcode) {
    const ProductOperands x(cpu, opcode);
    constexpr LaneFormat bytes{8, false};
    u32 sum = x.addend;
    for (u32 lane = 0; lane < 4; ++lane) {
        // The lanes are read as unsigned, so a difference lies between -255 and 255 and the four
        // together add at most 1020.
        sum += static_cast<u32>(std::abs(bytes.read(x.n, lane) - bytes.read(x.m, lane)));
    }
    write_register(cpu, x.rd, sum);
}

} // namespace cpu
