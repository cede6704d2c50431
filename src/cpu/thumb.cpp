// The 16-bit Thumb instructions and their decode table.
#include <utility>

#include "cpu/alu.h"
#include "cpu/dispatch.h"
#include "cpu/register_list.h"

namespace cpu {

namespace {

/// One of r0 to r7, named by the three bits from `low`.
u32& low_register(Cpu& cpu, u32 opcode, u32 low) {
    return cpu.r[bits(opcode, low, 3)];
}

u32 imm5(u32 opcode) {
    return bits(opcode, 6, 5);
}
u32 imm8(u32 opcode) {
    return bits(opcode, 0, 8);
}
// The base for pc-relative addresses. For an instruction at 0x1002, r15 reads 0x1006 and the base
// is 0x1004.
u32 word_aligned_pc(const Cpu& cpu) {
    return cpu.r[reg_pc] & ~3u;
}
// During a step r15 is the instruction's address plus 4, so this is the address plus 2. It must be
// read before a branch overwrites r15.
u32 next_instruction(const Cpu& cpu) {
    return cpu.r[reg_pc] - 2;
}

/// Thumb arithmetic on the low registers always sets the flags.
template <AluOp op> void operate(Cpu& cpu, u32& destination, u32 first, u32 second) {
    // No shift takes place, so the carry that goes with the operand is the present C flag. The
    // operands are passed by value, so `destination` may be one of their registers.
    const u32 result = alu<op, true>(cpu.cpsr, first, {second, cpu.cpsr.c});
    if constexpr (writes_result(op)) {
        destination = result;
    }
}

void write_shifted(Cpu& cpu, u32 opcode, Shifted shifted) {
    low_register(cpu, opcode, 0) = logical<true>(cpu.cpsr, shifted.value, shifted.carry);
}

// The amount goes on as encoded, 0 to 31; what 0 means for each kind is left to
// `shift_by_immediate`.
template <Shift kind> void shift_immediate(Cpu& cpu, u32 opcode) {
    write_shifted(cpu, opcode,
                  shift_by_immediate<kind>(low_register(cpu, opcode, 3), imm5(opcode), cpu.cpsr.c));
}

// The register in bits 2-0 is both the value and the destination. The low byte of the other gives
// the amount, so 0x101 shifts by 1 and amounts up to 255 occur.
template <Shift kind> void shift_register(Cpu& cpu, u32 opcode) {
    write_shifted(cpu, opcode,
                  shift<kind>(low_register(cpu, opcode, 0), low_register(cpu, opcode, 3) & 0xFF, cpu.cpsr.c));
}

// Bits 8-6 are either a number from 0 to 7 or a register. 0x1C48 has 1 in that field and is r0 =
// r1 + 1.
template <AluOp op, bool immediate> void add_subtract(Cpu& cpu, u32 opcode) {
    const u32 operand = immediate ? bits(opcode, 6, 3) : low_register(cpu, opcode, 6);
    operate<op>(cpu, low_register(cpu, opcode, 0), low_register(cpu, opcode, 3), operand);
}

template <AluOp op> void thumb_immediate_op(Cpu& cpu, u32 opcode) {
    u32& rd = low_register(cpu, opcode, 8);
    operate<op>(cpu, rd, rd, imm8(opcode));
}

template <AluOp op> void thumb_alu_op(Cpu& cpu, u32 opcode) {
    u32& rd = low_register(cpu, opcode, 0);
    operate<op>(cpu, rd, rd, low_register(cpu, opcode, 3));
}

// Done as a real subtraction from 0, so that the flags are those of one.
void negate(Cpu& cpu, u32 opcode) {
    operate<AluOp::Sub>(cpu, low_register(cpu, opcode, 0), 0, low_register(cpu, opcode, 3));
}

void multiply(Cpu& cpu, u32 opcode) {
    u32& rd = low_register(cpu, opcode, 0);
    // The low 32 bits of the product are the same for signed and unsigned factors.
    rd *= low_register(cpu, opcode, 3);
    set_nz(cpu.cpsr, rd);
}

/// Of ADD, CMP and MOV on all sixteen registers, only CMP sets the flags.
template <AluOp op> void thumb_high_register_op(Cpu& cpu, u32 opcode) {
    // The register's top bit is apart from the other three, in bit 7. In 0x4685 that bit is 1 and
    // the low three are 5, which makes r13; the source, in bits 6-3, is r0.
    const u32 rd = bits(opcode, 7, 1) << 3 | bits(opcode, 0, 3);
    const u32 result =
        alu<op, !writes_result(op)>(cpu.cpsr, cpu.r[rd], {cpu.r[register_at(opcode, 3)], false});
    if constexpr (writes_result(op)) {
        // A write to r15 must go through a branch, or the step would move r15 on to the next
        // instruction. Bit 0 of the result is dropped and the state stays Thumb, unlike in `bx`.
        if (rd == reg_pc) [[unlikely]] {
            branch_thumb(cpu, result);
        } else {
            cpu.r[rd] = result;
        }
    }
}

/// The extensions and reversals.
template <u32 (*change)(u32)> void rearrange(Cpu& cpu, u32 opcode) {
    low_register(cpu, opcode, 0) = change(low_register(cpu, opcode, 3));
}

template <bool from_sp> void generate_address(Cpu& cpu, u32 opcode) {
    // The offset counts words, so it reaches 1020 bytes above the base. The flags are untouched.
    low_register(cpu, opcode, 8) = (from_sp ? cpu.r[reg_sp] : word_aligned_pc(cpu)) + 4 * imm8(opcode);
}

void adjust_sp(Cpu& cpu, u32 opcode) {
    const u32 amount = 4 * bits(opcode, 0, 7);
    // Bit 7 is the sign. `0 - amount` wraps, and adding it subtracts: 0xB082 has the bit set and a
    // count of 2, so sp goes down by 8.
    cpu.r[reg_sp] += bit(opcode, 7) ? 0 - amount : amount;
}

// `address` is a value worked out beforehand, so a load may overwrite the register that it was
// computed from.
template <class T, bool loads> void transfer(u32& rd, memory::Memory& memory, u32 address) {
    if constexpr (loads) {
        rd = load<T>(memory, address);
    } else {
        store<T>(memory, address, rd);
    }
}

// For loads the signedness of `T` chooses between sign and zero extension.
template <class T, bool loads> void register_offset(Cpu& cpu, u32 opcode, memory::Memory& memory) {
    transfer<T, loads>(low_register(cpu, opcode, 0), memory,
                       low_register(cpu, opcode, 3) + low_register(cpu, opcode, 6));
}

template <class T, bool loads> void immediate_offset(Cpu& cpu, u32 opcode, memory::Memory& memory) {
    // The offset counts units of the transfer's size: the largest field, 31, reaches 124 bytes for
    // words, 62 for halfwords and 31 for bytes.
    transfer<T, loads>(low_register(cpu, opcode, 0), memory,
                       low_register(cpu, opcode, 3) + imm5(opcode) * u32{sizeof(T)});
}

template <bool loads> void sp_relative(Cpu& cpu, u32 opcode, memory::Memory& memory) {
    transfer<u32, loads>(low_register(cpu, opcode, 8), memory, cpu.r[reg_sp] + 4 * imm8(opcode));
}

void load_literal(Cpu& cpu, u32 opcode, memory::Memory& memory) {
    low_register(cpu, opcode, 8) = load<u32>(memory, word_aligned_pc(cpu) + 4 * imm8(opcode));
}

// The lowest register goes with the lowest address. The base register is left to the callers, and
// so is r15: a load into it here is a plain write, not yet a branch.
template <bool loads> void transfer_list(Cpu& cpu, RegisterList list, memory::Memory& memory, u32 address) {
    for (const u32 index : list) {
        transfer<u32, loads>(cpu.r[index], memory, address);
        address += 4;
    }
}

void push(Cpu& cpu, u32 opcode, memory::Memory& memory) {
    // Bit 8 adds lr, which gets the highest address as the highest register in the list.
    const RegisterList list(imm8(opcode) | bits(opcode, 8, 1) << reg_lr);
    // sp moves down by the whole size first because the transfer goes upwards. With sp at 0x1000,
    // 0xB510 pushes r4 and lr: sp becomes 0xFF8, r4 lands there and lr at 0xFFC.
    cpu.r[reg_sp] -= list.size_in_bytes();
    transfer_list<false>(cpu, list, memory, cpu.r[reg_sp]);
}

void pop(Cpu& cpu, u32 opcode, memory::Memory& memory) {
    // The mirror of `push`, except that bit 8 stands for r15 here, so a pushed lr can be popped as
    // the return address.
    const RegisterList list(imm8(opcode) | bits(opcode, 8, 1) << reg_pc);
    transfer_list<true>(cpu, list, memory, cpu.r[reg_sp]);
    cpu.r[reg_sp] += list.size_in_bytes();
    // r15 holds the loaded word as it was in memory. The branch takes the instruction set from bit
    // 0, aligns the address and sets `branched`, without which the step would replace r15.
    if (list.contains(reg_pc)) {
        branch_exchange(cpu, cpu.r[reg_pc]);
    }
}

// LDMIA, STMIA
template <bool loads> void transfer_multiple(Cpu& cpu, u32 opcode, memory::Memory& memory) {
    const RegisterList list(imm8(opcode));
    const u32 rb = bits(opcode, 8, 3);
    // The address is a copy of the base, so loading the base register midway does not disturb the
    // rest of the transfer.
    transfer_list<loads>(cpu, list, memory, cpu.r[rb]);
    // A load that names its base keeps the loaded value instead of the advanced address. A store
    // has already written the base's old value by now, as the update comes last. An empty list
    // transfers nothing but still moves the base by 64.
    if (!loads || !list.contains(rb)) {
        cpu.r[rb] += list.empty() ? RegisterList::empty_list_size : list.size_in_bytes();
    }
}

template <u32 condition> void thumb_conditional_branch(Cpu& cpu, u32 opcode) {
    const Psr& psr = cpu.cpsr;
    if (condition_holds(condition, psr.n, psr.z, psr.c, psr.v)) {
        // The offset counts halfwords from the instruction's address plus 4. A field of 0xFE is
        // -2, thus -4 bytes: a branch to itself.
        branch_thumb(cpu, cpu.r[reg_pc] + 2 * signed_field(opcode, 0, 8));
    }
}

void branch(Cpu& cpu, u32 opcode) {
    // Eleven signed bits reach from 2048 bytes below r15 to 2046 above it.
    branch_thumb(cpu, cpu.r[reg_pc] + 2 * signed_field(opcode, 0, 11));
}

void bx(Cpu& cpu, u32 opcode) {
    // All sixteen registers can be named. r15 itself reads as an even address, so it switches to
    // ARM state.
    branch_exchange(cpu, cpu.r[register_at(opcode, 3)]);
}

/// The target is taken before the link register is written, as it may come from there.
void call(Cpu& cpu, u32 target) {
    // Bit 0 marks the return address as Thumb code, so that a `bx` to lr comes back in the right
    // state. This has to precede the branch, which changes r15.
    cpu.r[reg_lr] = next_instruction(cpu) | 1;
    branch_exchange(cpu, target);
}

void blx_register(Cpu& cpu, u32 opcode) {
    call(cpu, cpu.r[register_at(opcode, 3)]);
}

// Leaves the upper part of the target in lr, where the second half picks it up. Since lr is the
// only link between the two, they may run in separate steps, but lr must survive in between.
void call_first_half(Cpu& cpu, u32 opcode) {
    cpu.r[reg_lr] = cpu.r[reg_pc] + (signed_field(opcode, 0, 11) << 12);
}

template <bool to_thumb> void call_second_half(Cpu& cpu, u32 opcode) {
    // For 0xF000 at 0x1000 the first half leaves 0x1004 in lr. 0xF802 at 0x1002 adds 2 * 2 and
    // goes to 0x1008, and lr becomes 0x1005.
    const u32 target = cpu.r[reg_lr] + 2 * bits(opcode, 0, 11);
    // Bit 0 is replaced because `branch_exchange` reads the instruction set from it. On the way to
    // ARM code, bit 1 is cleared there too.
    call(cpu, (target & ~1u) | u32{to_thumb});
}

void svc(Cpu& cpu, u32 opcode, StepEvent& event) {
    // Puts r15 at the next instruction within the step itself, so that it is right for a caller of
    // `interpret_thumb` that handles the event at once.
    branch_thumb(cpu, next_instruction(cpu));
    event = {StepKind::Svc, imm8(opcode), 0};
}

void bkpt(Cpu& cpu, u32 opcode, StepEvent& event) {
    // Unlike `svc` this does not branch: the event carries the instruction's own address, and r15
    // is left for the caller to settle.
    event = {StepKind::Breakpoint, instruction_address(cpu), imm8(opcode)};
}

// The body is a template argument, so each instruction gets a handler of its own, which goes
// straight on to the next one.
template <auto body> constexpr InstructionHandler handler = handler_in<Thumb, body>;

constexpr InstructionHandler undefined = handler<undefined_instruction>;

using enum AluOp;
using enum Shift;

/// Indexed by bits 10-9.
constexpr InstructionHandler add_subtract_handlers[] = {
    handler<add_subtract<Add, false>>,
    handler<add_subtract<Sub, false>>,
    handler<add_subtract<Add, true>>,
    handler<add_subtract<Sub, true>>,
};

/// Indexed by bits 9-6.
constexpr InstructionHandler alu_handlers[] = {
    handler<thumb_alu_op<And>>,   handler<thumb_alu_op<Eor>>,
    handler<shift_register<lsl>>, handler<shift_register<lsr>>,
    handler<shift_register<asr>>, handler<thumb_alu_op<Adc>>,
    handler<thumb_alu_op<Sbc>>,   handler<shift_register<ror>>,
    handler<thumb_alu_op<Tst>>,   handler<negate>,
    handler<thumb_alu_op<Cmp>>,   handler<thumb_alu_op<Cmn>>,
    handler<thumb_alu_op<Orr>>,   handler<multiply>,
    handler<thumb_alu_op<Bic>>,   handler<thumb_alu_op<Mvn>>,
};

/// Indexed by bits 11-9.
constexpr InstructionHandler register_offset_handlers[] = {
    handler<register_offset<u32, false>>, handler<register_offset<u16, false>>,
    handler<register_offset<u8, false>>,  handler<register_offset<i8, true>>,
    handler<register_offset<u32, true>>,  handler<register_offset<u16, true>>,
    handler<register_offset<u8, true>>,   handler<register_offset<i16, true>>,
};

/// Both are indexed by bits 7-6.
constexpr InstructionHandler extend_handlers[] = {
    handler<rearrange<extend<i16>>>,
    handler<rearrange<extend<i8>>>,
    handler<rearrange<extend<u16>>>,
    handler<rearrange<extend<u8>>>,
};
// The third place has no instruction but must be filled to keep the fourth at index 3.
constexpr InstructionHandler reverse_handlers[] = {
    handler<rearrange<reverse_bytes>>,
    handler<rearrange<reverse_bytes_in_halves>>,
    undefined,
    handler<rearrange<reverse_signed_half>>,
};

/// Indexed by bits 11-8; the two numbers that are no condition hold UDF and SVC.
constexpr auto conditional_handlers = []<u32... condition>(std::integer_sequence<u32, condition...>) {
    // The pack fills places 0 to 13, so UDF falls on 14 and SVC on 15.
    return std::array<InstructionHandler, 16>{handler<thumb_conditional_branch<condition>>..., undefined,
                                              handler<svc>};
}
(std::make_integer_sequence<u32, condition_always>());

// clang-format off
constexpr InstructionHandler decode_high_register(u32 op) {
    switch (bits(op, 8, 2)) {
    case 0b00: return handler<thumb_high_register_op<Add>>;
    case 0b01: return handler<thumb_high_register_op<Cmp>>;
    case 0b10: return handler<thumb_high_register_op<Mov>>;
    // BX and BLX differ in bit 7 alone, which for the other three operations is the top bit of the
    // destination.
    default:   return bit(op, 7) ? handler<blx_register> : handler<bx>;
    }
}

constexpr InstructionHandler decode_miscellaneous(u32 op) {
    switch (bits(op, 8, 4)) {
    case 0b0000:              return handler<adjust_sp>;
    case 0b0010:              return extend_handlers[bits(op, 6, 2)];
    // Bit 8 belongs to the register list, not to the operation, hence two cases for `push` and
    // likewise for `pop`.
    case 0b0100: case 0b0101: return handler<push>;
    // SETEND therefore leaves `cpsr.e` as it was.
    case 0b0110:              return handler<no_effect>; // SETEND, CPS
    case 0b1010:              return reverse_handlers[bits(op, 6, 2)];
    case 0b1100: case 0b1101: return handler<pop>;
    case 0b1110:              return handler<bkpt>;
    case 0b1111:              return handler<no_effect>; // the hints
    default:                  return undefined;
    }
}

// `op` has zeros in bits 5-0, so a decision here or in the helpers may rest on bits 15-6 alone.
// Lower bits are for the bodies to read when they run.
constexpr InstructionHandler decode(u32 op) {
    switch (bits(op, 11, 5)) {
    case 0b00000:               return handler<shift_immediate<lsl>>;
    case 0b00001:               return handler<shift_immediate<lsr>>;
    case 0b00010:               return handler<shift_immediate<asr>>;
    case 0b00011:               return add_subtract_handlers[bits(op, 9, 2)];
    case 0b00100:               return handler<thumb_immediate_op<Mov>>;
    case 0b00101:               return handler<thumb_immediate_op<Cmp>>;
    case 0b00110:               return handler<thumb_immediate_op<Add>>;
    case 0b00111:               return handler<thumb_immediate_op<Sub>>;
    case 0b01000:               return bit(op, 10) ? decode_high_register(op) : alu_handlers[bits(op, 6, 4)];
    case 0b01001:               return handler<load_literal>;
    case 0b01010: case 0b01011: return register_offset_handlers[bits(op, 9, 3)];
    case 0b01100:               return handler<immediate_offset<u32, false>>;
    case 0b01101:               return handler<immediate_offset<u32, true>>;
    case 0b01110:               return handler<immediate_offset<u8, false>>;
    case 0b01111:               return handler<immediate_offset<u8, true>>;
    case 0b10000:               return handler<immediate_offset<u16, false>>;
    case 0b10001:               return handler<immediate_offset<u16, true>>;
    case 0b10010:               return handler<sp_relative<false>>;
    case 0b10011:               return handler<sp_relative<true>>;
    case 0b10100:               return handler<generate_address<false>>;
    case 0b10101:               return handler<generate_address<true>>;
    case 0b10110: case 0b10111: return decode_miscellaneous(op);
    case 0b11000:               return handler<transfer_multiple<false>>;
    case 0b11001:               return handler<transfer_multiple<true>>;
    case 0b11010: case 0b11011: return conditional_handlers[bits(op, 8, 4)];
    case 0b11100:               return handler<branch>;
    case 0b11101:               return handler<call_second_half<false>>;
    case 0b11110:               return handler<call_first_half>;
    // The one value left is 0b11111, the second half of BL, which stays in Thumb state.
    default:                    return handler<call_second_half<true>>;
    }
}
// clang-format on

} // namespace

constinit const std::array<InstructionHandler, 1024> thumb_handlers = [] {
    std::array<InstructionHandler, 1024> table{};
    for (u32 index = 0; index < table.size(); ++index) {
        // Undoes the `opcode >> 6` of `dispatch`. 0x4770, for example, looks up entry 0x11D, which
        // was decoded from 0x4740 and holds `bx`; the body then finds lr in bits 6-3 of the full
        // opcode.
        table[index] = decode(index << 6);
    }
    return table;
}();

} // namespace cpu
