// The operations of `vectors_sse2.h` for eight lanes.
#pragma once

namespace {

// Maps the basic operations to AVX2 instructions, and adds a packer that moves chosen lanes to the
// front and results back to their lanes, using orders computed at compile time.
inline LaneBits lane_bits(Mask mask) {
    return _mm256_movemask_ps(__m256(mask));
}
// If either lane is NaN, the result is `b`; the versions with a bound rely on that order.
inline Floats min(Floats a, Floats b) {
    return _mm256_min_ps(a, b);
}
inline Floats max(Floats a, Floats b) {
    return _mm256_max_ps(a, b);
}
inline Floats sqrt(Floats x) {
    return _mm256_sqrt_ps(x);
}
inline Ints truncate(Floats x) {
    return Ints(_mm256_cvttps_epi32(x));
}
inline Floats floor(Floats x) {
    return _mm256_floor_ps(x);
}

inline Floats narrow(HalfOfDoubles low, HalfOfDoubles high) {
    return _mm256_set_m128(_mm256_cvtpd_ps(high), _mm256_cvtpd_ps(low));
}

/// For each choice of lanes, the lane that each lane is taken from.
struct LaneOrders {
    u8 packed[lane_count], unpacked[lane_count];
};

// Choosing lanes 2, 5 and 7 gives a packed order starting 2, 5, 7, and unpacked places 0, 1 and 2
// for those lanes. Other entries stay 0, so they repeat lane 0 and mean nothing.
constexpr auto lane_orders = [] {
    std::array<LaneOrders, 1 << lane_count> orders{};
    for (LaneBits chosen = 0; chosen < orders.size(); ++chosen) {
        for (u8 lane = 0, place = 0; lane < lane_count; ++lane) {
            if (chosen >> lane & 1) {
                orders[chosen].packed[place] = lane;
                orders[chosen].unpacked[lane] = place++;
            }
        }
    }
    return orders;
}();

struct LanePacker {
    LaneBits chosen;

    explicit LanePacker(LaneBits lanes) : chosen(lanes) {}
    u32 size() const { return std::popcount(chosen); }
    Floats pack(Floats x) const { return _mm256_permutevar8x32_ps(x, widen(lane_orders[chosen].packed)); }
    Words unpack(Words x) const {
        return Words(_mm256_permutevar8x32_epi32(__m256i(x), widen(lane_orders[chosen].unpacked)));
    }
    static __m256i widen(const u8* order) { return _mm256_cvtepu8_epi32(_mm_loadu_si64(order)); }
};

} // namespace
