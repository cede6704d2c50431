// What one instruction does to control flow, and which literal it reads. Pure functions, used by
// discovery and by the function emitter; what an instruction computes is not decided here.
#pragma once

#include "base/types.h"

namespace recompiler {

inline constexpr u32 condition_always = 14;

enum class ControlKind : u8 {
    Branch,                  // B, BL, a Thumb BL pair
    BranchExchangeImmediate, // BLX to an address: changes the instruction set
    BranchRegister,          // BX or BLX through a register, other than a return
    Return,                  // BX LR, MOV PC, LR, and loads of PC from the stack
    AddPcTable,              // ADD PC, PC, Rm, LSL #2: into what follows
    LoadPcTable,             // LDR PC, [Rn, Rm, LSL #2], mostly from a table of addresses that follows
    PcWrite,                 // any other write of PC
    LoadPcLiteral,           // LDR PC, [PC, #offset]
    LiteralLoad,             // a general or VFP register loaded from a PC-relative address
    Supervisor,
    Undefined, // Thumb only: a walk must not go through it
    Plain,
};

struct ControlClass {
    ControlKind kind = ControlKind::Plain;
    bool link = false;
    /// The branch target or the literal's address; a register's number for `BranchRegister` (the
    /// target) and `LoadPcTable` (the index).
    u32 target = 0;
    u32 size = 0; // bytes that a `LiteralLoad` reads
    u32 condition = condition_always;
    u32 length = 4;
};

ControlClass classify_arm(u32 word, u32 address);

/// `second` is the following halfword; pass `has_second` false where the code ends before it.
ControlClass classify_thumb(u16 first, bool has_second, u16 second, u32 address);

/// ADD Rd, LR, Rm, LSL #1: how the helper of a `switch` finds a case, which is in its caller.
constexpr bool is_case_from_link(u32 arm_word) {
    return (arm_word & 0xFFFF0FF0) == 0xE08E0080;
}

} // namespace recompiler
