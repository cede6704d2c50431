// The combiner stages of one draw as a straight list of steps, each of which computes one channel. Everything
// that is the same for all fragments is settled here: the choice of sources and operands, the delayed buffer,
// and stages that only hand values on. Steps whose result nobody reads are left out.
#pragma once

#include <array>

#include "gpu/fragment/fragment_state.h"

namespace gpu {

/// A plane is one channel of many fragments. Each source up to the procedural texture has four planes. Then
/// comes one that holds zeros, then one for the result of each step.
inline constexpr u32 source_plane(CombinerSource source, u32 channel = 0) {
    return 4 * static_cast<u32>(source) + channel;
}
inline constexpr u32 texture_plane(u32 unit) {
    return source_plane(CombinerSource::texture0) + 4 * unit;
}
inline constexpr u32 zero_plane = source_plane(CombinerSource::procedural) + 4;
inline constexpr u32 max_combiner_steps = 4 * combiner_stage_count;
inline constexpr u32 plane_count = zero_plane + 1 + max_combiner_steps;

/// offset + factor * plane. A factor of 1 gives x and a factor of -1 gives 1 - x, both exactly. The zero
/// plane gives a constant.
struct CombinerValue {
    u32 plane = zero_plane;
    f32 factor = 1, offset = 0;
};

struct CombinerStep {
    CombinerOperation operation{};
    std::array<CombinerValue, 6>
        inputs; ///< a, b, c; for a dot product the three channels of a, then those of b
    f32 scale = 1;
    u32 result_plane = 0;
};

struct CombinerProgram {
    std::array<CombinerStep, max_combiner_steps> steps;
    u32 step_count = 0;
    std::array<CombinerValue, 4> result;
    u64 planes_read = 0; ///< a bit for each plane

    // Whether any of the four planes from `first` on is read.
    bool reads_color(u32 first) const { return (planes_read >> first & 0xF) != 0; }
};

/// Sources that `state` has switched off become constants.
CombinerProgram compile_combiners(const FragmentState& state);

} // namespace gpu
