// Rounding for loops over pixels, where a call of the C library's would cost more than all the rest.
#pragma once

#include <algorithm>

#include "base/types.h"

namespace base {

/// The nearest of 0 to 255, halves upwards: `std::round` and a clamp, bit for bit. NaN gives 0.
inline u8 round_to_byte(f32 value) {
    // Adding a whole half would carry the float just below 0.5 up to 1.
    constexpr f32 almost_half = 0.49999997f;
    return static_cast<u8>(std::min(255.0f, std::max(0.0f, value + almost_half)));
}

} // namespace base
