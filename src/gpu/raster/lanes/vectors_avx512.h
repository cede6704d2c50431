// The operations of `vectors_sse2.h` for sixteen lanes.
#pragma once

namespace {

/// For the intrinsics that take a mask. Those without one start from an undefined vector, which some
/// compilers warn about.
constexpr __mmask16 all_lanes = 0xFFFF;

inline LaneBits lane_bits(Mask mask) {
    return _mm512_movepi32_mask(__m512i(mask));
}
inline Floats min(Floats a, Floats b) {
    return _mm512_maskz_min_ps(all_lanes, a, b);
}
inline Floats max(Floats a, Floats b) {
    return _mm512_maskz_max_ps(all_lanes, a, b);
}
inline Floats sqrt(Floats x) {
    return _mm512_maskz_sqrt_ps(all_lanes, x);
}
inline Ints truncate(Floats x) {
    return Ints(_mm512_maskz_cvttps_epi32(all_lanes, x));
}
inline Floats floor(Floats x) {
    return _mm512_floor_ps(x);
}

inline Floats narrow(HalfOfDoubles low, HalfOfDoubles high) {
    const __m256 first = _mm512_maskz_cvtpd_ps(0xFF, low), second = _mm512_maskz_cvtpd_ps(0xFF, high);
    return _mm512_insertf32x8(_mm512_castps256_ps512(first), second, 1);
}

struct LanePacker {
    __mmask16 chosen;

    explicit LanePacker(LaneBits lanes) : chosen(static_cast<__mmask16>(lanes)) {}
    u32 size() const { return std::popcount(chosen); }
    Floats pack(Floats x) const { return _mm512_mask_compress_ps(x, chosen, x); }
    Words unpack(Words x) const { return Words(_mm512_mask_expand_epi32(__m512i(x), chosen, __m512i(x))); }
};

} // namespace
