// The set-up of the fourth texture, which is computed from its coordinates and lookup tables alone.
#pragma once

#include <array>
#include <optional>

#include "gpu/registers.h"

namespace gpu {

/// The codes without a name clamp to 0..1.
enum class ProceduralClamp : u8 { zero_above_one, to_one, repeat, mirrored_repeat, pulse };

/// Whether cells are moved along this axis, like bricks: every other pair of rows, counted along the other
/// axis.
enum class ProceduralShift : u8 { none, odd, even };

/// How (u, v) becomes one value. The codes without a name give 0.
enum class ProceduralMapping : u8 {
    u,
    u_squared,
    v,
    v_squared,
    mean,
    mean_of_squares,
    radius,
    minimum,
    maximum,
    mean_and_radius,
};

struct ProceduralAxis {
    ProceduralClamp clamp{};
    ProceduralShift shift{};
    f32 noise_amplitude = 0, noise_phase = 0, noise_frequency = 0;
};

struct ProceduralConfig {
    u32 coordinate_set = 0;
    ProceduralAxis u, v;
    ProceduralMapping color_mapping{}, alpha_mapping{};
    bool separate_alpha = false, noise = false, interpolates = false;
    u32 table_width = 0, table_offset = 0;
};

/// None when the procedural texture is off.
std::optional<ProceduralConfig> procedural_config(const Registers& registers);

} // namespace gpu
