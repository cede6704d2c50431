// What compiled code and the host share: the block of memory that the code works on, and the helpers that it
// calls. A helper touches nothing but the state it is given, and never throws, since no exception could pass
// through the code.
#pragma once

#include <cstddef>

#include "gpu/shader/emit.h"

namespace gpu::jit {

/// How many invocations one call of the code runs. They are called a group.
inline constexpr u32 lane_count = 4;

/// One component in every lane.
using Lanes = std::array<f32, lane_count>;
using LaneRegister = std::array<Lanes, 4>;

struct EmitContext {
    std::array<EmitBuffer, lane_count> lanes;
    u32 output_mask = 0; ///< the registers that `Emit` copies
    bool out_of_memory = false;
};

struct alignas(64) JitState {
    std::array<LaneRegister, 16> inputs;
    std::array<LaneRegister, 16> outputs;
    std::array<Lanes, 4> scratch; ///< a helper's operands, and then its results
    Vec4 zeros;                   ///< read in place of a uniform beyond the last
    const Vec4* float_uniforms;
    u32 bool_uniforms;
    std::array<u32, 4> int_uniforms;
    u32 met_nan;       ///< set by full code: from then on it multiplies carefully at once
    EmitContext* emit; ///< null for a vertex program
};

static_assert(offsetof(JitState, scratch) == 2048 && offsetof(JitState, zeros) == 2112 &&
              offsetof(JitState, float_uniforms) == 2128 && offsetof(JitState, bool_uniforms) == 2136 &&
              offsetof(JitState, int_uniforms) == 2140 && offsetof(JitState, emit) == 2160);

/// Gives 0 when the group is finished; otherwise it bailed out, and must be shaded again some other way.
using ShaderFunction = i32(JitState*);

void morvek_floor(JitState*) noexcept; ///< of all four slots
void morvek_exp2(JitState*) noexcept;  ///< of slot 0
void morvek_log2(JitState*) noexcept;
void morvek_lit(JitState*) noexcept; ///< clamps x, y and w in slots 0 to 2
void morvek_set_emit(JitState*, u32 instruction) noexcept;
void morvek_emit(JitState*) noexcept;

} // namespace gpu::jit
