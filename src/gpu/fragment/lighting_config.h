// The set-up of fragment lighting: up to eight lights, and how each lookup table is indexed. Decoded from the
// registers for the rasterizer, and summed up in words for the hardware renderer.
#pragma once

#include <array>
#include <optional>

#include "gpu/register_cache.h"
#include "gpu/registers.h"

namespace gpu {

/// Numbers of the tables in `lighting_luts`. Light n has its own at `spot + n` and `distance + n`.
namespace lighting_table {
inline constexpr u32 d0 = 0, d1 = 1, fresnel = 3, reflect_blue = 4, reflect_green = 5, reflect_red = 6;
inline constexpr u32 spot = 8, distance = 16;
} // namespace lighting_table

/// What a table is indexed by. The two codes without a name give 0.
enum class LutInput : u32 { normal_half, view_half, normal_view, light_normal, light_spot, tangent_half };

enum class LutMode : u8 { signed_input, absolute_input, off };

struct LutSampler {
    LutInput input{};
    f32 scale = 0;
    LutMode mode = LutMode::off;

    bool used() const { return mode != LutMode::off; }
};

struct LightSource {
    u32 number = 0;
    bool distance_attenuation = false;
    f32 distance_bias = 0, distance_scale = 0;
    std::array<f32, 3> specular0{}, specular1{}, diffuse{}, ambient{};
    std::array<f32, 3> position{}, unit_position{}, spot_direction{};
    bool directional = false, two_sided = false, geometric_factor0 = false, geometric_factor1 = false;
    bool spot = false, shadow = false;
};

enum class BumpMode : u8 { none, normal_map, tangent_map };

/// The one table configuration in which `LutInput::tangent_half` is not 0.
inline constexpr u32 tangent_configuration = 8;

struct LightingConfig {
    std::array<LightSource, 8> lights; ///< in the order of their slots
    u32 light_count = 0;
    BumpMode bump = BumpMode::none;
    bool renormalize = false;
    u32 bump_unit = 0, shadow_unit = 0; ///< 3 is the procedural texture
    bool shadows = false, invert_shadow = false;
    bool shadow_primary = false, shadow_secondary = false, shadow_alpha = false;
    LutSampler spot, d0, d1, fresnel, reflect_red, reflect_green, reflect_blue;
    std::array<f32, 3> global_ambient{};
    u32 configuration = 0;
    bool fresnel_primary_alpha = false, fresnel_secondary_alpha = false, clamp_highlights = false;
    bool needs_half_vector = false, needs_view = false;
};

using LightingCache = RegisterCache<std::optional<LightingConfig>, 139>;

/// None when lighting is off.
std::optional<LightingConfig> decode_lighting(const Registers& registers);
const LightingConfig* lighting_config(LightingCache& cache, const Registers& registers);

/// Bit t is set when table t is read.
u32 lighting_key(const LightingConfig& config);

/// What the hardware renderer's fragment shader reads.
using LightingWords = std::array<u32, 328>;
void write_lighting_key(const LightingConfig& config, LightingWords& words);

} // namespace gpu
