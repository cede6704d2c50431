// ARM loads and stores of one value or one pair. The addressing mode is a template argument, as the decode
// table knows it. Every address is computed before any register changes.
#pragma once

#include "cpu/alu.h"

namespace cpu {

/// The P, U and W bits.
struct Indexing {
    bool before;
    bool up;
    bool writes_back;
};

constexpr Indexing indexing_of(u32 opcode) {
    return {bit(opcode, 24), bit(opcode, 23), !bit(opcode, 24) || bit(opcode, 21)};
}

using OffsetReader = u32 (*)(const Cpu&, u32 opcode);

inline u32 immediate_offset(const Cpu&, u32 opcode) {
    return bits(opcode, 0, 12);
}
inline u32 split_immediate_offset(const Cpu&, u32 opcode) {
    return bits(opcode, 8, 4) << 4 | bits(opcode, 0, 4);
}
inline u32 register_offset(const Cpu& cpu, u32 opcode) {
    return cpu.r[register_at(opcode, 0)];
}

template <Shift kind> inline u32 shifted_offset(const Cpu& cpu, u32 opcode) {
    return shift_by_immediate<kind>(register_offset(cpu, opcode), bits(opcode, 7, 5), cpu.cpsr.c).value;
}

template <Indexing indexing, OffsetReader read_offset> struct Addressing {
    Addressing(const Cpu& cpu, u32 opcode) : rn(register_at(opcode, 16)) {
        const u32 offset = read_offset(cpu, opcode);
        new_base = indexing.up ? cpu.r[rn] + offset : cpu.r[rn] - offset;
        address = indexing.before ? new_base : cpu.r[rn];
    }

    void write_back(Cpu& cpu) const {
        if constexpr (indexing.writes_back) {
            write_register(cpu, rn, new_base);
        }
    }

    u32 rn;
    u32 new_base;
    u32 address;
};

/// LDR and LDRB may change the instruction set and STR and STRB read r15 late; the instructions for other
/// types do neither.
template <class T> inline constexpr bool is_word_or_byte = std::is_same_v<T, u32> || std::is_same_v<T, u8>;

/// The base is written back first, so the loaded value wins when both are one register.
template <class T, class At> void arm_load(Cpu& cpu, u32 opcode, memory::Memory& memory) {
    const At at(cpu, opcode);
    at.write_back(cpu);
    const u32 value = load<T>(memory, at.address);
    if constexpr (is_word_or_byte<T>) {
        write_register_exchanging(cpu, register_at(opcode, 12), value);
    } else {
        write_register(cpu, register_at(opcode, 12), value);
    }
}

template <class T, class At> void arm_store(Cpu& cpu, u32 opcode, memory::Memory& memory) {
    const At at(cpu, opcode);
    const u32 rd = register_at(opcode, 12);
    const u32 value = is_word_or_byte<T> ? read_register_late(cpu, rd) : cpu.r[rd];
    at.write_back(cpu);
    store<T>(memory, at.address, value);
}

inline void load_pair(Cpu& cpu, u32 first, memory::Memory& memory, u32 address) {
    cpu.r[first] = load<u32>(memory, address);
    write_register(cpu, first + 1, load<u32>(memory, address + 4));
}

inline void store_pair(const Cpu& cpu, u32 first, memory::Memory& memory, u32 address) {
    store<u32>(memory, address, cpu.r[first]);
    store<u32>(memory, address + 4, cpu.r[first + 1]);
}

template <bool loads, class At>
void arm_pair_transfer(Cpu& cpu, u32 opcode, memory::Memory& memory, StepEvent& event) {
    const u32 rd = register_at(opcode, 12);
    if (rd == reg_pc) {
        return undefined_instruction(cpu, opcode, event);
    }
    const At at(cpu, opcode);
    if constexpr (loads) {
        at.write_back(cpu);
        load_pair(cpu, rd, memory, at.address);
    } else {
        store_pair(cpu, rd, memory, at.address);
        at.write_back(cpu);
    }
}

} // namespace cpu
