// The batch kernel for processors with AVX2: all eight lanes at a time.
#include <immintrin.h>

#include "gpu/shader/batch_kernel.h"

namespace gpu {

namespace {

struct Avx2 {
    using Floats = f32 __attribute__((vector_size(32)));
    using Mask = i32 __attribute__((vector_size(32)));

    static Floats sqrt(Floats value) { return _mm256_sqrt_ps(value); }
    static u32 lane_bits(Mask mask) {
        return static_cast<u32>(_mm256_movemask_ps(std::bit_cast<Floats>(mask)));
    }
};

} // namespace

// Flattened, or the linker might pick this file's copy of an inline function for callers without AVX2.
[[gnu::flatten]] u32 batch_kernel_avx2(BatchState& state, const BatchUniforms& uniforms,
                                       std::span<const DecodedInstruction> instructions, i32 aL) {
    return BatchArithmetic<Avx2, 0>(state, uniforms, aL).run(instructions);
}

} // namespace gpu
