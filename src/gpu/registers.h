// The register file that command lists write, and the name of every register that something decodes.
#pragma once

#include <array>

#include "base/types.h"

inline constexpr u32 register_count = 0x300;

using Registers = std::array<u32, register_count>;

namespace reg {

/// A data port is this many registers in a row that all do the same.
inline constexpr u32 port_size = 8;
constexpr bool in_port(u32 id, u32 port) {
    return id - port < port_size;
}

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

constexpr bool geometry_stage_on(const Registers& registers) {
    return bits(registers[reg::geometry_stage], 0, 2) == 2;
}
