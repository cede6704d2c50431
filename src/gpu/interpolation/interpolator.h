// Finds the picture between two of the title's own without touching a pixel: a draw is matched with its like
// in the picture before, and is drawn a second time with the uniforms that place it half-way between the two.
// The `Gpu` has an interpolator only while frames are interpolated. Emulation thread.
#pragma once

#include <bitset>
#include <map>
#include <tuple>

#include "gpu/interpolation/report.h"
#include "gpu/shader/unit.h"
#include "gpu/vertex/output_map.h"

namespace gpu {

using FloatUniforms = std::array<Vec4, float_uniform_count>;

/// One of a picture's draws.
struct DrawOccurrence {
    FloatUniforms uniforms{};
    /// What they will be in the next picture if the draw goes on as it did.
    FloatUniforms expected{};
    /// Counts down the pictures in which another jump is a repeated one.
    u8 mark = 0;
    /// It was not where it was expected, by half of its step or more.
    bool is_erratic = false;
    /// A draw of the next picture has been matched with this one.
    bool used = false;
};

/// The draws of a picture that have the same program, vertices and buffers, in their order.
using DrawRecord = std::vector<DrawOccurrence>;

/// What a vertex program does with its uniforms.
struct UniformRoles {
    /// Those that place a vertex, in rising order.
    std::vector<u8> moving;
    /// Those of them that other outputs reach by an index too: they may as well hold numbers of things.
    std::bitset<float_uniform_count> index_like;
};

struct FrameInterpolator {
    /// By a hash of what the draws share.
    std::unordered_map<u64, DrawRecord> previous, current;
    /// By program hash, entry point, the output registers of the position and those of everything else.
    std::map<std::tuple<u64, u32, u16, u16>, UniformRoles> roles;
    OutputMapCache output_maps;
    FloatUniforms blended{};
    InterpolationReport counters;
};

/// Records the draw that is being kicked; `geometry_unit` is null when that stage is off. With `wanted`,
/// gives the uniforms for the picture in between, which the caller may use until the next call. Null when the
/// draw is new, stands still or jumps.
FloatUniforms* interpolate_draw_uniforms(FrameInterpolator& interpolator, const Registers& registers,
                                         const ShaderUnit& vertex_unit, const ShaderUnit* geometry_unit,
                                         bool wanted);

/// The draws recorded so far become those that the next ones are matched with.
InterpolationReport end_interpolation_frame(FrameInterpolator& interpolator);

} // namespace gpu
