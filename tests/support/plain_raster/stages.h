// The stages of the plain rasterizer, each for one fragment.
#pragma once

#include <cmath>
#include <functional>

#include "support/plain_raster/plain_raster.h"

namespace plain {

using Vec3 = std::array<f32, 3>;
using TextureColors = std::array<gpu::Vec4, 4>;

inline constexpr gpu::Vec4 opaque_black{0, 0, 0, 1};

/// A NaN becomes the bound; `clamp` makes it the lower one.
inline f32 at_least(f32 x, f32 bound) {
    return x > bound ? x : bound;
}
inline f32 at_most(f32 x, f32 bound) {
    return x < bound ? x : bound;
}
inline f32 clamp(f32 x, f32 low = 0, f32 high = 1) {
    return at_most(at_least(x, low), high);
}

inline u32 to_byte(f32 unit) {
    return static_cast<u32>(clamp(unit * 255 + 1.0f / 1024, 0, 255));
}

inline gpu::Vec4 unpack(u32 color) {
    return {bits(color, 0, 8) / 255.0f, bits(color, 8, 8) / 255.0f, bits(color, 16, 8) / 255.0f,
            (color >> 24) / 255.0f};
}

/// A table's curve at x in 0..1.
inline f32 curve(std::span<const gpu::LutEntry> table, f32 x) {
    const f32 position = x * table.size(), index = clamp(std::floor(position), 0, table.size() - 1);
    const gpu::LutEntry entry = table[static_cast<size_t>(index)];
    return entry.value + (position - index) * entry.difference;
}

inline std::span<u8> at_address_register(std::span<u8> vram, u32 value) {
    return vram.subspan(bits(value, 0, 28) * 8 - 0x18000000);
}

class Texture {
public:
    Texture(const gpu::Registers& registers, std::span<u8> vram, u32 unit);

    bool is_mipmapped() const { return levels > 1; }

    /// The nearest texel is the one at `nearest`. `slopes` are du/dx, dv/dx, du/dy and dv/dy.
    gpu::Vec4 sample(std::array<f32, 2> uv, std::array<f32, 2> nearest, const gpu::Vec4& slopes) const;

private:
    gpu::Vec4 fetch(u32 level, i32 x, i32 y) const;
    gpu::Vec4 sample_level(u32 level, f32 u, f32 v, bool linear) const;

    u32 border, width, height, parameters, detail, levels;
    base::FrameVector<u32> texels;
};

gpu::Vec4 procedural(const gpu::Gpu& gpu, f32 u, f32 v);

struct Lighting {
    gpu::Vec4 primary, secondary;
};

Lighting light(const gpu::Gpu& gpu, gpu::Vec4 quaternion, Vec3 view, const TextureColors& textures);

gpu::Vec4 combine(const gpu::Registers& registers, const gpu::Vec4& primary, const TextureColors& textures,
                  const Lighting& lighting);

/// Tests and writes one fragment. `shade` is called only if its colour is needed.
void merge(const gpu::Gpu& gpu, std::span<u8> vram, u64 pixel, f32 depth,
           const std::function<gpu::Vec4()>& shade, gpu::RasterStats& stats);

} // namespace plain
