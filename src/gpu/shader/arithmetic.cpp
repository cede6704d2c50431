#include "gpu/shader/arithmetic.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace gpu {

namespace {

/// After this many terms, what is left of either series is below a double's precision.
constexpr size_t series_terms = 13;
using Series = std::array<f64, series_terms>;

/// 1 / n!
constexpr Series exponential_series = [] {
    Series terms{1};
    for (size_t n = 1; n < terms.size(); ++n) terms[n] = terms[n - 1] / static_cast<f64>(n);
    return terms;
}();

/// 2 / (2n + 1): ln x is s times this series in s squared, with s = (x - 1) / (x + 1).
constexpr Series logarithm_series = [] {
    Series terms{};
    for (size_t n = 0; n < terms.size(); ++n) terms[n] = 2 / static_cast<f64>(2 * n + 1);
    return terms;
}();

f64 evaluate(const Series& terms, f64 x) {
    f64 sum = 0;
    for (auto term = terms.rbegin(); term != terms.rend(); ++term) sum = sum * x + *term;
    return sum;
}

} // namespace

f32 shader_exp2(f32 x) {
    if (std::isnan(x)) return x;
    if (x >= 128) return std::numeric_limits<f32>::infinity();
    const f64 exponent = std::max<f64>(x, -200);
    const f64 whole = std::floor(exponent + 0.5);
    const f64 power = evaluate(exponential_series, (exponent - whole) * std::numbers::ln2);
    return static_cast<f32>(std::ldexp(power, static_cast<int>(whole)));
}

f32 shader_log2(f32 x) {
    using Limits = std::numeric_limits<f32>;
    if (x == 0) return -Limits::infinity();
    if (x < 0) return Limits::quiet_NaN();
    if (!std::isfinite(x)) return x;

    // Centre the mantissa on 1, where the series is quickest and powers of two come out exactly.
    int exponent = 0;
    f64 mantissa = std::frexp(f64{x}, &exponent);
    if (mantissa < std::numbers::sqrt2 / 2) {
        mantissa *= 2;
        --exponent;
    }
    const f64 s = (mantissa - 1) / (mantissa + 1);
    return static_cast<f32>(exponent + s * evaluate(logarithm_series, s * s) * std::numbers::log2e);
}

} // namespace gpu
