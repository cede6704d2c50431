// The parts of the shader's arithmetic that are not plain IEEE operations, for every executor alike.
#pragma once

#include <bit>

#include "gpu/shader/program.h"

namespace gpu {

/// `LitP` keeps its second component within plus and minus this: just under 128.
inline constexpr f32 specular_exponent_limit = std::bit_cast<f32>(0x42FFFE01u);

/// Worked out in doubles from basic operations alone, so that the bits do not depend on the C library.
f32 shader_exp2(f32);
f32 shader_log2(f32);

/// For two floats or two vectors of them. With a NaN only `not_equal` and `always` hold.
template <class T> [[gnu::always_inline]] inline auto shader_compare(Comparison comparison, T a, T b) {
    switch (comparison) {
    case Comparison::equal: return a == b;
    case Comparison::not_equal: return a != b;
    case Comparison::less: return a < b;
    case Comparison::less_equal: return a <= b;
    case Comparison::greater: return a > b;
    case Comparison::greater_equal: return a >= b;
    default: return T{} == T{};
    }
}

} // namespace gpu
