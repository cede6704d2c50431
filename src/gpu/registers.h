// The register file that command lists write, and the name of every register that something decodes.
#pragma once

#include <array>

#include "base/types.h"

namespace gpu {

inline constexpr u32 register_count = 0x300;

using Registers = std::array<u32, register_count>;

namespace reg {

/// A data port is this many registers in a row that all do the same.
inline constexpr u32 port_size = 8;
constexpr bool in_port(u32 id, u32 port) {
    return id - port < port_size;
}

// From vertices to triangles.
inline constexpr u32 cull_mode = 0x040;
inline constexpr u32 viewport_half_width = 0x041;
inline constexpr u32 viewport_half_height = 0x043;
inline constexpr u32 clip_plane_enable = 0x047;
inline constexpr u32 depth_scale = 0x04D;
inline constexpr u32 depth_offset = 0x04E;
inline constexpr u32 output_map_count = 0x04F;
inline constexpr u32 output_map = 0x050; ///< seven registers
inline constexpr u32 scissor_mode = 0x065;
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
inline constexpr u32 fog_color = 0x0E1;
inline constexpr u32 combiner_buffer_color = 0x0FD;

// Tests, blending and the buffers.
inline constexpr u32 color_operation = 0x100;
inline constexpr u32 blend_function = 0x101;
inline constexpr u32 logic_op = 0x102;
inline constexpr u32 blend_color = 0x103;
inline constexpr u32 alpha_test = 0x104;
inline constexpr u32 stencil_test = 0x105;
inline constexpr u32 stencil_actions = 0x106;
inline constexpr u32 depth_color_mask = 0x107;
inline constexpr u32 color_buffer_write = 0x113;
inline constexpr u32 depth_buffer_write = 0x115;
inline constexpr u32 depth_buffer_format = 0x116;
inline constexpr u32 color_buffer_format = 0x117;
inline constexpr u32 depth_buffer_address = 0x11C;
inline constexpr u32 color_buffer_address = 0x11D;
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

// Lookup tables: an index register and the data port that advances it.
inline constexpr u32 proctex_lut_index = 0x0AF;
inline constexpr u32 proctex_lut_data = 0x0B0;
inline constexpr u32 fog_lut_index = 0x0E6;
inline constexpr u32 fog_lut_data = 0x0E8;
inline constexpr u32 lighting_lut_index = 0x1C5;
inline constexpr u32 lighting_lut_data = 0x1C8;

// Vertex input.
inline constexpr u32 attribute_base = 0x200;
inline constexpr u32 attribute_formats_low = 0x201;
inline constexpr u32 attribute_formats_high = 0x202;
inline constexpr u32 attribute_buffer_count = 12;
constexpr u32 attribute_buffer_offset(u32 buffer) {
    return 0x203 + 3 * buffer;
}
constexpr u32 attribute_buffer_low(u32 buffer) {
    return 0x204 + 3 * buffer;
}
constexpr u32 attribute_buffer_high(u32 buffer) {
    return 0x205 + 3 * buffer;
}
inline constexpr u32 index_buffer = 0x227;
inline constexpr u32 vertex_count = 0x228;
inline constexpr u32 geometry_stage = 0x229;
inline constexpr u32 first_vertex = 0x22A;
inline constexpr u32 draw_arrays = 0x22E;
inline constexpr u32 draw_elements = 0x22F;
inline constexpr u32 fixed_attribute_index = 0x232;
inline constexpr u32 fixed_attribute_data = 0x233; ///< three registers
inline constexpr u32 immediate_attribute_count = 0x242;

// Jumps to another command list; each is followed by the same register of the second channel.
inline constexpr u32 jump_size = 0x238;
inline constexpr u32 jump_address = 0x23A;
inline constexpr u32 jump_kick = 0x23C;

/// Bit 0 set: the geometry unit has a program of its own; clear: it is sent the vertex unit's uploads too.
inline constexpr u32 separate_geometry_program = 0x244;

// The two shader units' blocks, and the offsets inside either.
inline constexpr u32 geometry_unit = 0x280;
inline constexpr u32 vertex_unit = 0x2B0;

namespace unit {
inline constexpr u32 bool_uniforms = 0;
inline constexpr u32 int_uniforms = 1; ///< four registers
inline constexpr u32 input_count = 9;
inline constexpr u32 entry_point = 10;
inline constexpr u32 input_permutation = 11; ///< two registers
inline constexpr u32 output_mask = 13;
inline constexpr u32 float_uniform_index = 16;
inline constexpr u32 float_uniform_data = 17;
inline constexpr u32 program_index = 27;
inline constexpr u32 program_data = 28;
inline constexpr u32 descriptor_index = 37;
inline constexpr u32 descriptor_data = 38;
inline constexpr u32 block_size = 46;
} // namespace unit

} // namespace reg

/// Nibble `index` (0 to 15) of the 64-bit value in the registers `low` and `low + 1`.
constexpr u32 register_nibble(const Registers& registers, u32 low, u32 index) {
    return bits(registers[low + index / 8], index % 8 * 4, 4);
}

/// The physical address in a texture's or buffer's address register.
constexpr u32 buffer_address(u32 value) {
    return bits(value, 0, 28) * 8;
}

constexpr bool geometry_stage_on(const Registers& registers) {
    return bits(registers[reg::geometry_stage], 0, 2) == 2;
}

} // namespace gpu
