// The floats that travel through the GPU: one vector, and the sixteen that a shader reads or writes.
#pragma once

#include <array>

#include "base/types.h"

namespace gpu {

/// x, y, z, w.
using Vec4 = std::array<f32, 4>;

/// The input registers v0 to v15 of one shader invocation.
using InputRecord = std::array<Vec4, 16>;

/// Its output registers o0 to o15.
using OutputRecord = InputRecord;

/// Stands in for a vector, or for its last components, when nothing supplies them.
inline constexpr Vec4 default_vector{0, 0, 0, 1};

constexpr bool has_nan(const Vec4& vector) {
    return vector[0] != vector[0] || vector[1] != vector[1] || vector[2] != vector[2] ||
           vector[3] != vector[3];
}

} // namespace gpu
