// The state that a draw's fragment shader reads, as pipelines/shaders/fragment_state.glsl declares it.
#pragma once

#include "display/hardware/pipelines/key.h"
#include "gpu/draw/hardware_draw_input.h"

namespace display {

struct FragmentBlock {
    struct Stage {
        u32 sources, operands, operations, constant, scales;
        std::array<u32, 3> padding;
    };
    struct TextureUnit {
        u32 parameters; ///< with the wrap modes as they were decoded
        u32 border;
        f32 bias;
        u32 levels; ///< the smallest in the low byte, then the largest
    };

    std::array<Stage, gpu::combiner_stage_count> stages;
    u32 buffer_update, buffer_color, alpha_test, texture_config;
    std::array<TextureUnit, gpu::texture_unit_count> units;
    u32 depth_flags, lighting;
    f32 depth_scale, depth_offset;
    gpu::LightingWords lights;
    std::array<u32, 8> procedural;
    u32 fog_color;
    std::array<u32, 3> padding;
};

static_assert(sizeof(FragmentBlock) == 1632);

/// Sets all of the block but its padding. `bound_units` has a bit for each unit that got a texture.
void fill_fragment_block(FragmentBlock& block, const gpu::HardwareDrawInput& input, u32 bound_units,
                         u32 depth_flags);

/// The part of the state that is compiled into a draw's own pipeline.
FragmentWords fragment_words(const FragmentBlock& block, u32 depth_flags);

} // namespace display
