// The GPU's short floats. Each format has its own rules for the smallest and the largest exponent.
#pragma once

#include <bit>
#include <span>

#include "gpu/vectors.h"

/// Sign in bit 23, seven bits of exponent with bias 63, sixteen of mantissa. Exponent 0 is zero and exponent
/// 127 infinity whatever the mantissa, so no NaN comes out. Bits 24 to 31 are ignored.
constexpr f32 f24_to_f32(u32 value) {
    const u32 sign = bits(value, 23, 1) << 31;
    const u32 exponent = bits(value, 16, 7);
    if (exponent == 0) return std::bit_cast<f32>(sign);
    if (exponent == 127) return std::bit_cast<f32>(sign | 0x7F800000);
    return std::bit_cast<f32>(sign | (exponent + 64) << 23 | bits(value, 0, 16) << 7);
}

/// Four 24-bit floats in three words, in the order in which they are written: w comes first.
constexpr Vec4 unpack_f24_vector(std::span<const u32, 3> words) {
    return {f24_to_f32(words[2]), f24_to_f32(words[2] >> 24 | words[1] << 8),
            f24_to_f32(words[1] >> 16 | words[0] << 16), f24_to_f32(words[0] >> 8)};
}
