// The procedural texture: noise moves the coordinates, a clamp folds them into 0..1, a mapping makes one
// value of the two, and lookup tables make a colour of that.
#pragma once

#include "gpu/fragment/procedural_config.h"
#include "gpu/raster/lanes/batch.h"

namespace gpu {

namespace {

// Computes the colours of texture unit 3 from formulas and tables instead of stored texels.
// `procedural_texture` walks a batch one vector at a time and passes both coordinates without
// their signs to `procedural_color`, which runs the other functions in order and returns four
// channels in 0..1. The shifts are taken from the coordinates as they come in, but added only
// after the noise. Nothing is carried from one vector to the next.
constexpr u32 procedural_unit = 3;

// Saturated cells can reach 2^31 and above, which `to_floats` would turn negative.
inline Floats words_to_floats(Words x) {
    return __builtin_convertvector(x, Floats);
}

// Mixes a cell's place in a run of nine with the number of that run, giving 0..15. Cell 10 is
// place 1 of run 1: 1 * 3 + 6 = 9, and 9 ^ 4 = 13. The pattern repeats after 144 cells.
inline Words noise_hash(Words cell) {
    static constexpr u32 scramble[] = {0, 4, 10, 8, 4, 9, 7, 12, 5, 15, 13, 14, 11, 15, 2, 11};
    return ((cell % 9 * 3 + 6) & 15) ^ gather(scramble, Ints(cell / 9 & 15));
}

/// The slope, in -1..1, at the grid's corner whose column and row have these hashes.
inline Floats noise_gradient(Words column, Words row) {
    static constexpr u32 scramble[] = {10, 2, 15, 8, 0, 7, 4, 5, 5, 13, 2, 6, 13, 9, 3, 14};
    // The sum must come before the flip: for column 1 and row 0, the row becomes 4, then 2, so the
    // level is 13 ^ 2 = 15 and the slope 1. `column` also indexes the table, so it must be below
    // 16.
    row = (column & 3) == 1 ? row + 4 : row;
    row = (column & 1) == 1 ? row ^ 6 : row;
    const Words level = ((row + column + 10) & 15) ^ gather(scramble, Ints(column));
    return -1.0f + 2.0f * to_floats(Ints(level)) / 15.0f;
}

/// A coordinate's place in the grid of the noise.
struct NoiseCell {
    Words near_hash, far_hash;
    Floats fraction;
};

inline NoiseCell noise_cell(const ProceduralAxis& axis, Floats coordinate) {
    const Floats position = abs(coordinate + axis.noise_phase) * axis.noise_frequency * 9.0f;
    const Words cell = saturate_to_words(position);
    return {noise_hash(cell), noise_hash(cell + 1), position - words_to_floats(cell)};
}

inline Floats noise(const ProceduralConfig& config, const ProctexLuts& tables, Floats u, Floats v) {
    const NoiseCell x = noise_cell(config.u, u), y = noise_cell(config.v, v);
    // A corner has one slope for both axes, so it is multiplied by the sum of the distances along
    // them. Fractions 0.25 and 0.5 give 0.75 for the near corner, -0.25 for the two mixed ones and
    // -1.25 for the far one.
    const Floats distance = x.fraction + y.fraction;
    const Floats g00 = noise_gradient(x.near_hash, y.near_hash) * distance;
    const Floats g10 = noise_gradient(x.far_hash, y.near_hash) * (distance - 1.0f);
    const Floats g01 = noise_gradient(x.near_hash, y.far_hash) * (distance - 1.0f);
    const Floats g11 = noise_gradient(x.far_hash, y.far_hash) * (distance - 2.0f);
    const Floats across = read_lut(tables.noise, x.fraction);
    const Floats down = read_lut(tables.noise, y.fraction);
    return (1.0f - down) * ((1.0f - across) * g00 + across * g10) +
           down * ((1.0f - across) * g01 + across * g11);
}

inline Floats shift_offset(const ProceduralAxis& axis, Floats other_coordinate) {
    if (axis.shift != ProceduralShift::odd && axis.shift != ProceduralShift::even) return Floats{};
    // Of every four cells of the other coordinate, `odd` moves cells 2 and 3, `even` cells 1 and
    // 2. The step is half a period for both repeating clamps: 1 when mirrored, else 0.5.
    const Words cell = saturate_to_words(other_coordinate) + (axis.shift == ProceduralShift::even ? 1u : 0u);
    return (cell & 2) != 0 ? splat(axis.clamp == ProceduralClamp::mirrored_repeat ? 1.0f : 0.5f) : Floats{};
}

inline Floats clamp_coordinate(ProceduralClamp mode, Floats x) {
    switch (mode) {
    case ProceduralClamp::zero_above_one: return x > 1.0f ? Floats{} : x;
    case ProceduralClamp::to_one: return min(x, 1);
    case ProceduralClamp::repeat: return x - floor(x);
    case ProceduralClamp::mirrored_repeat: {
        const Words cell = saturate_to_words(x);
        const Floats fraction = x - words_to_floats(cell);
        return (cell & 1) != 0 ? 1.0f - fraction : fraction;
    }
    case ProceduralClamp::pulse: return x > 0.5f ? splat(1) : Floats{};
    }
    return saturate(x);
}

inline Floats map_coordinates(ProceduralMapping mapping, Floats u, Floats v) {
    switch (mapping) {
    case ProceduralMapping::u: return u;
    case ProceduralMapping::u_squared: return u * u;
    case ProceduralMapping::v: return v;
    case ProceduralMapping::v_squared: return v * v;
    case ProceduralMapping::mean: return (u + v) * 0.5f;
    case ProceduralMapping::mean_of_squares: return (u * u + v * v) * 0.5f;
    case ProceduralMapping::radius: return min(sqrt(u * u + v * v), 1);
    // `min` and `max` give their second argument if either is NaN, so only a NaN in `u` needs the
    // test. Repeating an infinite coordinate makes such a NaN.
    case ProceduralMapping::minimum: return u == u ? min(v, u) : v;
    case ProceduralMapping::maximum: return u == u ? max(v, u) : v;
    case ProceduralMapping::mean_and_radius: return min(((u + v) * 0.5f + sqrt(u * u + v * v)) * 0.5f, 1);
    }
    return Floats{};
}

inline Colors read_color_table(const ProceduralConfig& config, const ProctexLuts& tables, Floats along) {
    const f32 span = config.table_width > 0 ? static_cast<f32>(config.table_width - 1) : 0;
    const Floats position = along * span + static_cast<f32>(config.table_offset);
    const Floats below = floor(position);
    // With width 64, offset 10 and `along` 0.5, the position is 41.5: interpolation adds half a
    // difference to entry 41, otherwise entry 42 is taken. The clamp keeps the index inside the
    // table, even for NaN.
    const Floats nearest = position - below >= 0.5f ? below + 1.0f : below;
    const Floats entry = clamp(config.interpolates ? below : nearest, 0, 255);
    const Ints index = 4 * truncate(entry);
    Colors colors;
    for (u32 channel = 0; channel < colors.size(); ++channel) {
        Floats value = gather(&tables.colors[0][channel], index);
        if (config.interpolates)
            value += (position - entry) * gather(&tables.color_differences[0][channel], index);
        colors[channel] = saturate(value / 255.0f);
    }
    return colors;
}

inline Colors procedural_color(const ProceduralConfig& config, const ProctexLuts& tables, Floats u,
                               Floats v) {
    const Floats u_shift = shift_offset(config.u, v), v_shift = shift_offset(config.v, u);
    if (config.noise) {
        const Floats amount = noise(config, tables, u, v);
        // Noise can push a coordinate below 0, which the clamps don't expect.
        u = abs(u + amount * config.u.noise_amplitude);
        v = abs(v + amount * config.v.noise_amplitude);
    }
    u = clamp_coordinate(config.u.clamp, u + u_shift);
    v = clamp_coordinate(config.v.clamp, v + v_shift);

    const Floats for_color = map_coordinates(config.color_mapping, u, v);
    Colors colors = read_color_table(config, tables, read_lut(tables.rgb_map, for_color));
    // Alpha then skips the colour table and replaces the fourth channel read from it.
    if (config.separate_alpha) {
        const Floats for_alpha = map_coordinates(config.alpha_mapping, u, v);
        colors[3] = saturate(read_lut(tables.alpha_map, for_alpha));
    }
    return colors;
}

/// Fills the planes of the fourth texture from its coordinates.
[[gnu::flatten]] inline void procedural_texture(const ProceduralConfig& config, const ProctexLuts& tables,
                                                FragmentBatch& batch) {
    const TextureCoordinates& at = batch.coordinates[procedural_unit];
    for (u32 k = 0, end = batch.vector_count(); k < end; ++k)
        batch.set_colors(texture_plane(procedural_unit), k,
                         procedural_color(config, tables, abs(at.u[k]), abs(at.v[k])));
}

} // namespace

} // namespace gpu
