/*
 * Decodes the registers of the procedural texture into one record, or none if its enable bit is
 * clear. The two axes share their mode and frequency registers, so `decode_axis` finds its fields
 * by shifting with the axis number.
 */
#include "gpu/fragment/procedural_config.h"

#include <algorithm>

#include "gpu/formats/float_formats.h"
#include "gpu/registers.h"

namespace gpu {

namespace {

/// `axis` is 0 for u and 1 for v.
ProceduralAxis decode_axis(const Registers& registers, u32 axis) {
    // Counts on the noise register of v following that of u.
    const u32 modes = registers[reg::proctex_config], noise = registers[reg::proctex_noise_u + axis];
    // The fields of u are at bits 0 and 16, those of v at bits 3 and 18.
    const u32 shift = bits(modes, 16 + 2 * axis, 2);
    return {.clamp = static_cast<ProceduralClamp>(bits(modes, 3 * axis, 3)),
            .shift = shift == 3 ? ProceduralShift::none : static_cast<ProceduralShift>(shift),
            .noise_amplitude = static_cast<f32>(sign_extend(noise, 16)) / 4095,
            .noise_phase = static_cast<f32>(noise >> 16) / 4096,
            .noise_frequency = proctex_f16_to_f32(registers[reg::proctex_noise_frequency] >> 16 * axis)};
}

} // namespace

std::optional<ProceduralConfig> procedural_config(const Registers& registers) {
    const u32 units = registers[reg::texture_config];
    if (!bit(units, 10)) return std::nullopt;
    const u32 modes = registers[reg::proctex_config], table = registers[reg::proctex_lut_config];
    // Only the odd codes 1, 3 and 5 blend between neighbouring table entries; 7 does not.
    const u32 filter = bits(table, 0, 3);
    // The two bits can also hold 3, which is taken as set 2.
    return ProceduralConfig{.coordinate_set = std::min(bits(units, 8, 2), 2u),
                            .u = decode_axis(registers, 0),
                            .v = decode_axis(registers, 1),
                            .color_mapping = static_cast<ProceduralMapping>(bits(modes, 6, 4)),
                            .alpha_mapping = static_cast<ProceduralMapping>(bits(modes, 10, 4)),
                            .separate_alpha = bit(modes, 14),
                            .noise = bit(modes, 15),
                            .interpolates = filter == 1 || filter == 3 || filter == 5,
                            .table_width = bits(table, 11, 8),
                            .table_offset = bits(registers[reg::proctex_lut_offset], 0, 8)};
}

} // namespace gpu
