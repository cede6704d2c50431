// The VFPv2 unit: coprocessor 10 works on singles and 11 on doubles. It computes with the host's IEEE
// arithmetic, always rounding to nearest, and raises no exception flag.
#pragma once

#include "cpu/instruction.h"

namespace cpu {

constexpr u32 coprocessor_of(u32 opcode) {
    return bits(opcode, 8, 4);
}
constexpr bool is_for_vfp(u32 opcode) {
    return coprocessor_of(opcode) == 10 || coprocessor_of(opcode) == 11;
}
constexpr bool is_double_precision(u32 opcode) {
    return bit(opcode, 8);
}

/// Where an opcode names a register: four bits, and a fifth that only singles use.
struct VfpField {
    u32 low;
    u32 extra_bit;
};

inline constexpr VfpField field_d{12, 22};
inline constexpr VfpField field_n{16, 7};
inline constexpr VfpField field_m{0, 5};

/// The index in `Cpu::vfp` of a register's first word.
constexpr u32 vfp_index(u32 opcode, VfpField field, bool is_double) {
    return 2 * register_at(opcode, field.low) + (is_double ? 0 : bits(opcode, field.extra_bit, 1));
}

/// MRC and MCR for coprocessors 10 and 11.
void vfp_register_transfer(Cpu& cpu, u32 opcode);
/// LDC, STC, MCRR and MRRC; only a warning for other coprocessors.
void vfp_load_store(Cpu& cpu, u32 opcode, memory::Memory& memory);

/// VLDR and VSTR. Those of a single are the commonest of all VFP instructions, and take a shortcut.
template <bool loads, bool up> void vfp_single_transfer(Cpu& cpu, u32 opcode, memory::Memory& memory) {
    if (coprocessor_of(opcode) != 10) [[unlikely]] {
        return vfp_load_store(cpu, opcode, memory);
    }
    const u32 base = cpu.r[register_at(opcode, 16)];
    const u32 offset = 4 * bits(opcode, 0, 8);
    const u32 address = up ? base + offset : base - offset;
    u32& single = cpu.vfp[vfp_index(opcode, field_d, false)];
    if constexpr (loads) {
        single = load<u32>(memory, address);
    } else {
        store<u32>(memory, address, single);
    }
}

} // namespace cpu
