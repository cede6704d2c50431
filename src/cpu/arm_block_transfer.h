// LDM and STM, with the forms that reach the user registers or return from an exception.
#pragma once

#include "cpu/instruction.h"
#include "cpu/register_list.h"

namespace cpu {

/// The P, U, S and W bits.
struct BlockForm {
    // `arm_block_transfer` takes a whole `BlockForm` as a template argument, so the fields must
    // stay public and of types that allow this.
    bool before;
    bool up;
    bool privileged;
    bool writes_back;
};

constexpr BlockForm block_form_of(u32 opcode) {
    // The bits stand in the order of the fields. PUSH {r4, lr} is 0xE92D4010, whose bits 24 to 21
    // are 1001: before, downwards, not privileged, with write-back.
    return {bit(opcode, 24), bit(opcode, 23), bit(opcode, 22), bit(opcode, 21)};
}

struct BlockTransfer {
    // Copies what it needs from the base register, so later writes to `cpu.r` do not disturb the
    // addresses.
    BlockTransfer(const Cpu& cpu, u32 opcode, BlockForm form) : list(opcode), rn(register_at(opcode, 16)) {
        u32 size = list.size_in_bytes();
        if (list.empty()) [[unlikely]] {
            list = RegisterList(1u << reg_pc);
            size = RegisterList::empty_list_size;
        }
        new_base = form.up ? cpu.r[rn] + size : cpu.r[rn] - size;
        // One word is added when `before` equals `up`. With sp at 0x1000, PUSH {r4, lr} gets 0xFF8
        // as new base and as first address, so r4 goes to 0xFF8 and lr to 0xFFC. POP {r4, pc} then
        // starts at 0xFF8 and leaves sp at 0x1000.
        address = (form.up ? cpu.r[rn] : new_base) + (form.before == form.up ? 4 : 0);
    }

    /// Whichever way the base moves, the registers lie in ascending order.
    u32 next_address() {
        address += 4;
        return address - 4;
    }

    RegisterList list;
    u32 rn;
    u32 new_base;
    u32 address;
};

/// Where User mode's register lies while the current mode runs.
inline u32& user_register(Cpu& cpu, u32 index) {
    // The result is a reference because loads write through it and stores read through it. In Irq
    // mode, for example, index 13 leads to the saved User sp, while index 8 is still `cpu.r[8]`.
    const Mode mode = cpu.cpsr.mode;
    if (mode == Mode::Fiq && index >= first_fiq_register && index < reg_sp) {
        return cpu.user_r8_r12[index - first_fiq_register];
    }
    if (mode != Mode::User && mode != Mode::System && (index == reg_sp || index == reg_lr)) {
        return index == reg_sp ? cpu.banked_sp_lr[user_bank].sp : cpu.banked_sp_lr[user_bank].lr;
    }
    return cpu.r[index];
}

inline u32 stored_value(Cpu& cpu, const BlockTransfer& block, BlockForm form, u32 index) {
    // This test comes before the one for the base, so a privileged store gives User mode's value
    // even for a base that is written back. r15 has no banked copy and takes the ordinary way.
    if (form.privileged && index != reg_pc) [[unlikely]] {
        return user_register(cpu, index);
    }
    if (index == block.rn && form.writes_back && index != *block.list.begin() && index != reg_pc)
        [[unlikely]] {
        return block.new_base;
    }
    return read_register_late(cpu, index);
}

inline void load_multiple(Cpu& cpu, u32 opcode, memory::Memory& memory, BlockForm form) {
    BlockTransfer block(cpu, opcode, form);
    // The base can be written before the loads because `block` already holds the first address.
    if (form.writes_back && !block.list.contains(block.rn)) {
        write_register(cpu, block.rn, block.new_base);
    }
    const bool loads_pc = block.list.contains(reg_pc);
    const bool to_user_registers = form.privileged && !loads_pc;
    for (const u32 index : block.list) {
        (to_user_registers ? user_register(cpu, index) : cpu.r[index]) =
            load<u32>(memory, block.next_address());
    }
    if (loads_pc) {
        // The status is restored before the branch, so that the branch acts on the mode and state
        // being returned to.
        if (form.privileged) [[unlikely]] {
            restore_cpsr(cpu);
        }
        branch_exchange(cpu, cpu.r[reg_pc]);
    }
}

inline void store_multiple(Cpu& cpu, u32 opcode, memory::Memory& memory, BlockForm form) {
    BlockTransfer block(cpu, opcode, form);
    for (const u32 index : block.list) {
        store<u32>(memory, block.next_address(), stored_value(cpu, block, form, index));
    }
    // The base changes only now; inside the loop `stored_value` picks between the old base and
    // `new_base` for itself.
    if (form.writes_back) {
        write_register(cpu, block.rn, block.new_base);
    }
}

/// Every push and pop is one of these, so each form has its own function.
template <bool loads, BlockForm form> void arm_block_transfer(Cpu& cpu, u32 opcode, memory::Memory& memory) {
    // `form` is a constant here, so once the callee is inlined its tests of the four bits can be
    // settled at compile time.
    loads ? load_multiple(cpu, opcode, memory, form) : store_multiple(cpu, opcode, memory, form);
}

template <bool loads> void arm_privileged_block_transfer(Cpu& cpu, u32 opcode, memory::Memory& memory) {
    // Reads the four bits at run time instead, so one function for loads and one for stores cover
    // every addressing form.
    const BlockForm form = block_form_of(opcode);
    loads ? load_multiple(cpu, opcode, memory, form) : store_multiple(cpu, opcode, memory, form);
}

} // namespace cpu
