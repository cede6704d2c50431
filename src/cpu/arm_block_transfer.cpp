// LDM and STM, with the forms that reach the user registers or return from an exception.
#include "cpu/arm.h"
#include "cpu/instruction.h"
#include "cpu/register_list.h"

namespace cpu {

namespace {

struct BlockTransfer {
    BlockTransfer(const Cpu& cpu, u32 opcode)
        : list(opcode), rn(register_at(opcode, 16)), writes_back(bit(opcode, 21)),
          privileged(bit(opcode, 22)) {
        u32 size = list.size_in_bytes();
        // An empty list transfers r15 alone, yet moves the base by `empty_list_size` and not by
        // the four bytes of one register.
        if (list.empty()) [[unlikely]] {
            list = RegisterList(1u << reg_pc);
            size = RegisterList::empty_list_size;
        }
        const bool before = bit(opcode, 24);
        const bool up = bit(opcode, 23);
        new_base = up ? cpu.r[rn] + size : cpu.r[rn] - size;
        // The lowest address of the transfer. With a base of 0x1000 and three registers, increment
        // after starts at 0x1000, increment before at 0x1004, decrement after at 0xFF8 and
        // decrement before at 0xFF4.
        address = (up ? cpu.r[rn] : new_base) + (before == up ? 4 : 0);
    }

    /// Whichever way the base moves, the registers lie in ascending order.
    u32 next_address() {
        address += 4;
        return address - 4;
    }

    RegisterList list;
    u32 rn;
    bool writes_back;
    /// The S bit.
    bool privileged;
    u32 new_base;
    u32 address;
};

/// Where User mode's register lies while the current mode runs.
u32& user_register(Cpu& cpu, u32 index) {
    const Mode mode = cpu.cpsr.mode;
    // Fiq mode has its own r8 to r12 as well as sp and lr; the other exception modes replace only
    // sp and lr. System mode shares all of User's registers.
    if (mode == Mode::Fiq && index >= first_fiq_register && index < reg_sp) {
        return cpu.user_r8_r12[index - first_fiq_register];
    }
    if (mode != Mode::User && mode != Mode::System && (index == reg_sp || index == reg_lr)) {
        return index == reg_sp ? cpu.banked_sp_lr[user_bank].sp : cpu.banked_sp_lr[user_bank].lr;
    }
    return cpu.r[index];
}

u32 stored_value(Cpu& cpu, const BlockTransfer& block, u32 index) {
    if (block.privileged && index != reg_pc) [[unlikely]] {
        return user_register(cpu, index);
    }
    // A base that is written back is stored with its old value if it is the lowest register in the
    // list, else with the new one. From 0x1000, STMIA r1!, {r0, r1} stores 0x1008 for r1, but {r1,
    // r2} stores 0x1000.
    if (index == block.rn && block.writes_back && index != *block.list.begin() && index != reg_pc)
        [[unlikely]] {
        return block.new_base;
    }
    return read_register_late(cpu, index);
}

} // namespace

void arm_load_multiple(Cpu& cpu, u32 opcode, memory::Memory& memory) {
    BlockTransfer block(cpu, opcode);
    // If the list contains the base, the loaded value wins and there is no write-back.
    if (block.writes_back && !block.list.contains(block.rn)) {
        write_register(cpu, block.rn, block.new_base);
    }
    const bool loads_pc = block.list.contains(reg_pc);
    // The S bit has two meanings: with r15 in the list it asks for a return from an exception,
    // without it for User mode's registers.
    const bool to_user_registers = block.privileged && !loads_pc;
    for (const u32 index : block.list) {
        (to_user_registers ? user_register(cpu, index) : cpu.r[index]) =
            load<u32>(memory, block.next_address());
    }
    if (loads_pc) {
        // Only after the loop, since the loaded values belong in the registers of the mode that
        // ran the instruction.
        if (block.privileged) [[unlikely]] {
            restore_cpsr(cpu);
        }
        branch_exchange(cpu, cpu.r[reg_pc]);
    }
}

void arm_store_multiple(Cpu& cpu, u32 opcode, memory::Memory& memory) {
    BlockTransfer block(cpu, opcode);
    for (const u32 index : block.list) {
        store<u32>(memory, block.next_address(), stored_value(cpu, block, index));
    }
    // Must follow the loop: a base that is first in the list is read from `cpu.r`, which still has
    // to hold the old value.
    if (block.writes_back) {
        write_register(cpu, block.rn, block.new_base);
    }
}

} // namespace cpu
