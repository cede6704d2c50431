// The names of the registers that say what becomes of shaded vertices and of their fragments.
#pragma once

#include "gpu/registers.h"

namespace reg {

// From vertices to triangles.
inline constexpr u32 cull_mode = 0x040;
inline constexpr u32 viewport_half_width = 0x041;
inline constexpr u32 viewport_half_height = 0x043;
inline constexpr u32 depth_scale = 0x04D;
inline constexpr u32 depth_offset = 0x04E;
inline constexpr u32 output_map_count = 0x04F;
inline constexpr u32 output_map = 0x050; ///< seven registers
inline constexpr u32 viewport_origin = 0x068;
inline constexpr u32 depth_map_enable = 0x06D;
inline constexpr u32 vectors_per_shaded_vertex = 0x24A;
inline constexpr u32 geometry_mode = 0x252;
inline constexpr u32 primitive_config = 0x25E;

// Textures.
inline constexpr u32 texture_config = 0x080;
inline constexpr u32 texture_unit[] = {0x081, 0x091, 0x099}; ///< five registers each
inline constexpr u32 texture_format[] = {0x08E, 0x096, 0x09E};
inline constexpr u32 texture0_parameters = 0x083;
inline constexpr u32 texture0_address = 0x085;
inline constexpr u32 proctex_config = 0x0A8;
inline constexpr u32 proctex_noise_u = 0x0A9; ///< followed by that of v
inline constexpr u32 proctex_noise_frequency = 0x0AB;
inline constexpr u32 proctex_lut_config = 0x0AC;
inline constexpr u32 proctex_lut_offset = 0x0AD;

// Combiners and fog.
inline constexpr u32 combiner_stage[] = {0x0C0, 0x0C8, 0x0D0, 0x0D8, 0x0F0, 0x0F8};
inline constexpr u32 combiner_stage_size = 5;
inline constexpr u32 combiner_update = 0x0E0; ///< also holds the fog's mode
inline constexpr u32 fog_colour = 0x0E1;
inline constexpr u32 combiner_buffer_colour = 0x0FD;

// Tests, blending and the buffers.
inline constexpr u32 colour_operation = 0x100;
inline constexpr u32 blend_function = 0x101;
inline constexpr u32 logic_op = 0x102;
inline constexpr u32 blend_colour = 0x103;
inline constexpr u32 alpha_test = 0x104;
inline constexpr u32 stencil_test = 0x105;
inline constexpr u32 stencil_actions = 0x106;
inline constexpr u32 depth_colour_mask = 0x107;
inline constexpr u32 colour_buffer_write = 0x113;
inline constexpr u32 depth_buffer_write = 0x115;
inline constexpr u32 depth_buffer_format = 0x116;
inline constexpr u32 colour_buffer_format = 0x117;
inline constexpr u32 depth_buffer_address = 0x11C;
inline constexpr u32 colour_buffer_address = 0x11D;
inline constexpr u32 framebuffer_size = 0x11E;

// Fragment lighting.
inline constexpr u32 lighting_enable = 0x08F;
inline constexpr u32 light = 0x140; ///< sixteen registers for each of eight
inline constexpr u32 lighting_ambient = 0x1C0;
inline constexpr u32 light_count = 0x1C2;
inline constexpr u32 lighting_config0 = 0x1C3;
inline constexpr u32 lighting_config1 = 0x1C4;
inline constexpr u32 lighting_disable = 0x1C6;
inline constexpr u32 lighting_lut_signed = 0x1D0;
inline constexpr u32 lighting_lut_input = 0x1D1;
inline constexpr u32 lighting_lut_scale = 0x1D2;
inline constexpr u32 light_permutation = 0x1D9;

} // namespace reg

/// The physical address in a texture's or buffer's address register.
constexpr u32 buffer_address(u32 value) {
    return bits(value, 0, 28) * 8;
}
