// The batch kernel for any x86-64 processor: four lanes at a time, twice.
#include <emmintrin.h>

#include "gpu/shader/batch_kernel.h"

namespace gpu {

namespace {

struct Sse2 {
    using Floats = f32 __attribute__((vector_size(16)));
    using Mask = i32 __attribute__((vector_size(16)));

    static Floats sqrt(Floats value) { return _mm_sqrt_ps(value); }
    static u32 lane_bits(Mask mask) { return static_cast<u32>(_mm_movemask_ps(std::bit_cast<Floats>(mask))); }
};

} // namespace

[[gnu::flatten]] u32 batch_kernel_sse2(BatchState& state, const BatchUniforms& uniforms,
                                       std::span<const DecodedInstruction> instructions, i32 aL) {
    BatchArithmetic<Sse2, 0>(state, uniforms, aL).run(instructions);
    return BatchArithmetic<Sse2, 4>(state, uniforms, aL).run(instructions);
}

} // namespace gpu
