// Everything that decides what becomes of a fragment, gathered once for a draw. It points into the `Gpu`, so
// whoever keeps it after the draw must copy what it points to. The rasterizer's threads and the hardware
// renderer only read it.
#pragma once

#include <array>
#include <optional>

#include "gpu/formats/color_format.h"
#include "gpu/fragment/combiners.h"
#include "gpu/fragment/lighting_config.h"
#include "gpu/fragment/lookup_tables.h"
#include "gpu/fragment/output_merger.h"
#include "gpu/fragment/procedural_config.h"
#include "gpu/fragment/texture_unit.h"
#include "gpu/triangles/viewport.h"

namespace gpu {

struct ColorBufferState {
    u32 address = 0; ///< virtual
    ColorFormat format{};
    std::array<bool, 4> write_mask{};
    std::optional<BlendState> blend;
    LogicOp logic = LogicOp::off;

    bool is_written() const { return write_mask[0] || write_mask[1] || write_mask[2] || write_mask[3]; }
};

struct DepthBufferState {
    u32 address = 0;         ///< virtual
    u32 bytes_per_pixel = 0; ///< 2 or 3 of depth; a fourth holds the stencil
    std::optional<StencilState> stencil;
    CompareFunction function = CompareFunction::off;
    bool writes_allowed = false; ///< of depth and stencil alike
    bool depth_write = false;
};

struct FogState {
    std::array<f32, 3> color{}; ///< in 0..255
    bool flip = false;
};

struct FragmentState {
    DrawArea area;
    DepthMap depth_map;

    TextureUnits textures;
    bool unit2_uses_coordinate1 = false;
    bool unit0_projective = false;
    std::optional<ProceduralConfig> procedural;
    const LightingConfig* lighting = nullptr; ///< null when it is off or no combiner reads it
    const CombinerConfig* combiners = nullptr;
    std::optional<FogState> fog;

    CompareFunction alpha_function = CompareFunction::off;
    u8 alpha_reference = 0;
    std::optional<DepthBufferState> depth; ///< none when the draw neither reads nor writes it
    ColorBufferState color;

    const LightingLuts* lighting_luts = nullptr;
    const ProctexLuts* proctex_luts = nullptr;
    const FogLut* fog_lut = nullptr;
};

} // namespace gpu
