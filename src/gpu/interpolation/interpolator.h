// Makes a picture between two of the title's own, without touching a pixel: each draw is matched with the
// same draw in the picture before, and drawn a second time with uniforms that are half-way between the two.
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
    /// What the uniforms will be in the next picture if the draw moves on as before.
    FloatUniforms expected{};
    /// Set by a jump, and counted down with each picture. Until it is 0, another jump counts as a repeated
    /// one.
    u8 mark = 0;
    /// The draw was not where it was expected, but off by more than half of the step that it made.
    bool is_erratic = false;
    /// A draw of the next picture has been matched with this one.
    bool used = false;
};

/// Like draws of one picture, in the order of drawing: they have the same program, vertices and buffers.
using DrawRecord = std::vector<DrawOccurrence>;

/// What a vertex program does with its uniforms.
struct UniformRoles {
    /// The uniforms that a vertex's position is computed from, in rising order.
    std::vector<u8> moving;
    /// Those among `moving` that are only read through an index, and for other outputs too. They may hold
    /// indices instead of places.
    std::bitset<float_uniform_count> index_like;
};

struct FrameInterpolator {
    /// Keyed by a hash of what the draws share.
    std::unordered_map<u64, DrawRecord> previous, current;
    /// Keyed by the program's hash, its entry point, the output registers of the position and those of
    /// everything else.
    std::map<std::tuple<u64, u32, u16, u16>, UniformRoles> roles;
    OutputMapCache output_maps;
    FloatUniforms blended{};
    InterpolationReport counters;
};

/// Records the draw that the title has just started; `geometry_unit` is null when that stage is off. With
/// `wanted`, gives the uniforms for the picture in between, which the caller may use until the next call.
/// Null when the draw is new, stands still or jumps.
FloatUniforms* interpolate_draw_uniforms(FrameInterpolator& interpolator, const Registers& registers,
                                         const ShaderUnit& vertex_unit, const ShaderUnit* geometry_unit,
                                         bool wanted);

/// Ends a picture: the draws of the next one are matched with those that were recorded since the last call.
InterpolationReport end_interpolation_frame(FrameInterpolator& interpolator);

} // namespace gpu
