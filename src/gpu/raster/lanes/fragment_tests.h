// The alpha, stencil and depth tests of a group of fragments, and what they write into the depth buffer.
#pragma once

#include "gpu/raster/lanes/pixels.h"

namespace gpu {

namespace {

constexpr u32 depth_bits = 0xFFFFFF;
constexpr u32 stencil_shift = 24;

template <class Vector> Mask compare_function(CompareFunction function, Vector a, Vector b) {
    switch (function) {
    case CompareFunction::never: return Mask{};
    case CompareFunction::equal: return a == b;
    case CompareFunction::not_equal: return a != b;
    case CompareFunction::less: return a < b;
    case CompareFunction::less_or_equal: return a <= b;
    case CompareFunction::greater: return a > b;
    case CompareFunction::greater_or_equal: return a >= b;
    default: return ~Mask{};
    }
}

/// A depth in 0..1 as the whole number that the buffer would store. Tests compare this too, so that a surface
/// drawn a second time is equal to itself.
inline Floats depth_steps(const DepthBufferState& buffer, Floats depth) {
    return floor(depth * (buffer.bytes_per_pixel == 2 ? 65535.0f : 16777215.0f));
}

inline Mask depth_test(const DepthBufferState& buffer, Floats steps, Words stored) {
    return compare_function(buffer.function, steps, to_floats(Ints(stored & depth_bits)));
}

inline Ints stencil_action(StencilAction action, Ints stored, u8 reference) {
    switch (action) {
    case StencilAction::keep: return stored;
    case StencilAction::zero: return Ints{};
    case StencilAction::replace: return Ints{} + reference;
    case StencilAction::increment: return stored < 255 ? stored + 1 : stored;
    case StencilAction::decrement: return stored > 0 ? stored - 1 : stored;
    case StencilAction::invert: return stored ^ 0xFF;
    case StencilAction::increment_wrap: return (stored + 1) & 0xFF;
    case StencilAction::decrement_wrap: return (stored - 1) & 0xFF;
    }
    return stored;
}

/// Takes the lanes that fail out of `alive` and counts them.
inline void keep_passing(Mask passes, Mask& alive, u32& failures) {
    failures += count(alive & ~passes);
    alive &= passes;
}

inline void alpha_test(const FragmentState& state, Words colors, Mask& alive, RasterStats& stats) {
    if (state.alpha_function == CompareFunction::off) return;
    const Mask passes =
        compare_function(state.alpha_function, Ints(colors >> 24), Ints{} + state.alpha_reference);
    keep_passing(passes, alive, stats.alpha_failures);
}

/// Runs the stencil test on the lanes in `alive`, and gives their pixels with the stencil that its actions
/// leave.
inline Words stencil_stage(const StencilState& stencil, Words pixels, Mask depth_passes, Mask& alive,
                           RasterStats& stats) {
    const Ints stored = Ints(pixels >> stencil_shift);
    const Ints reference = Ints{} + (stencil.reference & stencil.compare_mask);
    const Mask passes = compare_function(stencil.function, reference, stored & stencil.compare_mask);
    const auto after = [&](StencilAction action) {
        return stencil_action(action, stored, stencil.reference);
    };
    const Ints wanted =
        passes ? (depth_passes ? after(stencil.pass) : after(stencil.depth_fail)) : after(stencil.fail);
    const Ints changed_bits = (wanted ^ stored) & stencil.write_mask & alive;
    keep_passing(passes, alive, stats.stencil_failures);
    return pixels ^ Words(changed_bits) << stencil_shift;
}

/// All three tests for the group at `pixel`; gives the lanes that pass. Without a stencil the depth test
/// comes first.
inline Mask depth_stencil_stage(const RasterJob& job, u32 pixel, Floats steps, Words colors, Mask alive,
                                RasterStats& stats) {
    const DepthBufferState& buffer = *job.state.depth;
    Words pixels = load_pixels(job.depth, pixel);
    const Mask depth_passes = depth_test(buffer, steps, pixels);
    if (buffer.stencil) {
        alpha_test(job.state, colors, alive, stats);
        pixels = stencil_stage(*buffer.stencil, pixels, depth_passes, alive, stats);
        keep_passing(depth_passes, alive, stats.depth_failures);
    } else {
        keep_passing(depth_passes, alive, stats.depth_failures);
        alpha_test(job.state, colors, alive, stats);
    }
    if (buffer.depth_write) pixels = alive ? (pixels & ~depth_bits) | Words(truncate(max(steps, 0))) : pixels;
    if (buffer.depth_write || (buffer.stencil && buffer.writes_allowed))
        store_pixels(job.depth, pixel, pixels);
    return alive;
}

} // namespace

} // namespace gpu
