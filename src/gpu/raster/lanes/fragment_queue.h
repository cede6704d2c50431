// Queues covered pixels in groups, and shades the fragments of many groups together as one batch. Then the
// groups are tested and merged one after the other in the order they came, which keeps overlapping triangles
// right.
#pragma once

#include "gpu/raster/lanes/color_write.h"
#include "gpu/raster/lanes/fragment_tests.h"
#include "gpu/raster/lanes/interpolation.h"
#include "gpu/raster/lanes/shading.h"

namespace gpu {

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
        : job(job), writer(job), skips_hidden(can_skip_hidden_fragments(job.state)) {
        batch.size = 0;
        batch.planes[zero_plane].fill(Floats{});
        batch.colors.fill(Words{});
    }

    /// The groups that are added from here on belong to this triangle.
    void start_triangle(const TriangleSetup& setup) {
        triangle = &setup;
        const FragmentState& state = job.state;
        if (job.needs.nearest[0]) nearest[0].start_triangle(setup, 0, state.unit0_projective);
        if (job.needs.nearest[1]) nearest[1].start_triangle(setup, 1, false);
        if (job.needs.nearest[2])
            nearest[2].start_triangle(setup, state.unit2_uses_coordinate1 ? 1 : 2, false);
    }

    /// `pixel` is the first of the group, counted from the job's first.
    void add_group(u32 pixel, const std::array<Floats, 3>& edge_values, Mask covered) {
        constexpr f32 smallest_inv_w = 1e-8f;
        const FragmentState& state = job.state;
        const GroupSample sample(*triangle, edge_values);
        covered &= ~(abs(sample.inv_w) < smallest_inv_w);
        const Floats depth = sample.depth(state.depth_map);
        const Floats steps = state.depth ? depth_steps(*state.depth, depth) : Floats{};

        Mask shaded = covered;
        if (skips_hidden) {
            shaded &= depth_test(*state.depth, steps, load_pixels(job.depth, pixel));
            if (!state.depth->stencil && !any(shaded)) {
                totals.depth_failures += count(covered);
                return;
            }
        }
        const LaneBits chosen = job.needs.color ? lane_bits(shaded) : 0;
        group_depths[group_count] = steps;
        groups[group_count++] = {pixel, batch.size, lane_bits(covered), chosen};
        if (chosen != 0) BatchAppender(job, sample, nearest, chosen, batch).append(depth);
        if (group_count == max_groups || batch.size + lane_count > batch_capacity) flush();
    }

    RasterStats finish() {
        flush();
        return totals;
    }

private:
    static constexpr u32 max_groups = 48;

    struct QueuedGroup {
        u32 pixel;
        u32 first_fragment;
        LaneBits covered, shaded;
    };

    [[gnu::noinline]] void flush() {
        if (batch.size > 0) {
            clear_spare_lanes(job.needs, batch);
            shade_batch(job, batch);
        }
        merge_groups();
        batch.size = 0;
        group_count = 0;
    }

    [[gnu::flatten]] void merge_groups() {
        RasterStats stats = totals;
        for (u32 k = 0; k < group_count; ++k) {
            const QueuedGroup& group = groups[k];
            const Words colors =
                LanePacker(group.shaded).unpack(load<Words>(place_of(batch.colors, group.first_fragment)));
            Mask alive = lane_mask(group.covered);
            if (job.state.depth)
                alive = depth_stencil_stage(job, group.pixel, group_depths[k], colors, alive, stats);
            else
                alpha_test(job.state, colors, alive, stats);
            if (job.color.bytes != nullptr) {
                writer.write_colour(group.pixel, colors, alive);
                stats.pixels_written += count(alive);
            }
        }
        totals = stats;
    }

    const RasterJob& job;
    const ColorWriter writer;
    const bool skips_hidden;
    const TriangleSetup* triangle = nullptr;
    std::array<NearestTexels, texture_unit_count> nearest;
    RasterStats totals;
    u32 group_count = 0;
    std::array<QueuedGroup, max_groups> groups;
    std::array<Floats, max_groups> group_depths;
    FragmentBatch batch;
};

} // namespace

} // namespace gpu
