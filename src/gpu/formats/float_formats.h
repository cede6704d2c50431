// The GPU's short floats. Each format has its own rules for the smallest and the largest exponent.
#pragma once

#include <bit>
#include <span>

#include "gpu/formats/vectors.h"

namespace gpu {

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

/// The floats of lighting have no denormals: only all zeros is zero, and the largest exponent is infinity or
/// NaN. Bits above the sign are ignored.
template <unsigned exponent_bits, unsigned mantissa_bits> constexpr f32 lighting_float_to_f32(u32 value) {
    constexpr u32 max_exponent = (1 << exponent_bits) - 1;
    const u32 sign = bits(value, exponent_bits + mantissa_bits, 1) << 31;
    const u32 exponent = bits(value, mantissa_bits, exponent_bits), mantissa = bits(value, 0, mantissa_bits);
    if (exponent == 0 && mantissa == 0) return std::bit_cast<f32>(sign);
    const u32 wide_exponent = exponent == max_exponent ? 255 : exponent + 127 - max_exponent / 2;
    return std::bit_cast<f32>(sign | wide_exponent << 23 | mantissa << (23 - mantissa_bits));
}

constexpr f32 lighting_f16_to_f32(u32 value) {
    return lighting_float_to_f32<5, 10>(value);
}

constexpr f32 lighting_f20_to_f32(u32 value) {
    return lighting_float_to_f32<7, 12>(value);
}

/// The 16-bit floats of procedural noise have denormals, and no infinity or NaN.
constexpr f32 proctex_f16_to_f32(u32 value) {
    const u32 exponent = bits(value, 10, 5), mantissa = bits(value, 0, 10);
    const f32 size = exponent == 0 ? static_cast<f32>(mantissa) * 0x1p-24f
                                   : std::bit_cast<f32>((exponent + 112) << 23 | mantissa << 13);
    return bit(value, 15) ? -size : size;
}

} // namespace gpu
