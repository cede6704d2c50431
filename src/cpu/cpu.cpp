// Status words, processor modes and the register dump.
#include "cpu/cpu.h"

#include <algorithm>

#include <fmt/format.h>

namespace cpu {

namespace {

// What sets a mode apart here: its number, its name in the register dump, and its index into
// `banked_sp_lr` and `banked_spsr`.
struct ModeInfo {
    Mode mode;
    const char* name;
    size_t bank;
};

/// The first entry also stands for every number that names no mode.
constexpr ModeInfo modes[] = {
    {Mode::User, "User", user_bank},     {Mode::Fiq, "Fiq", 0},     {Mode::Irq, "Irq", 1},
    {Mode::Supervisor, "Supervisor", 2}, {Mode::Abort, "Abort", 3}, {Mode::Undefined, "Undefined", 4},
    {Mode::System, "System", user_bank},
};

// Falls back to the User entry when nothing matches, so the reference is valid for every input.
const ModeInfo& info_of(Mode mode) {
    for (const ModeInfo& info : modes) {
        if (info.mode == mode) {
            return info;
        }
    }
    return modes[0];
}

} // namespace

// Higher bits are ignored, so a whole status word may be passed. 0x6000001F gives System, while 0
// names no mode and gives User.
Mode mode_from_number(u32 number) {
    return info_of(static_cast<Mode>(bits(number, 0, 5))).mode;
}

void switch_mode(Cpu& cpu, Mode mode) {
    const Mode old_mode = cpu.cpsr.mode;
    if (mode == old_mode) {
        return;
    }

    const size_t old_bank = info_of(old_mode).bank;
    // The old values are saved before the new ones are loaded. From User to System both banks are
    // the same, so sp and lr come back unchanged.
    cpu.banked_sp_lr[old_bank] = {cpu.r[reg_sp], cpu.r[reg_lr]};
    // User and System have no SPSR of their own: `spsr` is neither saved on leaving them nor
    // replaced on entering them.
    if (old_bank != user_bank) {
        cpu.banked_spsr[old_bank] = cpu.spsr;
    }

    const size_t new_bank = info_of(mode).bank;
    cpu.r[reg_sp] = cpu.banked_sp_lr[new_bank].sp;
    cpu.r[reg_lr] = cpu.banked_sp_lr[new_bank].lr;
    if (new_bank != user_bank) {
        cpu.spsr = cpu.banked_spsr[new_bank];
    }

    // The modes differ here, so at most one of them is Fiq. The other modes share r8 to r12, and a
    // switch among them leaves those alone.
    if (old_mode == Mode::Fiq || mode == Mode::Fiq) {
        auto& leaving = old_mode == Mode::Fiq ? cpu.fiq_r8_r12 : cpu.user_r8_r12;
        const auto& entering = mode == Mode::Fiq ? cpu.fiq_r8_r12 : cpu.user_r8_r12;
        std::copy_n(&cpu.r[first_fiq_register], leaving.size(), leaving.begin());
        std::copy(entering.begin(), entering.end(), &cpu.r[first_fiq_register]);
    }
    cpu.cpsr.mode = mode;
}

void restore_cpsr(Cpu& cpu) {
    const Psr saved = cpu.spsr;
    // This has to come before the CPSR is assigned, since `switch_mode` finds the old bank through
    // `cpsr.mode`. The copy above is needed because the switch can replace `spsr`.
    switch_mode(cpu, saved.mode);
    cpu.cpsr = saved;
}

u32 pack_psr(const Psr& psr) {
    // Bits without a field in `Psr` come out as 0. The mask keeps stray high bits of `ge` out of
    // bits 20 and up. System mode with just Z set gives 0x4000001F.
    return u32{psr.n} << 31 | u32{psr.z} << 30 | u32{psr.c} << 29 | u32{psr.v} << 28 | u32{psr.q} << 27 |
           (psr.ge & 0xFu) << 16 | u32{psr.e} << 9 | u32{psr.a} << 8 | u32{psr.i} << 7 | u32{psr.f} << 6 |
           u32{psr.thumb} << 5 | static_cast<u32>(psr.mode);
}

Psr unpack_psr(u32 word) {
    return {
        .n = bit(word, 31),
        .z = bit(word, 30),
        .c = bit(word, 29),
        .v = bit(word, 28),
        .q = bit(word, 27),
        .ge = static_cast<u8>(bits(word, 16, 4)),
        .e = bit(word, 9),
        .a = bit(word, 8),
        .i = bit(word, 7),
        .f = bit(word, 6),
        .thumb = bit(word, 5),
        .mode = mode_from_number(word),
    };
}

std::string dump_registers(const Cpu& cpu) {
    std::string text = fmt::format("CPU state (pc=0x{:08X}):\n", instruction_address(cpu));
    for (size_t index = 0; index < cpu.r.size(); ++index) {
        // The line breaks after r3, r7, r11 and r15 make four rows of four.
        text += fmt::format("  r{:<2}=0x{:08X}{}", index, cpu.r[index], index % 4 == 3 ? "\n" : "");
    }
    const Psr& psr = cpu.cpsr;
    const auto letter = [](bool is_set, char name) { return is_set ? name : '-'; };
    return text + fmt::format("  cpsr=0x{:08X} [{}{}{}{}{}] mode={} {}", pack_psr(psr), letter(psr.n, 'N'),
                              letter(psr.z, 'Z'), letter(psr.c, 'C'), letter(psr.v, 'V'), letter(psr.q, 'Q'),
                              info_of(psr.mode).name, psr.thumb ? "Thumb" : "ARM");
}

} // namespace cpu
