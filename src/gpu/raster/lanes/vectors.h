// Vectors with one lane for each fragment, as wide as the instruction set that the including file is built
// for. Everything in this folder is written once against them and is private to each of those builds. Only
// operations that are rounded exactly are used, so that all widths give the same bits.
#pragma once

#include <immintrin.h>

#include <array>
#include <bit>
#include <cstring>
#include <utility>

#include "base/types.h"

namespace gpu {

namespace {

#if defined(__AVX512F__)
constexpr u32 lane_count = 16;
#elif defined(__AVX2__)
constexpr u32 lane_count = 8;
#else
constexpr u32 lane_count = 4;
#endif

using Floats [[gnu::vector_size(4 * lane_count)]] = f32;
using Ints [[gnu::vector_size(4 * lane_count)]] = i32;
using Words [[gnu::vector_size(4 * lane_count)]] = u32;
using HalfWords [[gnu::vector_size(2 * lane_count)]] = u16;
using HalfOfDoubles [[gnu::vector_size(4 * lane_count)]] = double; ///< half as many lanes

/// What a comparison gives: all ones in the lanes where it holds.
using Mask = Ints;

/// A `Mask` as one bit for each lane.
using LaneBits = u32;

template <class Vector, class Value> constexpr Vector vector_of(Value value_of_lane) {
    return [&]<u32... lane>(std::integer_sequence<u32, lane...>) {
        return Vector{value_of_lane(lane)...};
    }
    (std::make_integer_sequence<u32, sizeof(Vector) / sizeof(value_of_lane(0))>{});
}

inline Floats splat(f32 value) {
    return value - Floats{};
}

template <class Vector> Vector load(const void* from) {
    Vector vector;
    std::memcpy(&vector, from, sizeof vector);
    return vector;
}

template <class Vector> void store(void* to, Vector vector) {
    std::memcpy(to, &vector, sizeof vector);
}

} // namespace

#if defined(__AVX512F__)
#include "gpu/raster/lanes/vectors_avx512.h"
#elif defined(__AVX2__)
#include "gpu/raster/lanes/vectors_avx2.h"
#else
#include "gpu/raster/lanes/vectors_sse2.h"
#endif

namespace {

using Colors = std::array<Floats, 4>;

inline bool any(Mask mask) {
    return lane_bits(mask) != 0;
}
inline u32 count(Mask mask) {
    return std::popcount(lane_bits(mask));
}

inline Mask lane_mask(LaneBits bits) {
    return (vector_of<Words>([](u32 lane) { return 1u << lane; }) & bits) != 0;
}

/// For a NaN, `min` and `max` give the bound, and `clamp` gives the lower one.
inline Floats min(Floats x, f32 bound) {
    return min(x, splat(bound));
}
inline Floats max(Floats x, f32 bound) {
    return max(x, splat(bound));
}
inline Floats clamp(Floats x, f32 low, f32 high) {
    return min(max(x, low), high);
}
inline Floats saturate(Floats x) {
    return clamp(x, 0, 1);
}

inline Floats abs(Floats x) {
    return Floats(Words(x) & 0x7FFFFFFF);
}
inline Floats ceil(Floats x) {
    return -floor(-x);
}
inline Floats mix(Floats from, Floats to, Floats amount) {
    return from + amount * (to - from);
}

inline Floats to_floats(Ints x) {
    return __builtin_convertvector(x, Floats);
}

/// Truncates and saturates; NaN gives 0.
inline Ints saturate_to_ints(Floats x) {
    return (truncate(x) ^ (x >= 0x1p31f)) & (x == x);
}

inline Words saturate_to_words(Floats x) {
    const Words high = Words(saturate_to_ints(x - 0x1p31f)) + 0x80000000;
    return x >= 0x1p31f ? high : Words(truncate(max(x, 0)));
}

/// byte / 255 without a division: for all 256 bytes these two products round to the same float.
inline Floats byte_to_unit(Words bytes) {
    return to_floats(Ints(bytes)) * 3.0f * (1.0f / 765.0f);
}

inline Words truncate_to_byte(Floats x) {
    return Words(truncate(clamp(x, 0, 255)));
}

/// Interpolation can make a 1 slightly smaller. The small surplus still turns it into 255.
inline Words unit_to_byte(Floats x) {
    return truncate_to_byte(x * 255.0f + 1.0f / 1024);
}

/// A packed colour has red in its lowest byte and alpha in its highest.
inline Colors unpack_colors(Words packed) {
    return {byte_to_unit(packed & 0xFF), byte_to_unit(packed >> 8 & 0xFF), byte_to_unit(packed >> 16 & 0xFF),
            byte_to_unit(packed >> 24)};
}

inline Words pack_bytes(Words red, Words green, Words blue, Words alpha) {
    return red | green << 8 | blue << 16 | alpha << 24;
}

/// Lane by lane: the gather instructions are no faster, and on some processors much slower.
inline Words gather(const u32* table, Ints index) {
    return vector_of<Words>([&](u32 lane) { return load<u32>(table + Words(index)[lane]); });
}

inline Floats gather(const f32* table, Ints index) {
    return Floats(gather(reinterpret_cast<const u32*>(table), index));
}

} // namespace

} // namespace gpu
