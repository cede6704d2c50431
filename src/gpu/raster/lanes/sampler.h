// Samples a texture unit: the choice of mip levels, wrapping, the border, and filtering.
#pragma once

#include "gpu/fragment/texture_unit.h"
#include "gpu/raster/lanes/batch.h"

namespace gpu {

namespace {

/// The mip level that each lane samples.
struct MipLevel {
    Ints width, height;
    Ints first_texel;
};

inline Ints positive_remainder(Ints value, Ints divisor, bool power_of_two) {
    if (power_of_two) return value & (divisor - 1);
    const Ints rest = value % divisor;
    return rest < 0 ? rest + divisor : rest;
}

inline Ints wrap_coordinate(WrapMode mode, Ints coordinate, Ints size, bool power_of_two) {
    if (mode == WrapMode::repeat) return positive_remainder(coordinate, size, power_of_two);
    if (mode == WrapMode::mirrored_repeat) {
        const Ints rest = positive_remainder(coordinate, 2 * size, power_of_two);
        return rest < size ? rest : 2 * size - 1 - rest;
    }
    const Ints last = size - 1;
    const Ints not_negative = coordinate > 0 ? coordinate : Ints{};
    return not_negative < last ? not_negative : last;
}

/// A column or a row of a level.
struct TexelLine {
    Ints offset; ///< to be added to that of the other axis, which gives a texel's place
    Mask is_border;
};

inline TexelLine texel_line(WrapMode mode, u32 full_size, Ints coordinate, Ints size) {
    const Ints wrapped = wrap_coordinate(mode, coordinate, size, (full_size & (full_size - 1)) == 0);
    return {wrapped, mode == WrapMode::clamp_to_border ? wrapped != coordinate : Mask{}};
}

class Sampler {
public:
    explicit Sampler(const TextureUnitState& unit)
        : unit(unit), texels(unit.texels->data()), can_be_nearest(takes_single_texels(unit)) {
        for (u32 channel = 0; channel < 4; ++channel)
            border_color |= static_cast<u32>(unit.border[channel] * 255.0f) << 8 * channel;
        for (u32 level = 1; level < unit.levels; ++level)
            first_texels[level] =
                first_texels[level - 1] + (unit.width >> (level - 1)) * (unit.height >> (level - 1));
    }

    /// `k` is the number of the vector of fragments.
    Colors sample_only_level(const TextureCoordinates& at, u32 k) const {
        const MipLevel level{Ints{} + static_cast<i32>(unit.width), Ints{} + static_cast<i32>(unit.height),
                             Ints{}};
        if (can_be_nearest) return sample_level(level, at.nearest_u[k], at.nearest_v[k], Mask{});
        return saturated(sample_level(level, at.u[k], at.v[k], ~Mask{}));
    }

    Colors sample_mipmapped(const TextureCoordinates& at, u32 k) const {
        const Floats detail =
            clamp(0.5f * log2(at.footprint[k]) + unit.bias / 256.0f, unit.smallest_level, unit.max_level);
        const Mask linear = detail > 0 ? is_linear(unit.minification) : is_linear(unit.magnification);
        Floats u = at.u[k], v = at.v[k];
        if (can_be_nearest) {
            u = linear ? u : at.nearest_u[k];
            v = linear ? v : at.nearest_v[k];
        }
        if (unit.mip_filter == TextureFilter::nearest)
            return saturated(sample_level(mip_level(ceil(detail + 0.5f) - 1.0f), u, v, linear));

        const Floats finer = floor(detail);
        const Colors fine = sample_level(mip_level(finer), u, v, linear);
        if (!any(detail != finer)) return saturated(fine);
        const Colors coarse = sample_level(mip_level(min(finer + 1.0f, unit.max_level)), u, v, linear);
        return saturated(mix_colors(fine, coarse, detail - finer));
    }

private:
    static Mask is_linear(TextureFilter filter) { return filter == TextureFilter::linear ? ~Mask{} : Mask{}; }

    /// Limits filtered colours to 0..1. Single texels are in that range anyway.
    static Colors saturated(const Colors& colors) {
        return {saturate(colors[0]), saturate(colors[1]), saturate(colors[2]), saturate(colors[3])};
    }

