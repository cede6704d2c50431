/*
 * Gathers the registers and decoded state that a draw's fragment shader reads into one block, then
 * picks from it the bits that shape the shader's code. `fragment_words` reads the block and not
 * the registers, so `fill_fragment_block` has to run first for the same draw.
 */
#include "display/hardware/draw/fragment_block.h"

namespace display {

namespace {

namespace reg = gpu::reg;

FragmentBlock::TextureUnit unit_words(const gpu::Registers& registers, size_t number,
                                      const gpu::TextureUnitState& unit) {
    if (!unit.enabled) return {};
    constexpr u32 wrap_bits = 0x7700;
    const u32 border = registers[reg::texture_unit[number]],
              parameters = registers[reg::texture_unit[number] + 2];
    // The decoded wrap modes replace the register's own: `wrap_s` 2 and `wrap_t` 1 put 0x2100
    // there. The bias has eight fractional bits, so 128 becomes 0.5.
    return {.parameters = (parameters & ~wrap_bits) | static_cast<u32>(unit.wrap_s) << 12 |
                          static_cast<u32>(unit.wrap_t) << 8,
            .border = border,
            .bias = static_cast<f32>(unit.bias) / 256,
            .levels = u32{unit.max_level} << 8 | unit.smallest_level};
}

} // namespace

void fill_fragment_block(FragmentBlock& block, const gpu::HardwareDrawInput& input, u32 bound_units,
                         u32 depth_flags) {
    const gpu::Registers& registers = input.registers;
    const gpu::FragmentState& state = input.fragments;
    for (size_t k = 0; k < block.stages.size(); ++k) {
        const u32* words = &registers[reg::combiner_stage[k]];
        block.stages[k] = {words[0], words[1], words[2], words[3], words[4]};
    }
    block.buffer_update = registers[reg::combiner_update];
    block.buffer_color = registers[reg::combiner_buffer_color];
    block.alpha_test = registers[reg::alpha_test];
    // The low three bits say which units got a texture, whatever the guest enabled: units 0 and 2
    // give 5.
    block.texture_config = (registers[reg::texture_config] & ~7u) | bound_units;
    for (size_t k = 0; k < block.units.size(); ++k)
        block.units[k] = unit_words(registers, k, state.textures[k]);

    block.depth_flags = depth_flags & ~depth_flag::written_by_shader;
    block.depth_scale = state.depth_map.scale;
    block.depth_offset = state.depth_map.offset;

    // `block.lighting` still tells of the previous fill here, so it must be set only afterwards.
    // The lights are cleared just once when lighting goes off, which needs a block that was
    // initialized before its first fill.
    if (state.lighting)
        write_lighting_key(*state.lighting, block.lights);
    else if (block.lighting)
        block.lights = {};
    block.lighting = state.lighting != nullptr;

    // The end is one past `proctex_lut_offset`, so that register is copied too.
    std::copy(&registers[reg::proctex_config], &registers[reg::proctex_lut_offset + 1],
              block.procedural.begin());
    block.fog_color = registers[reg::fog_color];
}

FragmentWords fragment_words(const FragmentBlock& block, u32 depth_flags) {
    // The masks leave out bits that the shader can read from the block at run time, so draws that
    // differ only there get equal words. The stages' `constant` is left out whole for the same
    // reason.
    FragmentWords words{.buffer_update = block.buffer_update & 0xFF00,
                        .texture_config = block.texture_config & 0x2707,
                        .lighting = block.lighting,
                        .alpha_test = block.alpha_test & 0x71,
                        .depth_flags = depth_flags};
    for (size_t k = 0; k < block.stages.size(); ++k) {
        words.sources[k] = block.stages[k].sources & 0x0FFF0FFF;
        words.operands[k] = block.stages[k].operands & 0x00777FFF;
        words.operations[k] = block.stages[k].operations & 0x000F000F;
        words.scales[k] = block.stages[k].scales & 0x00030003;
    }
    return words;
}

} // namespace display
