// The guest's ARMv6K processor with its VFPv2 unit, as a plain record, and the interpreter's step for an
// opcode that the caller has fetched (`cpu/step.h` does the fetching too). There are no exceptions: system
// calls, breakpoints and undefined instructions end the step with an event. Emulation thread only.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "base/types.h"

namespace memory {
struct Memory;
}

namespace cpu {

/// Indices into `Cpu::r`.
inline constexpr u32 reg_sp = 13;
inline constexpr u32 reg_lr = 14;
inline constexpr u32 reg_pc = 15;
/// Fiq mode has its own registers from this one up.
inline constexpr u32 first_fiq_register = 8;

/// The values are those of the status word's low five bits.
enum class Mode : u8 {
    User = 16,
    Fiq = 17,
    Irq = 18,
    Supervisor = 19,
    Abort = 23,
    Undefined = 27,
    System = 31
};

/// A program status register, unpacked. `e`, `a`, `i` and `f` are kept but change nothing.
struct Psr {
    bool n = false;
    bool z = false;
    bool c = false;
    bool v = false;
    bool q = false;
    /// GE3 to GE0 in the low four bits.
    u8 ge = 0;
    bool e = false;
    bool a = false;
    bool i = false;
    bool f = false;
    bool thumb = false;
    Mode mode = Mode::System;

    bool operator==(const Psr&) const = default;
};

struct BankedSpLr {
    u32 sp = 0;
    u32 lr = 0;

    bool operator==(const BankedSpLr&) const = default;
};

/// Banks 0 to 4 belong to Fiq, Irq, Supervisor, Abort and Undefined; User and System share the last.
inline constexpr size_t bank_count = 6;
inline constexpr size_t user_bank = 5;

/// All that guest code can observe of the processor: two processors with equal registers behave alike.
struct CpuRegisters {
    /// Between steps r15 is the next instruction's address; during one, its own plus 8 (ARM) or 4 (Thumb).
    std::array<u32, 16> r{};
    Psr cpsr;
    Psr spsr;

    /// The registers of the modes that are not current.
    std::array<BankedSpLr, bank_count> banked_sp_lr{};
    std::array<Psr, bank_count> banked_spsr{};
    std::array<u32, 5> fiq_r8_r12{};
    std::array<u32, 5> user_r8_r12{};

    /// s0 to s31 as raw words; dN is s(2N), its low word, and s(2N + 1).
    std::array<u32, 32> vfp{};
    u32 fpscr = 0;
    u32 fpexc = 0x40000000;

    u32 tpidrurw = 0;
    /// The current thread's TLS address.
    u32 tpidruro = 0;
    u32 tpidrprw = 0;
    u32 control = 0x00052078;

    /// The address that the last exclusive load tagged.
    std::optional<u32> exclusive;

    bool operator==(const CpuRegisters&) const = default;
};

struct CodeRange {
    u32 start = 0;
    u32 length = 0;

    bool operator==(const CodeRange&) const = default;
};

struct Cpu : CpuRegisters {
    /// The instruction-cache maintenance that the guest asked for. Only saved states read it.
    bool icache_flush = false;
    std::vector<CodeRange> icache_lines;

    /// The step wrote r15; whoever called it clears the flag.
    bool branched = false;
    /// Never set. It is here because saved states have it.
    bool waiting = false;
    /// The guest's clock: one cycle for each instruction.
    u64 cycles = 0;
};

enum class StepKind : i32 { Nothing = -1, Svc = 1, Undefined = 2, Breakpoint = 3 };

/// What a step asks of its caller. After `Svc` r15 is the next instruction. `Undefined` and `Breakpoint`
/// have changed nothing.
struct StepEvent {
    StepKind kind = StepKind::Nothing;
    /// `Svc`: the call's number. Otherwise the instruction's address.
    u32 a = 0;
    /// `Undefined`: the opcode. `Breakpoint`: the immediate.
    u32 b = 0;

    explicit operator bool() const { return kind != StepKind::Nothing; }
    bool operator==(const StepEvent&) const = default;
};

/// Executes the instruction at address A. Before: r15 = A + 8. After: if `branched` is set, the caller
/// clears it and keeps r15; otherwise it sets r15 = A + 4. `event` is always written.
void interpret_arm(StepEvent& event, Cpu& cpu, memory::Memory& memory, u32 opcode);
/// Executes Thumb code: r15 = A + 4 before, A + 2 after. The two halves of BL and BLX are two instructions.
void interpret_thumb(StepEvent& event, Cpu& cpu, memory::Memory& memory, u16 opcode);

/// The mode that a mode number selects: `User` for every number that names none.
Mode mode_from_number(u32 number);
/// Changes `cpsr.mode` and swaps the banked registers.
void switch_mode(Cpu& cpu, Mode mode);
/// The return from an exception: the CPSR, mode included, becomes the current SPSR.
void restore_cpsr(Cpu& cpu);

/// During a step, the address of its instruction.
inline u32 instruction_address(const Cpu& cpu) {
    return cpu.r[reg_pc] - (cpu.cpsr.thumb ? 4 : 8);
}

/// The status word as MRS reads it.
u32 pack_psr(const Psr& psr);
Psr unpack_psr(u32 word);

/// Six lines for a log, without a final newline. The pc of the first is r15 less 8 (ARM) or 4 (Thumb).
std::string dump_registers(const Cpu& cpu);

} // namespace cpu
