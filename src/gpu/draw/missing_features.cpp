#include "gpu/draw/missing_features.h"

#include "gpu/log.h"

namespace gpu {

namespace {

/// Modes in which a fragment leaves something else than its colour in the colour buffer.
constexpr u32 gas_density = 1, shadow_depth = 3;
constexpr u32 gas_mode = 7; ///< a value of the field that chooses fog

/// The kinds of texture that only unit 0 has, as its parameters number them.
enum TextureKind : u32 { cube = 1, shadow = 2, shadow_cube = 4 };

bool samples(const Registers& registers, TextureKind kind) {
    return bit(registers[reg::texture_config], 0) && bits(registers[reg::texture0_parameters], 28, 3) == kind;
}

bool draws(const Registers& registers, u32 instead_of_color) {
    return bits(registers[reg::color_operation], 0, 2) == instead_of_color;
}

struct Feature {
    const char* name;
    bool (*is_used)(const Registers&);
    OnceATitle warning{};
};

Feature features[] = {
    {"the scissor test", [](const Registers& r) { return bits(r[reg::scissor_mode], 0, 2) != 0; }},
    {"a clip plane", [](const Registers& r) { return bit(r[reg::clip_plane_enable], 0); }},
    {"a cube map", [](const Registers& r) { return samples(r, cube); }},
    {"a shadow map",
     [](const Registers& r) {
         return samples(r, shadow) || samples(r, shadow_cube) || draws(r, shadow_depth);
     }},
    {"gas",
     [](const Registers& r) {
         return draws(r, gas_density) || bits(r[reg::combiner_update], 0, 3) == gas_mode;
     }},
};

} // namespace

void warn_of_missing_features(const Registers& registers) {
    for (Feature& feature : features) {
        if (feature.is_used(registers) && feature.warning.is_due())
            raster_log.warn("the title uses {}, which is not implemented", feature.name);
    }
}

} // namespace gpu
