/*
 * Fills the registers behind a fragment with random words, then narrows those where an arbitrary
 * value would show too little. The entry point runs four steps, for textures, lighting, combiners
 * and output, on the same registers and generator, so adding or reordering a draw shifts what a
 * seed gives afterwards. Registers outside these steps, such as buffer addresses and viewport
 * size, keep what the scene gave them.
 */
#include "support/random_states.h"

using namespace memory;
using namespace gpu;

namespace {

void randomize_textures(Registers& registers, SceneRandom& random) {
    registers[reg::texture_config] = random.word() | random.word();
    for (u32 unit = 0; unit < 3; ++unit) {
        const u32 first = reg::texture_unit[unit];
        const auto side = [&] { return random.pick<u32>({8, 16, 32, 32, 64, 64, 48, 12, 3}); };
        randomize(registers, random, first, first + 3);
        registers[first + 1] = side() << 16;
        // A separate statement, since the order of two calls within one expression is unspecified
        // and a seed could swap the sides.
        registers[first + 1] |= side();
        // The difference wraps below zero and the mask keeps it as a signed number of 13 bits: 0 -
        // 512 becomes 0x1E00, which is -512.
        registers[first + 3] = (random.word() & 0x01070000) | ((random.below(1024) - 512) & 0x1FFF);
        registers[first + 4] = (vram_base + RasterScene::texture_offset(0)) / 8 + random.below(64);
        registers[reg::texture_format[unit]] = random.below(15);
    }
    randomize(registers, random, reg::proctex_config, reg::proctex_lut_offset);
}

/// The lights are dim and near. Otherwise all sums would be cut at 1, and hide what went into them.
void randomize_lighting(Registers& registers, SceneRandom& random) {
    registers[reg::lighting_enable] = !random.one_in(4);
    randomize(registers, random, reg::light, reg::light_permutation);
    registers[reg::lighting_disable] = random.one_in(16);
    registers[reg::light_count] = random.pick({0, 0, 1, 2, 7});
    // Channels start ten bits apart, so this leaves each at most 31 of 255.
    registers[reg::lighting_ambient] &= 0x01F07C1F;
    if (random.one_in(3))
        registers[reg::lighting_config0] = (random.word() & ~0xF0u) | tangent_configuration << 4;
    for (u32 light = reg::light; light < reg::lighting_ambient; light += 16) {
        for (u32 k = 0; k < 4; ++k) registers[light + k] &= 0x07F1FC7F;
        // Two half floats: sign, fraction and the lowest exponent bit stay random, which gives
        // sizes from 0.5 to just under 2, so no zero, infinity or NaN.
        for (u32 k = 4; k < 6; ++k) registers[light + k] = (random.word() & 0x87FF87FF) | 0x38003800;
        for (u32 k = 10; k < 12; ++k) registers[light + k] = (random.word() & 0x81FFF) | 0x3C000;
    }
}

void randomize_combiners(Registers& registers, SceneRandom& random) {
    const u32 stages = 1 + random.below(6);
    for (u32 k = 0; k < stages; ++k) {
        const u32 first = reg::combiner_stage[random.below(6)];
        randomize(registers, random, first, first + 4);
        // Keeps each source digit within 0 to 7.
        if (random.one_in(2)) registers[first] &= 0x07770777;
        if (random.one_in(2)) registers[first + 4] = 0;
    }
    randomize(registers, random, reg::combiner_update, reg::fog_color);
    registers[reg::combiner_buffer_color] = random.word();
}

void randomize_output(Registers& registers, SceneRandom& random) {
    randomize(registers, random, reg::color_operation, reg::depth_color_mask);
    if (random.one_in(2)) registers[reg::depth_color_mask] |= 0xF00;
    if (random.one_in(2)) registers[reg::alpha_test] = 0;
    if (random.one_in(3)) registers[reg::blend_function] = 0x01010000, registers[reg::logic_op] = 3;
    registers[reg::depth_buffer_write] = !random.one_in(4);
    registers[reg::depth_buffer_format] = random.pick({0, 1, 2, 3, 3});
    registers[reg::color_buffer_format] = random.below(8) << 16;
    registers[reg::depth_map_enable] = random.below(2);
    registers[reg::viewport_origin] = random.one_in(3) ? 0x03FD03F9 : 0;
    // Flips bit 24 alone, so width and height survive.
    registers[reg::framebuffer_size] ^= random.below(2) << 24;
    // A large draw into no buffer is skipped and not counted, so there is a depth test at least.
    if (bits(registers[reg::depth_color_mask], 8, 4) == 0) registers[reg::depth_color_mask] |= 1;
}

} // namespace

// Both ends are included.
void randomize(Registers& registers, SceneRandom& random, u32 first, u32 last) {
    for (u32 id = first; id <= last; ++id) registers[id] = random.word();
}

void randomize_fragment_state(Registers& registers, SceneRandom& random) {
    for (const auto part : {randomize_textures, randomize_lighting, randomize_combiners, randomize_output})
        part(registers, random);
}
