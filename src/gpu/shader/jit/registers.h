// Gives a block's values their places in the processor's vector registers. When these run out, the value
// whose next use is furthest away leaves; no value stays in a register across a call or from one block to the
// next.
#pragma once

#include "gpu/shader/jit/function.h"

namespace gpu::jit {

/// The code keeps the last two of the processor's sixteen for itself.
inline constexpr u32 free_register_count = 14;

struct Place {
    enum class Kind : u8 { none, in_register, spilled, constant, input, uniform, variable };

    Kind kind = Kind::none;
    u32 number = 0; ///< of the register or the spill slot; else as the node's `detail`
};

/// A node whose operands have their places. The operand of `load` and `lane_uniform` lies in memory; that of
/// `watch`, and any second operand, may do so; all others are in registers. Only `load` reads a uniform.
struct MachineStep {
    Op op;
    u32 detail = 0;
    u32 target = 0; ///< the register of the result; it may be an operand's
    std::array<Place, 3> operands{};
};

/// Gives the nodes of a pruned block their registers and spill slots.
std::vector<MachineStep> allocate_registers(const std::vector<Node>&);

} // namespace gpu::jit
