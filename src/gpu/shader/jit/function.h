// A program on its way to machine code: blocks of operations on four lanes at once. Within a block every
// value is made once and never changed; from block to block, values travel through the variables.
#pragma once

#include <array>
#include <variant>
#include <vector>

#include "base/types.h"

namespace gpu::jit {

/// A component of an output or a temporary, then a0.x and a0.y (integers), then the two flags (masks).
using Variable = u32;

constexpr Variable register_variable(u32 index, u32 component) {
    return 4 * index + component;
}

inline constexpr Variable first_temporary_variable = 64;
inline constexpr Variable address_variables = 128;
inline constexpr Variable flag_variables = 130;
inline constexpr u32 variable_count = 132;

/// Operands are a, b and c; n is the node's `detail`. A mask has all bits of a lane set or none.
enum class Op : u8 {
    // The values of these lie in memory from the start of the block.
    constant, ///< the bits n
    input,    ///< component n, counted from v0.x
    uniform,  ///< component n, counted from c0.x
    variable, ///< what variable n held before the block

    // With these, a NaN in an operand gives a NaN.
    product, ///< the shader's: zero times infinity is zero
    add,
    subtract,
    divide,
    square_root,
    floor,
    negate,

    min, ///< b unless a is less
    max, ///< b unless a is greater
    bit_and,
    bit_and_not, ///< b without a
    bit_or,
    bit_xor,
    compare,  ///< a mask, by the `Predicate` n
    select,   ///< b where the mask c is set, else a
    truncate, ///< to integers; 0x80000000 for what does not fit
    interleave_low,
    interleave_high,
    shuffle,      ///< two lanes of a and two of b, chosen by the bit pairs of n
    bool_uniform, ///< bn as a mask
    lane_uniform, ///< x to w of the uniform n / 4 plus lane n % 4 of a
    loop_uniform, ///< x to w of the uniform n plus aL
    from_scratch, ///< slot n

    // These give no value.
    to_scratch, ///< a into slot n
    call,       ///< the `Helper` n
    lane_bits,  ///< gives the mask a to the block's `LaneBranch`
    store,      ///< a into variable n
    watch,      ///< notes whether a holds a NaN
    spill,      ///< a into spill slot n

    load, ///< a into a register
};

constexpr bool lies_in_memory(Op op) {
    return op <= Op::variable;
}

constexpr bool passes_nans_on(Op op) {
    return op >= Op::product && op <= Op::negate;
}

constexpr bool is_effect(Op op) {
    return op >= Op::to_scratch && op <= Op::spill;
}

/// The numbers are the processor's. Only `not_equal` and `unordered` hold for a NaN.
enum class Predicate : u8 {
    equal,
    less,
    less_equal,
    unordered,
    not_equal,
    ordered = 7,
    greater_equal = 13,
    greater,
};

enum class Helper : u8 { floor, exp2, log2, lit };

/// The number of the node that makes the value, within its block.
using Value = u32;
inline constexpr Value no_value = ~Value{0};

struct Node {
    Op op;
    u32 detail = 0;
    std::array<Value, 3> operands{no_value, no_value, no_value};

    auto operator<=>(const Node&) const = default;
};

using BlockNumber = u32;

/// How a block ends. Each exit picks one of the block's `successors`; where there are several, they are
/// listed here in their order.
namespace exits {

struct Finish {};
struct BailOut {};
struct Jump {};

/// A jump that bails out instead when the run is about to be too long.
struct JumpBack {};

/// Successors: if the uniform is set, if it is clear.
struct BoolBranch {
    u32 uniform;
};

/// Successors: if the mask is set in all lanes, in none, in some.
struct LaneBranch {};

struct LoopStart {
    u32 uniform, depth;
};

/// Successors: one more pass, the end of the loop.
struct LoopEnd {
    u32 uniform, depth;
};

struct SetEmit {
    u32 word; ///< the instruction
};

struct Emit {};

} // namespace exits

using Exit = std::variant<exits::Finish, exits::BailOut, exits::Jump, exits::JumpBack, exits::BoolBranch,
                          exits::LaneBranch, exits::LoopStart, exits::LoopEnd, exits::SetEmit, exits::Emit>;

struct Assignment {
    Variable variable;
    Value value;
};

struct Block {
    std::vector<Node> nodes;
    std::vector<Assignment> assignments; ///< the variables' new values, until `store` nodes replace them
    u32 instruction_count = 0;
    Exit exit;
    std::vector<BlockNumber> successors;
};

struct Function {
    std::vector<Block> blocks;
    std::vector<BlockNumber> layout; ///< the order of their code; the first is the entry

    /// A bit for each register that the code reads or writes.
    u16 inputs = 0, outputs = 0;

    template <class Kind> bool has_exit() const {
        for (const Block& block : blocks)
            if (std::holds_alternative<Kind>(block.exit)) return true;
        return false;
    }
};

} // namespace gpu::jit
