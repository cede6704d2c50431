/*
 * Decodes the GPU registers into the state that a draw's fragments need. `fragment_state` puts
 * together the depth, colour, fog, combiner and lighting parts, and `texture_units_read` uses the
 * same cached combiner and lighting configurations to tell which textures matter. The result
 * borrows those configurations and the lookup tables through pointers, so whoever keeps it beyond
 * the next commands must copy them, as `DrawQueue` does.
 */
#include "gpu/draw/fragment_setup.h"

#include "gpu/gpu.h"
#include "memory/gpu_addresses.h"

namespace gpu {

namespace {

constexpr u32 depth24_stencil8 = 3;
constexpr u32 fog_mode = 5;
constexpr u32 projective_texture = 3;

// Bit 0 switches the test on and bits 4 to 6 choose the function, so 0x61 gives function 6 and
// 0x60 gives `off`. The enumerators must be numbered as the register field is.
CompareFunction test_function(u32 word) {
    return bit(word, 0) ? static_cast<CompareFunction>(bits(word, 4, 3)) : CompareFunction::off;
}

std::optional<DepthBufferState> depth_buffer_state(const Registers& registers, u32 linear_heap_base) {
    constexpr u32 bytes_of_format[] = {2, 4, 3, 4};
    // Two bits give 0 to 3, so the format always has an entry in the table above.
    const u32 format = bits(registers[reg::depth_buffer_format], 0, 2);
    const bool writes_allowed = registers[reg::depth_buffer_write] != 0;
    const DepthBufferState depth{
        .address = memory::to_virtual_address(buffer_address(registers[reg::depth_buffer_address]),
                                              linear_heap_base),
        .bytes_per_pixel = bytes_of_format[format],
        .stencil = format == depth24_stencil8 ? stencil_config(registers, writes_allowed) : std::nullopt,
        .function = test_function(registers[reg::depth_color_mask]),
        .writes_allowed = writes_allowed,
        .depth_write = writes_allowed && bit(registers[reg::depth_color_mask], 12)};
    // A buffer that is neither tested nor written is left out, and the software path then borrows
    // no depth rows.
    if (depth.stencil || depth.function != CompareFunction::off || depth.depth_write) return depth;
    return std::nullopt;
}

std::optional<FogState> fog_state(const Registers& registers) {
    const u32 mode = registers[reg::combiner_update];
    if (bits(mode, 0, 3) != fog_mode) return std::nullopt;
    // Channel 0 is the lowest byte, and values stay in the range 0 to 255: 0x804020 gives 32, 64
    // and 128.
    const auto channel = [&](u32 k) { return static_cast<f32>(bits(registers[reg::fog_color], 8 * k, 8)); };
    return FogState{{channel(0), channel(1), channel(2)}, bit(mode, 16)};
}

} // namespace

ColorBufferState color_buffer_state(const Registers& registers, u32 linear_heap_base) {
    // When colour writes are off as a whole, a zero mask clears all four channels, so `write_mask`
    // alone tells what is written.
    const u32 mask = registers[reg::color_buffer_write] != 0 ? registers[reg::depth_color_mask] : 0;
    return {.address = memory::to_virtual_address(buffer_address(registers[reg::color_buffer_address]),
                                                  linear_heap_base),
            .format = color_buffer_format(bits(registers[reg::color_buffer_format], 16, 3)),
            .write_mask = {bit(mask, 8), bit(mask, 9), bit(mask, 10), bit(mask, 11)},
            .blend = blend_state(registers),
            .logic = logic_op(registers)};
}

FragmentState fragment_state(const Registers& registers, Gpu& gpu, u32 linear_heap_base, const DrawArea& area,
                             TextureUnits textures) {
    const CombinerConfig& combiners = combiner_config(gpu.raster.combiner_cache, registers);
    // Lighting that no combiner reads cannot affect the colour, so its configuration is then left
    // null.
    const bool lit = tev_uses_fragment_lighting(combiners);
    return {.area = area,
            .depth_map = depth_map_config(registers),
            .textures = std::move(textures),
            .unit2_uses_coordinate1 = bit(registers[reg::texture_config], 13),
            .unit0_projective = bits(registers[reg::texture0_parameters], 28, 3) == projective_texture,
            .procedural = procedural_config(registers),
            .lighting = lit ? lighting_config(gpu.raster.lighting_cache, registers) : nullptr,
            .combiners = &combiners,
            .fog = fog_state(registers),
            .alpha_function = test_function(registers[reg::alpha_test]),
            .alpha_reference = static_cast<u8>(registers[reg::alpha_test] >> 8),
            .depth = depth_buffer_state(registers, linear_heap_base),
            .color = color_buffer_state(registers, linear_heap_base),
            .lighting_luts = &gpu.lighting_luts,
            .proctex_luts = &gpu.proctex_luts,
            .fog_lut = &gpu.fog_lut};
}

u32 texture_units_read(const Registers& registers, Gpu& gpu) {
    const CombinerConfig& combiners = combiner_config(gpu.raster.combiner_cache, registers);
    u32 sources = 0;
    // Collects one bit for each source. `source_count` limits this to the operands that the
    // operation uses, so a texture named in an idle operand does not count.
    for (const CombinerStage& stage : combiners.stages)
        for (const CombinerFunction* function : {&stage.color, &stage.alpha})
            for (size_t i = 0; i < source_count(function->operation); ++i)
                sources |= 1u << static_cast<u32>(function->sources[i]);

    // Moves the bit of `texture0` to bit 0, which relies on the texture sources being numbered in
    // a row. Reading units 0 and 2 gives 0b101 in the low bits.
    u32 units = sources >> static_cast<u32>(CombinerSource::texture0);
    // Lighting can sample a bump or shadow texture that no combiner names. With 0b101 from above,
    // a bump map in unit 1 makes it 0b111.
    if (tev_uses_fragment_lighting(combiners)) {
        if (const auto lighting = lighting_config(gpu.raster.lighting_cache, registers)) {
            if (lighting->bump != BumpMode::none) units |= 1u << lighting->bump_unit;
            if (lighting->shadows) units |= 1u << lighting->shadow_unit;
        }
    }
    // Drops the bits of sources numbered after the first three textures.
    return bits(units, 0, 3);
}

} // namespace gpu
