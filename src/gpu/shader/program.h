// How a shader unit's words are read: opcodes, operands, and a whole program decoded once for everyone who
// runs or translates it. Pure functions; a `ProgramInfo` never changes and is shared between threads.
#pragma once

#include <array>
#include <memory>
#include <span>
#include <string>

#include "base/types.h"

namespace gpu {

inline constexpr u32 program_word_count = 4096;

using ProgramWords = std::array<u32, program_word_count>;
using OperandDescriptors = std::array<u32, 128>;

/// Each has the value of its first encoding. Those ending in `I` reach the uniforms with their last source.
enum class PicaOpcode : u8 {
    Add = 0x00,
    Dp3,
    Dp4,
    Dph,
    Dst,
    Ex2,
    Lg2,
    LitP,
    Mul,
    Sge,
    Slt,
    Flr,
    Max,
    Min,
    Rcp,
    Rsq,
    Mova = 0x12,
    Mov,
    DphI = 0x18,
    DstI,
    SgeI,
    SltI,
    Break = 0x20,
    Nop,
    End,
    BreakC,
    Call,
    CallC,
    CallU,
    IfU,
    IfC,
    Loop,
    Emit,
    SetEmit,
    JmpC,
    JmpU,
    Cmp,
    MadI = 0x30,
    Mad = 0x38,
    Unknown = 0x40,
};

PicaOpcode decode_opcode(u32 word);

/// The opcode of a word as log lines print it: "Dp4", "Unknown(16)".
std::string opcode_text(u32 word);

/// `Break` to `JmpU`: what steers a run instead of computing.
constexpr bool is_flow(PicaOpcode opcode) {
    return opcode >= PicaOpcode::Break && opcode <= PicaOpcode::JmpU;
}

constexpr bool has_three_sources(PicaOpcode opcode) {
    return opcode == PicaOpcode::Mad || opcode == PicaOpcode::MadI;
}

/// How many sources an arithmetic instruction reads.
constexpr size_t source_count(PicaOpcode opcode) {
    using enum PicaOpcode;
    for (const PicaOpcode unary : {Ex2, Lg2, LitP, Flr, Rcp, Rsq, Mova, Mov})
        if (opcode == unary) return 1;
    return has_three_sources(opcode) ? 3 : 2;
}

/// All arithmetic but `Mova` and `Cmp`.
constexpr bool writes_register(PicaOpcode opcode) {
    using enum PicaOpcode;
    return (opcode <= SltI && opcode != Mova) || has_three_sources(opcode);
}

/// Register indices. Below the temporaries lie the inputs for a source and the outputs for a destination.
inline constexpr u32 first_temporary = 0x10;
inline constexpr u32 first_uniform = 0x20;

/// What is added to the index of a uniform.
enum class Relative : u8 { none, a0x, a0y, aL };

struct SourceOperand {
    u8 index = 0;
    std::array<u8, 4> swizzle{};
    Relative relative = Relative::none;
    bool negate = false;
};

enum class Comparison : u8 { equal, not_equal, less, less_equal, greater, greater_equal, always };

/// How a conditional instruction joins its tests of the two flags.
enum class ConditionJoin : u8 { either, both, x_only, y_only };

struct DecodedInstruction {
    u32 word = 0;
    PicaOpcode opcode = PicaOpcode::Add;
    u8 dest = 0;
    u8 mask = 0; ///< bit 3 is x, bit 0 is w
    SourceOperand src1, src2, src3;

    /// The operand descriptor that an arithmetic instruction uses.
    constexpr u32 descriptor() const { return bits(word, 0, has_three_sources(opcode) ? 5 : 7); }

    /// Components count from x = 0.
    constexpr bool writes(unsigned component) const { return bit(mask, 3 - component); }

    /// The comparison of `Cmp` for the flag x (0) or y (1).
    constexpr Comparison comparison(unsigned flag) const {
        const u32 code = bits(word, 24 - 3 * flag, 3);
        return code < 6 ? static_cast<Comparison>(code) : Comparison::always;
    }

    // Only flow instructions have these fields.
    constexpr u32 target() const { return bits(word, 10, 12); }
    constexpr u32 length() const { return bits(word, 0, 8); }
    constexpr u32 bool_uniform() const { return bits(word, 22, 4); }
    constexpr u32 int_uniform() const { return bits(word, 22, 2); }
    constexpr bool wanted_x() const { return bit(word, 25); }
    constexpr bool wanted_y() const { return bit(word, 24); }
    constexpr ConditionJoin join() const { return static_cast<ConditionJoin>(bits(word, 22, 2)); }

    // Only `SetEmit` has these fields.
    constexpr u32 emit_vertex() const { return bit(word, 25) ? 2 : bits(word, 24, 1); }
    constexpr bool emit_primitive() const { return bit(word, 23); }
    constexpr bool emit_reversed() const { return bit(word, 22); }
};

struct ProgramInfo {
    std::array<DecodedInstruction, program_word_count> instructions;
    u64 hash = 0;

    /// A bit for each register that any word names, reachable or not.
    u16 inputs_read = 0;
    u16 outputs_written = 0;
    u16 temporaries_written = 0;
};

std::shared_ptr<const ProgramInfo> build_program_info(const ProgramWords&, const OperandDescriptors&,
                                                      u64 hash);

inline constexpr u32 state_block_words = 64;
using StateBlock = std::span<const u32, state_block_words>;

u64 fold_state_hash(u64 seed, u64 digest);
u64 hash_state_block(u64 seed, StateBlock);

/// Covers all words, whether a run can reach them or not, but neither the uniforms nor the entry point.
u64 program_hash(const ProgramWords&, const OperandDescriptors&);

} // namespace gpu
