#include "gpu/raster/rasterizer.h"

#include <algorithm>
#include <vector>

#include "base/work_pool.h"
#include "gpu/formats/tiling.h"
#include "gpu/raster/raster_job.h"

namespace gpu {

namespace {

/// Below this many pixels in the bounding boxes of the triangles, it is not worth waking the pool.
constexpr u64 smallest_parallel_area = 4096;

RasterizeTriangles* rasterizer_for(RasterLanes lanes) {
    switch (lanes) {
    case RasterLanes::sixteen: return rasterize_triangles_avx512;
    case RasterLanes::eight: return rasterize_triangles_avx2;
    default: return rasterize_triangles_sse2;
    }
}

FragmentNeeds fragment_needs(const FragmentState& state, const CombinerProgram& combiners,
                             bool writes_color) {
    FragmentNeeds needs{.color = writes_color || state.alpha_function != CompareFunction::off};
    needs.primary = combiners.reads_color(source_plane(CombinerSource::primary));
    for (u32 unit = 0; unit < needs.texture.size(); ++unit)
        needs.texture[unit] = combiners.reads_color(texture_plane(unit));
    needs.lighting = combiners.reads_color(source_plane(CombinerSource::fragment_primary)) ||
                     combiners.reads_color(source_plane(CombinerSource::fragment_secondary));
    if (needs.lighting && state.lighting->bump != BumpMode::none)
        needs.texture[state.lighting->bump_unit] = true;
    if (needs.lighting && state.lighting->shadows) needs.texture[state.lighting->shadow_unit] = true;
    for (u32 unit = 0; unit < texture_unit_count; ++unit)
        needs.nearest[unit] = needs.texture[unit] && takes_single_texels(state.textures[unit]);
    return needs;
}

RasterJob make_job(RasterDraw& draw) {
    RasterJob job{draw.triangles, draw.state, compile_combiners(draw.state)};
    job.needs = fragment_needs(draw.state, job.combiners, draw.color.has_value());
    job.pixel_count = ~u32{0};
    const auto hold = [&](BufferRows& rows) {
        job.first_pixel = rows.offset / rows.bytes_per_pixel;
        job.pixel_count = static_cast<u32>(rows.bytes().size() / rows.bytes_per_pixel);
        return PixelStore{rows.bytes().data(), rows.bytes_per_pixel};
    };
    if (draw.color) job.color = hold(*draw.color);
    if (draw.depth) job.depth = hold(*draw.depth);
    return job;
}

void add_stats(RasterStats& total, const RasterStats& part) {
    total.pixels_written += part.pixels_written;
    total.depth_failures += part.depth_failures;
    total.stencil_failures += part.stencil_failures;
    total.alpha_failures += part.alpha_failures;
}

/// Where the width is no multiple of 8, the last pixels of one strip share their bytes with the next.
bool has_separate_strips(const RasterDraw& draw) {
    return draw.state.area.width % tile_size == 0;
}

bool is_worth_strips(std::span<const RasterDraw> draws) {
    u64 area = 0;
    for (const RasterDraw& draw : draws) area += draw.bins.area();
    return area >= smallest_parallel_area && std::ranges::all_of(draws, has_separate_strips);
}

/// Whether the draw can be left out: it has no triangles, or it is large and only counts fragments, since it
/// has no buffers.
bool is_skipped(const RasterDraw& draw) {
    return draw.bins.area() == 0 || (!draw.color && !draw.depth && is_worth_strips({&draw, 1}));
}

/// A draw on its way through the strips; each has its own counts, since any core may take it.
struct StripwiseDraw {
    RasterDraw& draw;
    RasterJob job;
    std::vector<RasterStats> strip_stats;

    explicit StripwiseDraw(RasterDraw& whole)
        : draw(whole), job(make_job(draw)), strip_stats(draw.bins.end() - draw.bins.first()) {}

    void draw_strip(size_t strip, RasterizeTriangles* rasterize) {
        const StripBins& bins = draw.bins;
        if (strip >= bins.first() && strip < bins.end())
            strip_stats[strip - bins.first()] =
                rasterize(job, bins.triangles_of(strip), bins.pixels_of(strip));
    }
};

/// Each core takes one strip through all draws. So the cores wait for each other only once, and the strip
/// stays in the core's cache.
void draw_in_strips(std::span<RasterDraw> draws, RasterizeTriangles* rasterize) {
    base::FrameVector<StripwiseDraw> parts;
    parts.reserve(draws.size());
    size_t first = SIZE_MAX, end = 0;
    for (RasterDraw& draw : draws) {
        if (is_skipped(draw)) continue;
        parts.emplace_back(draw);
        first = std::min(first, draw.bins.first());
        end = std::max(end, draw.bins.end());
    }
    if (parts.empty()) return;

    base::WorkPool::shared().parallel_for(end - first, [&](size_t k) {
        for (StripwiseDraw& part : parts) part.draw_strip(first + k, rasterize);
    });
    for (const StripwiseDraw& part : parts)
        for (const RasterStats& stats : part.strip_stats) add_stats(part.draw.stats, stats);
}

} // namespace

RasterLanes widest_raster_lanes() {
    if (__builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512dq") &&
        __builtin_cpu_supports("avx512bw") && __builtin_cpu_supports("avx512vl"))
        return RasterLanes::sixteen;
    return __builtin_cpu_supports("avx2") ? RasterLanes::eight : RasterLanes::four;
}

void raster_in_parallel(std::span<RasterDraw> draws, RasterOptions options) {
    RasterizeTriangles* const rasterize = rasterizer_for(options.lanes);
    if (options.all_cores && is_worth_strips(draws)) return draw_in_strips(draws, rasterize);
    for (RasterDraw& draw : draws) {
        if (!is_skipped(draw))
            draw.stats = rasterize(make_job(draw), draw.bins.all_triangles(), draw.bins.all_pixels());
    }
}

} // namespace gpu
