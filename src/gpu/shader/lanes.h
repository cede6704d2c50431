// What the executors that run several invocations side by side share, to get records into lanes and back.
#pragma once

#include <bit>

#include <xmmintrin.h>

#include "base/types.h"

namespace gpu {

void for_each_bit(u32 mask, auto visit) {
    for (; mask != 0; mask &= mask - 1) visit(static_cast<u32>(std::countr_zero(mask)));
}

/// Turns four rows of four floats, `from(0)` to `from(3)`, into the columns `to(0)` to `to(3)`.
void transpose(auto from, auto to) {
    __m128 a = _mm_loadu_ps(from(0)), b = _mm_loadu_ps(from(1));
    __m128 c = _mm_loadu_ps(from(2)), d = _mm_loadu_ps(from(3));
    _MM_TRANSPOSE4_PS(a, b, c, d);
    _mm_storeu_ps(to(0), a);
    _mm_storeu_ps(to(1), b);
    _mm_storeu_ps(to(2), c);
    _mm_storeu_ps(to(3), d);
}

} // namespace gpu
