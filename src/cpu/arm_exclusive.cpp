// The atomic accesses: SWP, and LDREX and STREX with their monitor. There is one core, so only CLREX and
// a STREX that succeeds clear the monitor.
#include "cpu/arm.h"
#include "cpu/arm_single_transfer.h"

namespace cpu {

namespace {

/// Numbered as in the instruction's bits 22-21.
enum class Width : u8 { word, pair, byte, half };

// For example, 01 is the pair of LDREXD and 10 the byte of LDREXB.
Width width_of(u32 opcode) {
    return static_cast<Width>(bits(opcode, 21, 2));
}

// The load has to come first, or the old value would be lost.
template <class T> u32 exchange(memory::Memory& memory, u32 address, u32 value) {
    const u32 old_value = load<T>(memory, address);
    store<T>(memory, address, value);
    return old_value;
}

void store_register(const Cpu& cpu, u32 rt, Width width, memory::Memory& memory, u32 address) {
    switch (width) {
    case Width::word: return store<u32>(memory, address, cpu.r[rt]);
    // The pair is rt and the register after it, so callers must have refused r15.
    case Width::pair: return store_pair(cpu, rt, memory, address);
    case Width::byte: return store<u8>(memory, address, cpu.r[rt]);
    case Width::half: return store<u16>(memory, address, cpu.r[rt]);
    }
}

} // namespace

void arm_swap(Cpu& cpu, u32 opcode, memory::Memory& memory) {
    const u32 address = cpu.r[register_at(opcode, 16)];
    // Both operands are read before the destination is written, so it may be the same register as
    // either.
    const u32 value = cpu.r[register_at(opcode, 0)];
    const u32 old_value =
        bit(opcode, 22) ? exchange<u8>(memory, address, value) : exchange<u32>(memory, address, value);
    write_register(cpu, register_at(opcode, 12), old_value);
}

void arm_load_exclusive(Cpu& cpu, u32 opcode, memory::Memory& memory, StepEvent& event) {
    const u32 rt = register_at(opcode, 12);
    // The second register of the pair would be past r15. The test precedes the change to the
    // monitor, so an undefined encoding leaves it as it was.
    if (width_of(opcode) == Width::pair && rt == reg_pc) {
        return undefined_instruction(cpu, opcode, event);
    }
    const u32 address = cpu.r[register_at(opcode, 16)];
    // Replaces any earlier reservation. Only the address is kept, not the width.
    cpu.exclusive = address;
    switch (width_of(opcode)) {
    case Width::word: return write_register(cpu, rt, load<u32>(memory, address));
    case Width::pair: return load_pair(cpu, rt, memory, address);
    case Width::byte: return write_register(cpu, rt, load<u8>(memory, address));
    case Width::half: return write_register(cpu, rt, load<u16>(memory, address));
    }
}

void arm_store_exclusive(Cpu& cpu, u32 opcode, memory::Memory& memory, StepEvent& event) {
    // The value comes from bits 3-0, because bits 15-12 name the register that receives the
    // status.
    const u32 rt = register_at(opcode, 0);
    if (width_of(opcode) == Width::pair && rt == reg_pc) {
        return undefined_instruction(cpu, opcode, event);
    }
    const u32 address = cpu.r[register_at(opcode, 16)];
    // An empty monitor equals no address. After LDREX from 0x2000, a STREX to 0x2000 gives 0 and
    // clears the monitor, so a second one gives 1 and stores nothing.
    const bool succeeds = cpu.exclusive == address;
    if (succeeds) {
        store_register(cpu, rt, width_of(opcode), memory, address);
        cpu.exclusive.reset();
    }
    write_register(cpu, register_at(opcode, 12), succeeds ? 0 : 1);
}

} // namespace cpu
