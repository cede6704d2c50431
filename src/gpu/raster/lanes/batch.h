// Fragments that wait to be coloured. They come from any number of triangles and lie packed side by side, so
// that small triangles fill the vectors as well as large ones, and each stage of shading runs as one tight
// loop.
#pragma once

#include "gpu/raster/combiner_program.h"
#include "gpu/raster/lanes/vectors.h"

namespace gpu {

namespace {

/// Small enough for the planes in use to stay in the first-level cache.
constexpr u32 batch_capacity = 128;

/// One value of every fragment. The spare vector at the end is for stores that reach past the last fragment.
using Plane = std::array<Floats, batch_capacity / lane_count + 1>;

struct TextureCoordinates {
    Plane u, v;                 ///< at the pixel's centre, for filtering
    Plane nearest_u, nearest_v; ///< of the nearest texel; only for units that may show it as it is
    Plane footprint; ///< the square of a pixel's size in texels; only for units with several levels
};

/// Left uninitialised: a draw touches only the planes that it needs.
struct FragmentBatch {
    u32 size;
    std::array<TextureCoordinates, 4> coordinates;
    std::array<Plane, 4> quaternion;
    std::array<Plane, 3> view;
    Plane depth;
    std::array<Plane, plane_count> planes;
    std::array<Words, batch_capacity / lane_count + 1> colors; ///< the result, packed

    u32 vector_count() const { return (size + lane_count - 1) / lane_count; }

    Colors colors_at(u32 first_plane, u32 vector) const {
        const Plane* from = &planes[first_plane];
        return {from[0][vector], from[1][vector], from[2][vector], from[3][vector]};
    }

    void set_colors(u32 first_plane, u32 vector, const Colors& values) {
        Plane* to = &planes[first_plane];
        to[0][vector] = values[0];
        to[1][vector] = values[1];
        to[2][vector] = values[2];
        to[3][vector] = values[3];
    }
};

/// Where a fragment's value lies in a plane, or in `colors`.
template <class Vectors> u8* place_of(Vectors& vectors, u32 fragment) {
    return reinterpret_cast<u8*>(&vectors) + fragment * sizeof(f32);
}

/// The table's curve at `position`, continued from entry `index`, which starts at `entry_position`.
inline Floats read_lut(const LutEntry* table, Ints index, Floats position, Floats entry_position) {
    static_assert(sizeof(LutEntry) == 2 * sizeof(f32));
    const Floats value = gather(&table->value, 2 * index), difference = gather(&table->difference, 2 * index);
    return value + (position - entry_position) * difference;
}

/// The curve of a table at x in 0..1.
template <size_t entries> Floats read_lut(const std::array<LutEntry, entries>& table, Floats x) {
    const Floats position = x * static_cast<f32>(entries);
    const Ints index = truncate(clamp(position, 0, static_cast<f32>(entries - 1)));
    return read_lut(table.data(), index, position, to_floats(index));
}

} // namespace

} // namespace gpu
