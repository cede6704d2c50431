// Conversions to integers that are defined for every input.
#pragma once

#include <limits>
#include <utility>

#include "base/types.h"

namespace base {

/// Truncates towards zero and saturates; NaN gives 0.
template <std::integral T, std::floating_point F> constexpr T sat(F value) {
    using Limits = std::numeric_limits<T>;
    if (value != value) return 0;
    if (value <= static_cast<F>(Limits::min())) return Limits::min();
    if (value >= static_cast<F>(Limits::max())) return Limits::max();
    return static_cast<T>(value);
}

/// The nearest value that `T` can hold.
template <std::integral T, std::integral I> constexpr T sat(I value) {
    using Limits = std::numeric_limits<T>;
    if (std::cmp_less(value, Limits::min())) return Limits::min();
    if (std::cmp_greater(value, Limits::max())) return Limits::max();
    return static_cast<T>(value);
}

} // namespace base