    static Colors mix_colors(const Colors& from, const Colors& to, Floats amount) {
        return {mix(from[0], to[0], amount), mix(from[1], to[1], amount), mix(from[2], to[2], amount),
                mix(from[3], to[3], amount)};
    }

    /// Our own, because the C library's differs from host to host. Exact for powers of two, else within 1e-6.
    static Floats log2(Floats x) {
        constexpr i32 sqrt_half = 0x3F3504F3, mantissa_bits = 23;
        const Ints bits = Ints(max(x, 0));
        const Ints exponent = (bits - sqrt_half) >> mantissa_bits;
        const Floats mantissa = Floats(bits - exponent * (1 << mantissa_bits));
        const Floats s = (mantissa - 1.0f) / (mantissa + 1.0f), s2 = s * s;
        return to_floats(exponent) +
               s * (2.88539008f + s2 * (0.961796694f + s2 * (0.577078016f + s2 * 0.412198583f)));
    }

    MipLevel mip_level(Floats number) const {
        const Ints level = truncate(number);
        return {static_cast<i32>(unit.width) >> level, static_cast<i32>(unit.height) >> level,
                Ints(gather(first_texels.data(), level))};
    }

    TexelLine column(const MipLevel& level, Ints x) const {
        return texel_line(unit.wrap_s, unit.width, x, level.width);
    }

    TexelLine row(const MipLevel& level, Ints y) const {
        const TexelLine line = texel_line(unit.wrap_t, unit.height, y, level.height);
        return {level.first_texel + line.offset * level.width, line.is_border};
    }

    Colors fetch_texel(const TexelLine& x, const TexelLine& y) const {
        const Words stored = gather(texels, x.offset + y.offset);
        return unpack_colors(x.is_border | y.is_border ? Words{} + border_color : stored);
    }

    /// Lanes outside `linear` take the nearest texel: for them, its three neighbours weigh nothing.
    [[gnu::always_inline]] Colors sample_level(const MipLevel& level, Floats u, Floats v, Mask linear) const {
        const Floats height = to_floats(level.height);
        const Floats x = to_floats(level.width) * u - (linear ? splat(0.5f) : Floats{});
        // The first row lies at v = 1. For the nearest texel, rows are counted from v = 0 instead, which is
        // inside the last one.
        const Floats y = linear ? height * (1.0f - v) - 0.5f : height * v;
        const Floats left = floor(x), whole = floor(y), top = linear ? whole : height - 1.0f - whole;
        const Ints x0 = saturate_to_ints(left), y0 = saturate_to_ints(top);
        const TexelLine column0 = column(level, x0), row0 = row(level, y0);
        if (!any(linear)) return fetch_texel(column0, row0);

        const TexelLine column1 = column(level, Ints(Words(x0) + 1)), row1 = row(level, Ints(Words(y0) + 1));
        const Floats across = linear ? x - left : Floats{}, down = linear ? y - top : Floats{};
        return mix_colors(mix_colors(fetch_texel(column0, row0), fetch_texel(column1, row0), across),
                          mix_colors(fetch_texel(column0, row1), fetch_texel(column1, row1), across), down);
    }

    const TextureUnitState& unit;
    const u32* texels;
    bool can_be_nearest;
    u32 border_color = 0;
    std::array<u32, 16> first_texels{};
};

/// Fills the unit's planes from its coordinates. With filtering, a coordinate that is not finite gives 0.
[[gnu::flatten]] inline void sample_texture_unit(const TextureUnitState& state, u32 unit,
                                                 FragmentBatch& batch) {
    const Sampler sampler(state);
    const TextureCoordinates& at = batch.coordinates[unit];
    for (u32 k = 0, end = batch.vector_count(); k < end; ++k) {
        const Colors colors =
            state.levels == 1 ? sampler.sample_only_level(at, k) : sampler.sample_mipmapped(at, k);
        batch.set_colors(texture_plane(unit), k, colors);
    }
}

} // namespace

} // namespace gpu
