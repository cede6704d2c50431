// The way of a covered pixel. Groups of them are queued, their fragments are shaded together as one batch,
// and then the groups are tested and merged one after the other in the order they came, which keeps
// overlapping triangles right.
#pragma once

#include "gpu/raster/lanes/colour_write.h"
#include "gpu/raster/lanes/fragment_tests.h"
#include "gpu/raster/lanes/interpolation.h"
#include "gpu/raster/lanes/shading.h"

namespace {

/// Whether a fragment that fails against the depth buffer as it is now need not be shaded. Queued groups may
/// still write to the buffer, but under these functions that only makes it harder to pass. With a stencil, a
/// hidden fragment's alpha decides whether the stencil's actions run.
inline bool can_skip_hidden_fragments(const FragmentState& state) {
    if (!state.depth || (state.depth->stencil && state.alpha_function != CompareFunction::off)) return false;
    const CompareFunction function = state.depth->function;
    return function != CompareFunction::off && function != CompareFunction::always &&
           function != CompareFunction::not_equal;
}

class FragmentQueue {
public:
    explicit FragmentQueue(const RasterJob& job)
        : job_(job), writer_(job), skips_hidden_(can_skip_hidden_fragments(job.state)) {
        batch_.size = 0;
        batch_.planes[zero_plane].fill(Floats{});
        batch_.colours.fill(Words{});
    }

    // `pixel` is the group's first, counted from the job's.
    void add_group(const TriangleSetup& triangle, u32 pixel, const std::array<Floats, 3>& edge_values,
                   Mask covered) {
        constexpr f32 smallest_inv_w = 1e-8f;
        const FragmentState& state = job_.state;
        const GroupSample sample(triangle, edge_values);
        covered &= ~(abs(sample.inv_w) < smallest_inv_w);
        const Floats depth = sample.depth(state.depth_map);
        const Floats steps = state.depth ? depth_steps(*state.depth, depth) : Floats{};

        Mask shaded = covered;
        if (skips_hidden_) {
            shaded &= depth_test(*state.depth, steps, load_pixels(job_.depth, pixel));
            if (!state.depth->stencil && !any(shaded)) {
                stats_.depth_failures += count(covered);
                return;
            }
        }
        const LaneBits chosen = job_.needs.colour ? lane_bits(shaded) : 0;
        depth_steps_[group_count_] = steps;
        groups_[group_count_++] = {pixel, batch_.size, lane_bits(covered), chosen};
        if (chosen != 0) BatchAppender(job_, sample, chosen, batch_).append(depth);
        if (group_count_ == max_groups || batch_.size + lane_count > batch_capacity) flush();
    }

    RasterStats finish() {
        flush();
        return stats_;
    }

private:
    static constexpr u32 max_groups = 48;

    struct QueuedGroup {
        u32 pixel;
        u32 first_fragment;
        LaneBits covered, shaded;
    };

    [[gnu::noinline]] void flush() {
        if (batch_.size > 0) {
            clear_spare_lanes(batch_);
            shade_batch(job_, batch_);
        }
        merge_groups();
        batch_.size = 0;
        group_count_ = 0;
    }

    [[gnu::flatten]] void merge_groups() {
        RasterStats stats = stats_;
        for (u32 k = 0; k < group_count_; ++k) {
            const QueuedGroup& group = groups_[k];
            const Words colours =
                LanePacker(group.shaded).unpack(load<Words>(place_of(batch_.colours, group.first_fragment)));
            Mask alive = lane_mask(group.covered);
            if (job_.state.depth)
                alive = depth_stencil_stage(job_, group.pixel, depth_steps_[k], colours, alive, stats);
            else
                alpha_test(job_.state, colours, alive, stats);
            if (job_.colour.bytes != nullptr) {
                writer_.write_colour(group.pixel, colours, alive);
                stats.pixels_written += count(alive);
            }
        }
        stats_ = stats;
    }

    const RasterJob& job_;
    const ColourWriter writer_;
    const bool skips_hidden_;
    RasterStats stats_;
    u32 group_count_ = 0;
    std::array<QueuedGroup, max_groups> groups_;
    std::array<Floats, max_groups> depth_steps_;
    FragmentBatch batch_;
};

} // namespace
