// The operations of `vectors.h` that the compiler's vector types lack, for four lanes. The other widths have
// the same.
#pragma once

namespace {

inline LaneBits lane_bits(Mask mask) {
    return _mm_movemask_ps(__m128(mask));
}

/// Both give `b` when either side is NaN.
inline Floats min(Floats a, Floats b) {
    return _mm_min_ps(a, b);
}
inline Floats max(Floats a, Floats b) {
    return _mm_max_ps(a, b);
}

inline Floats sqrt(Floats x) {
    return _mm_sqrt_ps(x);
}

/// A value that does not fit gives the smallest integer.
inline Ints truncate(Floats x) {
    return Ints(_mm_cvttps_epi32(x));
}

inline Floats floor(Floats x) {
    const Floats whole = __builtin_convertvector(truncate(x), Floats);
    const Mask may_have_fraction = (x > -0x1p23f) & (x < 0x1p23f);
    return may_have_fraction ? (whole > x ? whole - 1.0f : whole) : x;
}

inline Floats narrow(HalfOfDoubles low, HalfOfDoubles high) {
    return _mm_movelh_ps(_mm_cvtpd_ps(low), _mm_cvtpd_ps(high));
}

/// `pack` moves the chosen lanes into the first `size()` ones, and `unpack` moves them back. This instruction
/// set cannot do that, so here every lane keeps its place.
struct LanePacker {
    explicit LanePacker(LaneBits) {}
    u32 size() const { return lane_count; }
    Floats pack(Floats x) const { return x; }
    Words unpack(Words x) const { return x; }
};

} // namespace
