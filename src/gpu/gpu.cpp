/*
 * Creates and destroys the GPU's state, and passes two requests on to the renderer, if there is
 * one: writing memory back and switching frame interpolation.
 */
#include "gpu/gpu.h"

#include <atomic>

#include "gpu/interpolation/interpolator.h"
#include "gpu/log.h"
#include "gpu/renderer.h"
#include "gpu/vertex/workspace.h"

namespace gpu {

namespace {

std::atomic<u64> instances = 0;

} // namespace

Gpu::Gpu()
    : observer(std::make_unique<NullObserver>()), vertex_workspace(std::make_unique<VertexWorkspace>()),
      instance_id(instances++) {
    default_attributes.fill(default_vector);
    OnceATitle::begin_title();
}

// Defined here because the header only declares the types that several `unique_ptr` members own.
Gpu::~Gpu() = default;

void write_back_region(Gpu& gpu, GpuMemoryView& view, u32 address, u64 size) {
    if (!gpu.renderer) return;
    // A failure is only logged; the caller goes on without knowing.
    if (const auto written = gpu.renderer->write_back(view, {address, size}); !written)
        gpu_log.error("the GPU could not write back a buffer, {}", written.error());
}

bool set_frame_interpolation(Gpu& gpu, bool wanted) {
    const bool on = wanted && gpu.renderer && gpu.renderer->shown_from_gpu();
    if (gpu.renderer) gpu.renderer->forget_surface_marks(false);
    // Switching on again replaces the old interpolator, so its recorded draws are dropped.
    gpu.frame_interpolator = on ? std::make_unique<FrameInterpolator>() : nullptr;
    return on;
}

} // namespace gpu
