#include "core/hardware_renderer.h"

#include "core/gpu_view.h"
#include "gpu/log.h"
#include "gpu/pack/pack.h"

#include "core/system.h"

namespace core {

namespace {

void drop_renderer(System& system) {
    write_back_drawn(system, 0, UINT32_MAX);
    gpu::gpu_log.warn("the GPU stopped working, drawing in software");
    system.gpu.renderer.reset();
    set_frame_interpolation(system, false);
    set_texture_pack(system.gpu.raster.texture_cache, nullptr);
}

} // namespace

void attach_renderer(System& system, std::unique_ptr<gpu::Renderer> renderer) {
    system.gpu.renderer = std::move(renderer);
    // What was drawn into pages before they were freed must not be written back once they belong to somebody
    // else.
    system.memory.before_reuse = [&system](u32 physical_address, u32 length) {
        write_back_drawn(system, gpu_view(system).to_virtual(physical_address), length);
    };
}

bool set_frame_interpolation(System& system, bool wanted) {
    system.pacing = {};
    return set_frame_interpolation(system.gpu, wanted);
}

bool interpolates_frames(const System& system) {
    return system.gpu.frame_interpolator != nullptr;
}

void use_texture_pack(System& system, const std::filesystem::path& folder) {
    set_texture_pack(system.gpu.raster.texture_cache, gpu::load_texture_pack(folder));
}

void drop_lost_renderer(System& system) {
    if (!system.gpu.renderer) return;
    system.gpu.renderer->end_frame();
    if (system.gpu.renderer->lost()) drop_renderer(system);
}

bool drop_shared_renderer(System& system) {
    const bool shared = system.gpu.renderer && system.gpu.renderer->shown_from_gpu();
    if (shared) drop_renderer(system);
    return shared;
}

} // namespace core
