// Has a scene drawn twice through command lists, by the hardware renderer on lavapipe and in software, and
// compares what arrives in guest memory. For a renderer at a higher resolution the software draws that much
// larger, and is compared in the pixels that the renderer hands back.
#pragma once

#include "support/log_capture.h"
#include "support/raster_scene.h"
#include "support/vulkan.h"

/// What a scene is drawn on: 128 by 64 of the console's pixels.
struct Canvas : RasterScene {
    static constexpr u32 columns = 128, rows = 64;

    explicit Canvas(u32 factor) : RasterScene(columns * factor, rows * factor), zoom(factor) {}

    /// In the console's pixels.
    void set_viewport(i32 x, i32 y, u32 viewport_width, u32 viewport_height);
    u32 depth_size() const;

    /// Clears both buffers with memory fills.
    void clear();
    /// Fills both buffers in their present formats, as the processor would write them.
    void fill_with_noise(SceneRandom& random);

    /// Every lookup table gets a wavy curve of its own.
    void load_tables(SceneRandom& random);

    const u32 zoom;
};

/// Moves the corners to places that every resolution rounds alike.
std::vector<gpu::ShadedVertex> on_grid(std::vector<gpu::ShadedVertex> vertices);

struct Difference {
    u64 pixels = 0;
    u64 drawn = 0; ///< pixels that do not have the colour of `Canvas::clear`
    u64 wrong = 0;

    /// At most 0.15 % of the pixels.
    bool is_small() const { return wrong * 10000 <= pixels * 15; }
};

/// It fails the test when a draw does not reach the GPU. The renderer's switches are read when it is made.
class DrawComparison {
public:
    explicit DrawComparison(u32 scale);

    /// A pixel is wrong when a channel is off by more than 4 of 255 and `steps` steps of a 16-bit format; or
    /// when its depth or stencil differs. Keeps both pictures and their difference under the name.
    Difference compare(std::string_view name, const std::function<void(Canvas&)>& scene, u32 steps = 1);

    /// The pipeline that the last draw used.
    static VkPipeline bound_pipeline();

private:
    /// Otherwise lavapipe keeps only 8 bits of a filtered texel, whose rounding the combiners can magnify.
    ScopedVariable exact_filter{"GALLIVM_PERF", "no_aos_sampling"};
    ValidatedVulkan vulkan;

public:
    LogCapture log{base::LogLevel::debug};

private:
    Canvas software, hardware{1};
};
