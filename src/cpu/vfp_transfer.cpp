// Moving values between the VFP's registers, the core's registers and memory.
#include "base/log/log.h"
#include "cpu/alu.h"
#include "cpu/vfp.h"

namespace cpu {

namespace {

constexpr base::Log vfp_log{"morvek_cpu::vfp"};

constexpr u32 fpsid_number = 0;
// These numbers come from bits 16 to 19 of VMRS and VMSR.
constexpr u32 fpscr_number = 1;
constexpr u32 fpexc_number = 8;
constexpr u32 fpsid = 0x41000000;

/// Register numbers wrap from the last word to the first.
u32& vfp_word(Cpu& cpu, u32 index) {
    // A multiple transfer can name up to 255 words and start at any register, so its index may
    // pass the end of the array.
    return cpu.vfp[index % cpu.vfp.size()];
}

bool moves_to_core(u32 opcode) {
    return bit(opcode, 20);
}

// `word` is a reference into the VFP registers, so bit 20 alone decides which side is overwritten.
void move_word(Cpu& cpu, u32 opcode, u32 core_index, u32& word) {
    if (moves_to_core(opcode)) {
        write_register(cpu, core_index, word);
    } else {
        word = cpu.r[core_index];
    }
}

// VMRS, VMSR
void move_system_register(Cpu& cpu, u32 opcode) {
    const u32 number = register_at(opcode, 16);
    const u32 rt = register_at(opcode, 12);
    // Only FPSCR and FPEXC have storage. Any other number leaves this null: a write to it is
    // dropped, and a read gives 0, or the constant for FPSID.
    u32* stored = number == fpscr_number ? &cpu.fpscr : number == fpexc_number ? &cpu.fpexc : nullptr;
    if (moves_to_core(opcode)) {
        write_register_or_flags(cpu, rt, stored != nullptr ? *stored : number == fpsid_number ? fpsid : 0);
    } else if (stored != nullptr) {
        *stored = cpu.r[rt];
    }
}

// VMOV between two core registers and two singles or one double
void move_two_words(Cpu& cpu, u32 opcode) {
    // A double's first word is its low half. Two singles need not start at an even index: with
    // field m at 0 and bit 5 set, the pair is words 1 and 2.
    const u32 first = vfp_index(opcode, field_m, is_double_precision(opcode));
    move_word(cpu, opcode, register_at(opcode, 12), vfp_word(cpu, first));
    move_word(cpu, opcode, register_at(opcode, 16), vfp_word(cpu, first + 1));
}

[[gnu::always_inline]] inline void transfer_words(Cpu& cpu, u32 opcode, memory::Memory& memory, u32 address,
                                                  u32 count) {
    const u32 first = vfp_index(opcode, field_d, is_double_precision(opcode));
    const bool loads = bit(opcode, 20);
    for (u32 i = 0; i < count; ++i) {
        if (loads) {
            vfp_word(cpu, first + i) = load<u32>(memory, address + 4 * i);
        } else {
            store<u32>(memory, address + 4 * i, vfp_word(cpu, first + i));
        }
    }
}

} // namespace

void vfp_register_transfer(Cpu& cpu, u32 opcode) {
    const u32 kind = bits(opcode, 21, 3);
    const u32 rt = register_at(opcode, 12);
    if (kind == 0b000) { // a single, or a double's low word
        move_word(cpu, opcode, rt, cpu.vfp[vfp_index(opcode, field_n, false)]);
    } else if (kind == 0b001 && is_double_precision(opcode)) { // a double's high word
        move_word(cpu, opcode, rt, vfp_word(cpu, vfp_index(opcode, field_n, true) + 1));
    } else if (kind == 0b111) {
        move_system_register(cpu, opcode);
    } else {
        vfp_log.debug("unimplemented VFP register transfer 0x{:08X} at 0x{:08X}", opcode,
                      instruction_address(cpu));
    }
}

void vfp_load_store(Cpu& cpu, u32 opcode, memory::Memory& memory) {
    if (!is_for_vfp(opcode)) [[unlikely]] {
        vfp_log.warn("LDC/STC for p{} at 0x{:08X}", coprocessor_of(opcode), instruction_address(cpu));
        return;
    }
    // This pattern has bits 24, 23 and 21 clear, so it must be caught before the code below takes
    // it for a multiple transfer downward.
    if (bits(opcode, 21, 7) == 0b1100010) {
        return move_two_words(cpu, opcode);
    }

    const bool up = bit(opcode, 23);
    const bool writes_back = bit(opcode, 21);
    const u32 rn = register_at(opcode, 16);
    const u32 words = bits(opcode, 0, 8);
    // For VLDR and VSTR this is the address itself; for the multiple forms it is the base after
    // the transfer.
    const u32 moved_base = up ? cpu.r[rn] + 4 * words : cpu.r[rn] - 4 * words;
    const u32 register_words = is_double_precision(opcode) ? 2 : 1;
    if (bit(opcode, 24) && !writes_back) { // VLDR, VSTR
        return transfer_words(cpu, opcode, memory, moved_base, register_words);
    }

    // VLDM and VSTM move whole registers, and at least one.
    const u32 count = std::max(words / register_words, 1u) * register_words;
    // Words lie at rising addresses in both directions. Storing two doubles downward from 0x1000
    // has `words` = 4, so it fills 0xFF0 to 0xFFF and leaves the base at 0xFF0.
    transfer_words(cpu, opcode, memory, up ? cpu.r[rn] : moved_base, count);
    if (writes_back) {
        // The base moves by every word the opcode counts, even one left out above: 5 words of
        // doubles transfer 4, yet move it by 20 bytes.
        write_register(cpu, rn, moved_base);
    }
}

} // namespace cpu
