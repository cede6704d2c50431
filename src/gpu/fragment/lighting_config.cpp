/*
 * Turns the lighting registers into a `LightingConfig` and packs that into words and a table mask
 * for the hardware renderer. `decode_lighting` works in a fixed order, since later steps read what
 * earlier ones wrote: the surface gives the table configuration, the lights need it for their spot
 * flag, the samplers need the lights, and the needed vectors follow from samplers and lights.
 * `lighting_config` puts a register cache in front of this. `lighting_key` and
 * `write_lighting_key` work on the finished record and read no registers.
 */
#include "gpu/fragment/lighting_config.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "gpu/formats/float_formats.h"
#include "gpu/registers.h"

namespace gpu {

namespace {

/// The registers of a light, counted from its first.
enum LightRegister : u32 {
    specular0,
    specular1,
    diffuse,
    ambient,
    position_xy,
    position_z,
    spot_xy,
    spot_z,
    flags = 9,
    distance_bias,
    distance_scale,
    light_register_count = 16,
};

/// Where a table's fields lie in the three registers that say how tables are indexed.
enum SamplerField : u32 {
    d0_field = 0,
    d1_field = 4,
    spot_field = 8,
    fresnel_field = 12,
    blue_field = 16,
    green_field = 20,
    red_field = 24,
};

/// Each channel has 10 bits, so a light can be brighter than 1.
std::array<f32, 3> light_color(u32 value) {
    // Red lies in the highest ten of the 30 bits. A channel of 255 gives 1, and the largest, 1023,
    // about 4.01.
    const auto channel = [&](u32 low) { return static_cast<f32>(bits(value, low, 10)) / 255; };
    return {channel(20), channel(10), channel(0)};
}

// A signed number of 13 bits: 2047 gives 1, and 0x1801, which is -2047, gives -1.
f32 spot_component(u32 value) {
    return static_cast<f32>(sign_extend(value, 13)) / 2047;
}

std::array<f32, 3> normalized(const std::array<f32, 3>& v) {
    const f32 length = std::sqrt(v[0] * v[0] + v[1] * v[1] + v[2] * v[2]);
    return {v[0] / length, v[1] / length, v[2] / length};
}

LightSource decode_light(const Registers& registers, u32 number, u32 configuration) {
    // Each light has a block of 16 registers, so those of light 2 start 32 after `reg::light`.
    const u32* words = &registers[reg::light + number * light_register_count];
    const u32 switched_off = registers[reg::lighting_config1];
    // The bits of this register switch things off, so a set bit means absent: bit n for the shadow
    // of light n, bit 8 + n for its spot table, bit 24 + n for its distance attenuation.
    LightSource light{.number = number, .distance_attenuation = !bit(switched_off, 24 + number)};
    // Without attenuation both values stay 0 whatever the registers hold, so leftovers there do
    // not make equal set-ups differ.
    if (light.distance_attenuation) {
        light.distance_bias = lighting_f20_to_f32(words[distance_bias]);
        light.distance_scale = lighting_f20_to_f32(words[distance_scale]);
    }
    light.specular0 = light_color(words[specular0]);
    light.specular1 = light_color(words[specular1]);
    light.diffuse = light_color(words[diffuse]);
    light.ambient = light_color(words[ambient]);
    light.position = {lighting_f16_to_f32(words[position_xy]), lighting_f16_to_f32(words[position_xy] >> 16),
                      lighting_f16_to_f32(words[position_z])};
    light.unit_position = normalized(light.position);
    light.spot_direction = {spot_component(words[spot_xy]), spot_component(words[spot_xy] >> 16),
                            spot_component(words[spot_z])};
    light.directional = bit(words[flags], 0);
    light.two_sided = bit(words[flags], 1);
    light.geometric_factor0 = bit(words[flags], 2);
    light.geometric_factor1 = bit(words[flags], 3);
    // The spot table has no place in configurations 2 and 3, so the flag is off there even if the
    // register allows it. `decode_samplers` and `lighting_key` go by this flag.
    light.spot = !bit(switched_off, 8 + number) && configuration != 2 && configuration != 3;
    light.shadow = !bit(switched_off, number);
    return light;
}

void decode_surface(u32 word, LightingConfig& config) {
    const u32 bump = bits(word, 28, 2);
    config.shadows = bit(word, 0);
    config.fresnel_primary_alpha = bit(word, 2);
    config.fresnel_secondary_alpha = bit(word, 3);
    config.configuration = bits(word, 4, 4);
    config.shadow_primary = bit(word, 16);
    config.shadow_secondary = bit(word, 17);
    config.invert_shadow = bit(word, 18);
    config.shadow_alpha = bit(word, 19);
    config.bump_unit = bits(word, 22, 2);
    config.shadow_unit = bits(word, 24, 2);
    config.clamp_highlights = bit(word, 27);
    // The code 3 has no name in `BumpMode` and counts as no bump mapping.
    config.bump = bump == 3 ? BumpMode::none : static_cast<BumpMode>(bump);
    config.renormalize = !bit(word, 30);
}

// Looks only at the slots in use; those from `light_count` on hold default lights.
template <class Test> bool any_light(const LightingConfig& config, Test test) {
    return std::any_of(config.lights.begin(), config.lights.begin() + config.light_count, test);
}

// Must run after the lights are decoded, because the spot table is used only if some light has its
// spot flag. A table that is switched off or has no place in the configuration gets the default
// sampler, whose mode is `off`.
void decode_samplers(const Registers& registers, LightingConfig& config) {
    const auto sampler = [&](SamplerField field, bool used) -> LutSampler {
        // The codes 4 and 5 give 0, and 6 and 7 are fractions: a 6 in bits 24 to 26 scales the red
        // reflection table by 0.25.
        constexpr f32 scale_of_code[] = {1, 2, 4, 8, 0, 0, 0.25f, 0.5f};
        if (!used) return {};
        // Input and scale take three bits from the field's start, the mode a single bit one above
        // it: for `d1_field`, which is 4, that is bit 5.
        return {.input = static_cast<LutInput>(bits(registers[reg::lighting_lut_input], field, 3)),
                .scale = scale_of_code[bits(registers[reg::lighting_lut_scale], field, 3)],
                .mode = bit(registers[reg::lighting_lut_signed], field + 1) ? LutMode::signed_input
                                                                            : LutMode::absolute_input};
    };
    // Each table configuration has room for only some of the tables.
    const u32 c = config.configuration;
    const bool has_color_reflection = c == 4 || c == 5 || c == tangent_configuration;
    const auto on = [&](u32 off_bit) { return !bit(registers[reg::lighting_config1], off_bit); };
    // In configuration 5, for example, every table but `d1` can be on.
    config.d0 = sampler(d0_field, on(16) && c != 1);
    config.d1 = sampler(d1_field, on(17) && c != 0 && c != 1 && c != 5);
    // Only configurations 0, 2 and 4 lack this table. The configuration has four bits, so the
    // codes above 8 also count as having it.
    config.fresnel = sampler(fresnel_field, on(19) && (c >= 5 || c % 2 == 1));
    config.reflect_red = sampler(red_field, on(20) && c != 3);
    config.reflect_green = sampler(green_field, on(21) && has_color_reflection);
    config.reflect_blue = sampler(blue_field, on(22) && has_color_reflection);
    config.spot = sampler(spot_field, any_light(config, [](const LightSource& light) { return light.spot; }));
}

/// In the order in which `LightingWords` holds them.
std::array<const LutSampler*, 7> samplers_of(const LightingConfig& config) {
    return {&config.d0,           &config.d1,  &config.fresnel, &config.reflect_red, &config.reflect_green,
            &config.reflect_blue, &config.spot};
}

void note_needed_vectors(LightingConfig& config) {
    const auto samplers = samplers_of(config);
    const auto reads = [&](LutInput input) {
        return std::any_of(samplers.begin(), samplers.end(), [&](const LutSampler* sampler) {
            // An unused sampler holds the default input, `normal_half`. Without the check for use
            // it would ask for the half vector in every draw.
            return sampler->used() && sampler->input == input;
        });
    };
    config.needs_half_vector =
        reads(LutInput::normal_half) || reads(LutInput::view_half) ||
        (reads(LutInput::tangent_half) && config.configuration == tangent_configuration) ||
        any_light(config, [](const LightSource& light) {
            return light.geometric_factor0 || light.geometric_factor1;
        });
    // The half vector is made from the view vector, so whoever needs the first needs the second
    // too.
    config.needs_view = config.needs_half_vector || reads(LutInput::normal_view);
}

/// The flags as the bits of a word, the first lowest.
u32 flag_word(std::initializer_list<bool> flags) {
    u32 word = 0, next = 0;
    for (const bool flag : flags) word |= u32{flag} << next++;
    return word;
}

// Moves `words` on by four, so that successive calls lay out their groups one after another.
void write_group(u32*& words, const std::array<u32, 4>& group) {
    words = std::copy(group.begin(), group.end(), words);
}

// The fourth word is 0, which keeps each vector at a multiple of four words.
void write_floats(u32*& words, const std::array<f32, 3>& v) {
    write_group(words, {std::bit_cast<u32>(v[0]), std::bit_cast<u32>(v[1]), std::bit_cast<u32>(v[2])});
}

// Takes 36 words: seven vectors, the distance values, and the flags with the light's number, in
// groups of four.
void write_light(u32*& words, const LightSource& light) {
    for (const auto& vector : {light.specular0, light.specular1, light.diffuse, light.ambient, light.position,
                               light.unit_position, light.spot_direction})
        write_floats(words, vector);
    write_floats(words, {light.distance_bias, light.distance_scale});
    write_group(words,
                {flag_word({light.directional, light.two_sided, light.geometric_factor0,
                            light.geometric_factor1, light.distance_attenuation, light.spot, light.shadow}),
                 light.number});
}

// The mode is in the lowest bits, the unit starts at bit 4 and renormalizing is bit 8: a
// renormalized normal map from unit 2 gives 0x121. Settings without effect are left out, so a
// tangent map gives the same word with or without `renormalize`.
u32 bump_word(const LightingConfig& config) {
    if (config.bump == BumpMode::none) return 0;
    const bool renormalizes = config.bump == BumpMode::normal_map && config.renormalize;
    return static_cast<u32>(config.bump) | config.bump_unit << 4 | u32{renormalizes} << 8;
}

// Bit 0 tells shadows from unit 0 without flags apart from no shadows at all. The unit starts at
// bit 4 and the flags at bit 8: unit 1 with `invert_shadow` and `shadow_primary` gives 0x311.
u32 shadow_word(const LightingConfig& config) {
    if (!config.shadows) return 0;
    return 1 | config.shadow_unit << 4 |
           flag_word(
               {config.invert_shadow, config.shadow_primary, config.shadow_secondary, config.shadow_alpha})
               << 8;
}

} // namespace

std::optional<LightingConfig> decode_lighting(const Registers& registers) {
    if (!bit(registers[reg::lighting_enable], 0) || bit(registers[reg::lighting_disable], 0))
        return std::nullopt;
    LightingConfig config;
    decode_surface(registers[reg::lighting_config0], config);
    // The register holds the count less one, so the result is 1 to 8 and fits `lights`.
    config.light_count = bits(registers[reg::light_count], 0, 3) + 1;
    for (u32 slot = 0; slot < config.light_count; ++slot) {
        // Each slot has four bits, of which the lower three name the light: 0x21 puts light 1 in
        // slot 0 and light 2 in slot 1.
        const u32 number = bits(registers[reg::light_permutation], 4 * slot, 3);
        config.lights[slot] = decode_light(registers, number, config.configuration);
    }
    decode_samplers(registers, config);
    note_needed_vectors(config);
    config.global_ambient = light_color(registers[reg::lighting_ambient]);
    return config;
}

// A register that `decode_lighting` reads must lie in one of these ranges. The second runs from
// the first light up to and including `lighting_config1`, hence the + 1. The pointer leads into
// the cache's own value, so it lasts no longer than that.
const LightingConfig* lighting_config(LightingCache& cache, const Registers& registers) {
    const auto& config = cache.get(registers,
                                   {{reg::lighting_enable},
                                    {reg::light, reg::lighting_config1 + 1 - reg::light},
                                    {reg::lighting_disable},
                                    {reg::lighting_lut_signed},
                                    {reg::lighting_lut_input},
                                    {reg::lighting_lut_scale},
                                    {reg::light_permutation}},
                                   decode_lighting);
    return config ? &*config : nullptr;
}

// Tables belong to a light's number, not to its slot, so the slot order does not change the key.
// With `d0` in use and a spot on light 2 alone, the key is 1 | 1 << 10, or 0x401.
u32 lighting_key(const LightingConfig& config) {
    u32 key = u32{config.d0.used()} << lighting_table::d0 | u32{config.d1.used()} << lighting_table::d1 |
              u32{config.fresnel.used()} << lighting_table::fresnel |
              u32{config.reflect_blue.used()} << lighting_table::reflect_blue |
              u32{config.reflect_green.used()} << lighting_table::reflect_green |
              u32{config.reflect_red.used()} << lighting_table::reflect_red;
    for (u32 slot = 0; slot < config.light_count; ++slot) {
        const LightSource& light = config.lights[slot];
        key |= u32{light.spot} << (lighting_table::spot + light.number);
        key |= u32{light.distance_attenuation} << (lighting_table::distance + light.number);
    }
    return key;
}

// The head takes 40 words and each light 36, so eight lights fill the 328 exactly. A new group
// needs a larger `LightingWords`.
void write_lighting_key(const LightingConfig& config, LightingWords& all) {
    u32* words = all.data();
    write_group(words, {config.configuration, config.light_count, bump_word(config), shadow_word(config)});
    write_group(words, {config.fresnel_primary_alpha, config.fresnel_secondary_alpha, config.clamp_highlights,
                        flag_word({config.needs_half_vector, config.needs_view})});
    for (const LutSampler* sampler : samplers_of(config)) {
        const std::array<u32, 4> group{1, static_cast<u32>(sampler->input), static_cast<u32>(sampler->mode),
                                       std::bit_cast<u32>(sampler->scale)};
        // The leading 1 marks a table in use; an unused one still takes up its four zeros, so that
        // what follows keeps its place.
        write_group(words, sampler->used() ? group : std::array<u32, 4>{});
    }
    write_floats(words, config.global_ambient);
    for (u32 slot = 0; slot < config.light_count; ++slot) write_light(words, config.lights[slot]);
    // Clears the slots without a light, so that equal set-ups give equal words whatever the array
    // held before.
    std::fill(words, all.data() + all.size(), 0);
}

} // namespace gpu
