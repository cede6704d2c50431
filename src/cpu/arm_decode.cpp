// Which function executes which ARM encoding, and the branches and traps, which are a line each.
#include <utility>

#include "cpu/arm.h"
#include "cpu/arm_block_transfer.h"
#include "cpu/arm_data.h"
#include "cpu/arm_single_transfer.h"
#include "cpu/dispatch.h"
#include "cpu/vfp.h"
#include "cpu/vfp_arithmetic.h"

namespace cpu {

namespace {

// Builds, at compile time, a table of 4096 handlers, one for each value of opcode bits 27-20 and
// 7-4. decode() splits on bits 27-25 and leaves the rest to the decode_ functions, which pick a
// function and its template arguments for `handler` to wrap. At run time arm_conditional tests the
// condition first and sends condition 1111 to decode_unconditional, which goes back to the table
// for coprocessor instructions. r15 reads as the instruction's own address plus 8, so the next
// instruction is at r15 - 4.
u32 return_address(const Cpu& cpu) {
    return cpu.r[reg_pc] - 4;
}
// The signed 24-bit field counts words from r15. In 0xEAFFFFFE it is -2, so the target is r15 - 8,
// which is the branch itself.
u32 branch_target(const Cpu& cpu, u32 opcode) {
    return cpu.r[reg_pc] + signed_field(opcode, 0, 24) * 4;
}

void branch(Cpu& cpu, u32 opcode) {
    branch_arm(cpu, branch_target(cpu, opcode));
}
void bx(Cpu& cpu, u32 opcode) {
    branch_exchange(cpu, cpu.r[register_at(opcode, 0)]);
}

void branch_with_link(Cpu& cpu, u32 opcode) {
    // Saved before the branch, because return_address works from the r15 that the branch replaces.
    cpu.r[reg_lr] = return_address(cpu);
    branch(cpu, opcode);
}

/// The link register is written last: it may be the register that holds the target.
void blx_register(Cpu& cpu, u32 opcode) {
    // Computed before bx replaces r15.
    const u32 link = return_address(cpu);
    bx(cpu, opcode);
    cpu.r[reg_lr] = link;
}

void blx_immediate(Cpu& cpu, u32 opcode) {
    cpu.r[reg_lr] = return_address(cpu);
    // Bit 24 adds a halfword, as Thumb code need not be word-aligned, and the lowest bit makes
    // branch_exchange choose Thumb. With r15 at 0x1008, a field of 1 and bit 24 set, it gets
    // 0x100F, for code at 0x100E.
    branch_exchange(cpu, (branch_target(cpu, opcode) + 2 * bits(opcode, 24, 1)) | 1);
}

void clz(Cpu& cpu, u32 opcode) {
    // std::countl_zero gives 32 for zero, as CLZ requires.
    write_register(cpu, register_at(opcode, 12),
                   static_cast<u32>(std::countl_zero(cpu.r[register_at(opcode, 0)])));
}

void svc(Cpu& cpu, u32 opcode, StepEvent& event) {
    // r15 moves on to the next instruction before the event is reported, so execution resumes
    // after the SVC.
    branch_arm(cpu, return_address(cpu));
    event = {StepKind::Svc, bits(opcode, 0, 24), 0};
}

void bkpt(Cpu& cpu, u32 opcode, StepEvent& event) {
    // Unlike svc, this leaves r15 alone and reports the instruction's own address. The immediate
    // is split: 0x123 in bits 19-8 and 4 in bits 3-0 give 0x1234.
    event = {StepKind::Breakpoint, instruction_address(cpu), bits(opcode, 8, 12) << 4 | bits(opcode, 0, 4)};
}

void clrex(Cpu& cpu, u32) {
    // With the monitor empty, a STREX fails until another LDREX sets it.
    cpu.exclusive.reset();
}

// The bodies differ in whether they take the memory, the event, both or neither; the wrapper gives
// them all one type, so that they fit in one table.
template <auto body> constexpr InstructionHandler handler = handler_in<Arm, body>;

// Below, `op` is an opcode of which only the bits that index the table are set: 27-20 and 7-4.

constexpr InstructionHandler undefined = handler<undefined_instruction>;

constexpr Shift shift_of(u32 op) {
    return static_cast<Shift>(bits(op, 5, 2));
}

/// The compare operations without their S bit, whose encodings other instructions have taken.
constexpr bool is_miscellaneous(u32 op) {
    // 0x01500000 is CMP with its S bit and does not match; 0x01400000, the same without S, does.
    return (op & 0x01900000) == 0x01000000;
}

template <u32 op, Operand form> constexpr InstructionHandler decode_data_processing() {
    // In the immediate form bits 6-5 belong to the constant, so reading a shift from them would
    // create needless variants of the same function.
    constexpr Shift kind = form == Operand::immediate ? Shift::ror : shift_of(op);
    return handler<arm_data_processing<static_cast<AluOp>(bits(op, 21, 4)), bit(op, 20), form, kind>>;
}

constexpr InstructionHandler decode_miscellaneous(u32 op) {
    switch (bits(op, 4, 4)) {
    case 0b0000: return bit(op, 21) ? handler<arm_write_status> : handler<arm_read_status>;
    // Bits 22-21 are 11 for CLZ and 01 for BX.
    case 0b0001: return bits(op, 21, 2) == 0b11 ? handler<clz> : handler<bx>;
    case 0b0011: return handler<blx_register>;
    case 0b0101: return handler<arm_saturating_add_sub>;
    case 0b0111: return handler<bkpt>;
    // With bit 7 set only 1000, 1010, 1100 and 1110 arrive here: decode_register_class has already
    // taken the values with both bits 7 and 4 set.
    default: return bit(op, 7) ? handler<arm_halfword_multiply> : undefined;
    }
}

constexpr InstructionHandler decode_multiply_or_swap(u32 op) {
    // Bit 24 separates the memory accesses from the multiplies that share the pattern 1001 in bits
    // 7-4.
    if (bit(op, 24)) {
        return !bit(op, 23)  ? handler<arm_swap>
               : bit(op, 20) ? handler<arm_load_exclusive>
                             : handler<arm_store_exclusive>;
    }
    switch (bits(op, 21, 3)) {
    case 0b000:
    case 0b001: return handler<arm_multiply>;
    case 0b010: return handler<arm_multiply_add_add_long>;
    case 0b011: return undefined;
    default: return handler<arm_multiply_long>;
    }
}

// Bits 6-5 are 01 for an unsigned halfword, 10 for a signed byte and 11 for a signed halfword.
// Signed stores would be pointless, so with bit 20 clear 10 and 11 mean a pair: 10 loads it,
// although the load bit is clear, and 11 stores it.
template <u32 op> constexpr InstructionHandler decode_extra_transfer() {
    using At = Addressing<indexing_of(op), bit(op, 22) ? &split_immediate_offset : &register_offset>;
    constexpr bool loads = bit(op, 20);
    if constexpr (bits(op, 5, 2) == 0b01) {
        return loads ? handler<arm_load<u16, At>> : handler<arm_store<u16, At>>;
    } else if constexpr (bits(op, 5, 2) == 0b10) {
        return loads ? handler<arm_load<i8, At>> : handler<arm_pair_transfer<true, At>>;
    } else {
        return loads ? handler<arm_load<i16, At>> : handler<arm_pair_transfer<false, At>>;
    }
}

// Bit 22 picks byte or word. The caller supplies the offset reader, as the kind of offset depends
// on bits that it has already examined.
template <u32 op, OffsetReader read_offset> constexpr InstructionHandler decode_single_transfer() {
    using At = Addressing<indexing_of(op), read_offset>;
    using T = std::conditional_t<bit(op, 22), u8, u32>;
    return bit(op, 20) ? handler<arm_load<T, At>> : handler<arm_store<T, At>>;
}

template <u32 op> constexpr InstructionHandler decode_block_transfer() {
    // `if constexpr` keeps arm_block_transfer from being instantiated for a privileged form.
    if constexpr (block_form_of(op).privileged) {
        return handler<arm_privileged_block_transfer<bit(op, 20)>>;
    } else {
        return handler<arm_block_transfer<bit(op, 20), block_form_of(op)>>;
    }
}

constexpr InstructionHandler decode_media(u32 op) {
    switch (bits(op, 23, 2)) {
    case 0b00: return handler<arm_parallel_add_sub>;
    case 0b01: return handler<arm_pack_saturate_reverse>;
    case 0b10: return handler<arm_signed_multiply_dual>;
    default:
        // Of this quarter, only the encoding with bits 22-20 and 7-5 all zero is defined.
        return bits(op, 20, 3) == 0 && bits(op, 5, 3) == 0 ? handler<arm_sum_absolute_differences>
                                                           : undefined;
    }
}

template <u32 op> constexpr InstructionHandler decode_coprocessor() {
    // The order matters: bit 4 must be ruled out before the opcode is read as a VFP operation. The
    // coprocessor number is in bits 11-8, outside the table index, so coprocessor_transfer has to
    // look at it when it runs.
    if constexpr (bit(op, 25) && bit(op, 4)) {
        return handler<coprocessor_transfer>;
    } else if constexpr (bit(op, 25) && vfp::is_defined(vfp::operation_of(op))) {
        return handler<vfp::data_processing<vfp::operation_of(op)>>;
    } else if constexpr (bit(op, 25)) {
        return undefined;
    } else if constexpr (bit(op, 24) && !bit(op, 21)) {
        // Bit 24 set and bit 21 clear mean one register at an offset without write-back; bit 20
        // gives the direction and bit 23 the sign of the offset.
        return handler<vfp_single_transfer<bit(op, 20), bit(op, 23)>>;
    } else {
        return handler<vfp_load_store>;
    }
}

template <u32 op> constexpr InstructionHandler decode_register_class() {
    // Must come first, because 1001 also has bits 7 and 4 set and would otherwise count as an
    // extra transfer. Both tests must precede is_miscellaneous, which matches SWP too.
    if constexpr (bits(op, 4, 4) == 0b1001) {
        return decode_multiply_or_swap(op);
    } else if constexpr (bit(op, 7) && bit(op, 4)) {
        return decode_extra_transfer<op>();
    } else if constexpr (is_miscellaneous(op)) {
        return decode_miscellaneous(op);
    } else {
        constexpr Operand form = bit(op, 4) ? Operand::shifted_by_register : Operand::shifted_by_immediate;
        return decode_data_processing<op, form>();
    }
}

template <u32 op> constexpr InstructionHandler decode() {
    constexpr u32 group = bits(op, 25, 3);
    if constexpr (group == 0b000) {
        return decode_register_class<op>();
    } else if constexpr (group == 0b001 && is_miscellaneous(op)) {
        return bit(op, 21) ? handler<arm_write_status> : undefined;
    } else if constexpr (group == 0b001) {
        return decode_data_processing<op, Operand::immediate>();
    } else if constexpr (group == 0b010) {
        return decode_single_transfer<op, immediate_offset>();
    } else if constexpr (group == 0b011) {
        // A register offset shifted by an immediate has bit 4 clear, which leaves the encodings
        // with bit 4 set to the media instructions.
        return bit(op, 4) ? decode_media(op) : decode_single_transfer<op, shifted_offset<shift_of(op)>>();
    } else if constexpr (group == 0b100) {
        return decode_block_transfer<op>();
    } else if constexpr (group == 0b101) {
        return bit(op, 24) ? handler<branch_with_link> : handler<branch>;
    } else {
        // Groups 110 and 111 both arrive here, and bit 24 means SVC only in 111.
        return group == 0b111 && bit(op, 24) ? handler<svc> : decode_coprocessor<op>();
    }
}

// Spreads each index back into opcode positions: bits 11-4 go to 27-20 and bits 3-0 to 7-4. BX LR,
// 0xE12FFF1E, has index 0x121, which becomes 0x01200010. A lookup must pack the bits in the same
// order.
template <u32... index> constexpr auto make_table(std::integer_sequence<u32, index...>) {
    return std::array<InstructionHandler, sizeof...(index)>{
        decode<(index >> 4) << 20 | (index & 0xF) << 4>()...};
}

/// Decodes the instructions that have no condition. They are few, so there is no table: this takes the whole
/// opcode.
InstructionHandler decode_unconditional(u32 opcode) {
    switch (bits(opcode, 25, 3)) {
    case 0b000:
        return bits(opcode, 20, 5) == 0b10000 ? handler<arm_change_processor_state> : handler<no_effect>;
    case 0b010:
    case 0b011:
        // The rest are preloads and barriers, which mean nothing on one core without caches.
        return (opcode & 0xFFF000F0) == 0xF5700010 ? handler<clrex> : handler<no_effect>;
    case 0b101: return handler<blx_immediate>;
    // The second forms of the coprocessor instructions do the same as the first forms. SVC has only one.
    case 0b110: return arm_handler_for(opcode);
    // With bit 24 left set, the table would answer with svc. Only the lookup sees the changed
    // opcode; the handler gets the original.
    case 0b111: return arm_handler_for(opcode & ~(1u << 24));
    default: return undefined;
    }
}

} // namespace

// constinit makes the build fail if the table could not be computed at compile time.
constinit const std::array<InstructionHandler, 4096> arm_handlers =
    make_table(std::make_integer_sequence<u32, 4096>());

[[gnu::noinline]] Place arm_conditional(Cpu& cpu, u32 opcode, Stretch& stretch, Place place) {
    const u32 condition = opcode >> 28;
    if (condition_passes(cpu.cpsr, condition)) [[likely]] {
        return arm_handler_for(opcode)(cpu, opcode, stretch, place);
    }
    // Tested only after condition_passes has refused, so ordinary instructions that pass do not
    // pay for it.
    if (condition == condition_unconditional) [[unlikely]] {
        return decode_unconditional(opcode)(cpu, opcode, stretch, place);
    }
    // A skipped instruction also goes through a handler, since the caller needs a Place back in
    // every case.
    return handler<no_effect>(cpu, opcode, stretch, place);
}

} // namespace cpu
