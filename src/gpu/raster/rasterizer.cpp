#include "gpu/raster/rasterizer.h"

#include <algorithm>
#include <vector>

#include "base/work_pool.h"
#include "gpu/formats/tiling.h"
#include "gpu/raster/raster_job.h"
#include "gpu/raster/triangle_setup.h"

namespace {

/// Below this many pixels in the bounding boxes of its triangles, a draw is not worth waking the pool.
constexpr u64 smallest_parallel_area = 4096;

RasterizeTriangles* rasterizer_for(RasterLanes lanes) {
    switch (lanes) {
    case RasterLanes::sixteen: return rasterize_triangles_avx512;
    case RasterLanes::eight: return rasterize_triangles_avx2;
    default: return rasterize_triangles_sse2;
    }
}

FragmentNeeds fragment_needs(const FragmentState& state, const CombinerProgram& combiners,
                             bool writes_colour) {
    FragmentNeeds needs{.colour = writes_colour || state.alpha_function != CompareFunction::off};
    needs.primary = combiners.reads_colour(source_plane(CombinerSource::primary));
    for (u32 unit = 0; unit < needs.texture.size(); ++unit)
        needs.texture[unit] = combiners.reads_colour(texture_plane(unit));
    needs.lighting = combiners.reads_colour(source_plane(CombinerSource::fragment_primary)) ||
                     combiners.reads_colour(source_plane(CombinerSource::fragment_secondary));
    if (needs.lighting && state.lighting->bump != BumpMode::none)
        needs.texture[state.lighting->bump_unit] = true;
    if (needs.lighting && state.lighting->shadows) needs.texture[state.lighting->shadow_unit] = true;
    return needs;
}

RasterJob make_job(BufferRows* colour, BufferRows* depth, const AssembledTriangles& triangles,
                   const FragmentState& state) {
    RasterJob job{triangles, state, compile_combiners(state)};
    job.needs = fragment_needs(state, job.combiners, colour != nullptr);
    job.pixel_count = ~u32{0};
    const auto hold = [&](BufferRows& rows) {
        job.first_pixel = rows.offset / rows.bytes_per_pixel;
        job.pixel_count = static_cast<u32>(rows.bytes().size() / rows.bytes_per_pixel);
        return PixelStore{rows.bytes().data(), rows.bytes_per_pixel};
    };
    if (colour) job.colour = hold(*colour);
    if (depth) job.depth = hold(*depth);
    return job;
}

/// For each strip of 8 buffer rows, and for all of them together, a bit for every triangle that may touch it.
class StripBins {
public:
    StripBins(const RasterJob& job, const PixelRectangle& limit)
        : whole(limit), height(static_cast<i32>(job.state.area.height)), first_strip(strip_of(limit.y1 - 1)),
          strips(strip_of(limit.y0) + 1 - first_strip), words((job.triangles.indices.size() / 3 + 63) / 64),
          bins((strips + 1) * words) {
        for (size_t triangle = 0; triangle < job.triangles.indices.size() / 3; ++triangle)
            add(triangle, bounding_pixels(triangle_vertices(job.triangles, triangle), limit));
    }

    size_t count() const { return strips; }
    u64 area() const { return box_areas; }
    std::span<const u64> triangles_of(size_t strip) const { return {&bins[strip * words], words}; }
    std::span<const u64> all_triangles() const { return triangles_of(strips); }

    PixelRectangle pixels_of(size_t strip) const {
        const i32 top = height - static_cast<i32>((first_strip + strip) * tile_size);
        return {whole.x0, std::max(whole.y0, top - i32{tile_size}), whole.x1, std::min(whole.y1, top)};
    }

private:
    size_t strip_of(i32 y) const { return static_cast<size_t>(height - 1 - y) / tile_size; }

    void add(size_t triangle, const PixelRectangle& box) {
        if (is_empty(box)) return;
        box_areas += static_cast<u64>((box.x1 - box.x0) * (box.y1 - box.y0));
        const auto mark = [&](size_t bin) { bins[bin * words + triangle / 64] |= u64{1} << triangle % 64; };
        for (size_t strip = strip_of(box.y1 - 1); strip <= strip_of(box.y0); ++strip)
            mark(strip - first_strip);
        mark(strips);
    }

    PixelRectangle whole;
    i32 height;
    size_t first_strip, strips, words;
    std::vector<u64> bins;
    u64 box_areas = 0;
};

void add_stats(RasterStats& total, const RasterStats& part) {
    total.pixels_written += part.pixels_written;
    total.depth_failures += part.depth_failures;
    total.stencil_failures += part.stencil_failures;
    total.alpha_failures += part.alpha_failures;
}

} // namespace

RasterLanes widest_raster_lanes() {
    if (__builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512dq") &&
        __builtin_cpu_supports("avx512bw") && __builtin_cpu_supports("avx512vl"))
        return RasterLanes::sixteen;
    return __builtin_cpu_supports("avx2") ? RasterLanes::eight : RasterLanes::four;
}

void raster_in_parallel(BufferRows* colour, BufferRows* depth, const AssembledTriangles& triangles,
                        RowRange rows, const FragmentState& state, RasterStats& stats,
                        RasterOptions options) {
    const DrawArea& area = state.area;
    PixelRectangle limit = area.rectangle;
    limit.y0 = std::max(limit.y0, static_cast<i32>(area.height - rows.end));
    limit.y1 = std::min(limit.y1, static_cast<i32>(area.height - rows.first));
    if (is_empty(limit) || triangles.indices.empty()) return;

    const RasterJob job = make_job(colour, depth, triangles, state);
    const StripBins bins(job, limit);
    RasterizeTriangles* const rasterize = rasterizer_for(options.lanes);
    // Where the width is not whole tiles, the last pixels of one strip share their bytes with the next.
    const bool in_strips = bins.area() >= smallest_parallel_area && area.width % tile_size == 0;
    if (in_strips && !colour && !depth) return;
    if (!in_strips || !options.all_cores)
        return add_stats(stats, rasterize(job, bins.all_triangles(), limit));

    std::vector<RasterStats> strip_stats(bins.count());
    base::WorkPool::shared().parallel_for(bins.count(), [&](size_t strip) {
        strip_stats[strip] = rasterize(job, bins.triangles_of(strip), bins.pixels_of(strip));
    });
    for (const RasterStats& part : strip_stats) add_stats(stats, part);
}
