/*
 * Does for a group what the compiled code hands over: rounding, powers, logarithms and clamping in
 * the scratch slots, and the emitting of triangles for all lanes.
 */
#include "gpu/shader/jit/runtime.h"

#include <algorithm>
#include <cmath>
#include <new>

#include "gpu/shader/arithmetic.h"
#include "gpu/shader/lanes.h"

namespace gpu::jit {

void morvek_floor(JitState* state) noexcept {
    for (Lanes& slot : state->scratch)
        for (f32& value : slot) value = std::floor(value);
}

void morvek_exp2(JitState* state) noexcept {
    for (f32& value : state->scratch[0]) value = shader_exp2(value);
}

void morvek_log2(JitState* state) noexcept {
    for (f32& value : state->scratch[0]) value = shader_log2(value);
}

void morvek_lit(JitState* state) noexcept {
    for (const size_t slot : {0, 2})
        for (f32& value : state->scratch[slot]) value = value > 0 ? value : 0.0f;
    for (f32& value : state->scratch[1])
        value = std::clamp(value, -specular_exponent_limit, specular_exponent_limit);
}

void morvek_set_emit(JitState* state, u32 instruction) noexcept {
    if (!state->emit) return;
    for (EmitBuffer& lane : state->emit->lanes) set_emit(lane, {.word = instruction});
}

void morvek_emit(JitState* state) noexcept {
    if (!state->emit) return;
    auto& lanes = state->emit->lanes;
    // The lanes get the same emit instructions, so lane 0's corner serves for all four.
    const u32 corner = lanes[0].vertex;
    for_each_bit(state->emit->output_mask, [&](u32 index) {
        // Outputs are grouped by component and staging by lane, so this turns a 4 by 4 block
        // around.
        transpose([&](size_t component) { return state->outputs[index][component].data(); },
                  [&](size_t lane) { return lanes[lane].staging[corner][index].data(); });
    });
    // The function is noexcept, so a failed allocation has to end here; lanes after the failing
    // one are not completed.
    try {
        for (EmitBuffer& lane : lanes) complete_triangle(lane);
    } catch (const std::bad_alloc&) {
        state->emit->out_of_memory = true;
    }
}

} // namespace gpu::jit
