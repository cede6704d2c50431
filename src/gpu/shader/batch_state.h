// The registers of eight invocations side by side, and the kernels that compute on them.
#pragma once

#include "gpu/shader/unit.h"

namespace gpu {

inline constexpr u32 batch_lanes = 8;

/// One component in every lane.
struct alignas(32) BatchRow {
    f32 lanes[batch_lanes];
};

using BatchRegister = std::array<BatchRow, 4>;

struct BatchState {
    /// The inputs, then the temporaries: as sources number them.
    std::array<BatchRegister, first_uniform> sources;
    std::array<BatchRegister, 16> outputs;
    std::array<i32, batch_lanes> a0x, a0y;
    u32 cmp_x, cmp_y; ///< a bit for each lane
};

/// Every uniform repeated in all lanes; then the zeros that an index beyond them reads.
using BatchUniforms = std::array<BatchRegister, float_uniform_count + 1>;

/// Executes instructions on all lanes up to the first flow instruction or unknown one, and says how many.
using BatchKernel = u32 (*)(BatchState&, const BatchUniforms&, std::span<const DecodedInstruction>, i32 aL);

u32 batch_kernel_sse2(BatchState&, const BatchUniforms&, std::span<const DecodedInstruction>, i32 aL);
u32 batch_kernel_avx2(BatchState&, const BatchUniforms&, std::span<const DecodedInstruction>, i32 aL);

} // namespace gpu
