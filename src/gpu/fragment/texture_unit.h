// The three texture units of one draw: their texels and how they are sampled. Built on the emulation thread,
// then only read.
#pragma once

#include <array>
#include <optional>

#include "gpu/fragment/texture_cache.h"
#include "gpu/registers.h"

namespace gpu {

inline constexpr size_t texture_unit_count = 3;

enum class TextureFilter : u8 { nearest, linear };
enum class WrapMode : u8 { clamp_to_edge, clamp_to_border, repeat, mirrored_repeat };

struct TextureUnitState {
    bool enabled = false;
    std::array<f32, 4> border{};
    Texels texels;                          ///< empty when a renderer's surface holds the whole texture
    std::shared_ptr<PackEntry> replacement; ///< the texture pack's picture; only a renderer draws it
    u32 width = 0, height = 0, levels = 0;
    i16 bias = 0; ///< in 1/256 of a level
    u8 smallest_level = 0, max_level = 0;
    TextureFilter magnification{}, minification{}, mip_filter{};
    WrapMode wrap_s{}, wrap_t{};
};

/// Whether a sample may be a single texel, either where the texture is enlarged or where it is reduced.
inline bool takes_single_texels(const TextureUnitState& unit) {
    return unit.magnification == TextureFilter::nearest ||
           (unit.levels > 1 && unit.minification == TextureFilter::nearest);
}

using TextureUnits = std::array<TextureUnitState, texture_unit_count>;

/// How much of a unit's texture the renderer samples from a surface. What the surface lacks is decoded.
enum class SurfaceBinding : u8 { none, partial, whole };

using SurfaceBindings = std::array<SurfaceBinding, texture_unit_count>;

/// Where a unit's texture lies. None when the unit is off, or has no size or no address.
std::optional<TextureKey> unit_texture_key(const Registers& registers, size_t unit, u32 linear_heap_base);

/// A unit whose bit is clear in `read_units` counts as off, and its texture is not fetched.
TextureUnits texture_unit_states(const Registers& registers, GpuMemoryView& view, TextureCache& cache,
                                 const SurfaceBindings& surfaces, u32 read_units = 7);

} // namespace gpu
