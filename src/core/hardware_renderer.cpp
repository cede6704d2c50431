#include "core/hardware_renderer.h"

#include "core/gpu_view.h"
#include "gpu/log.h"

#include "core/system.h"

namespace core {

void attach_renderer(System& system, std::unique_ptr<gpu::Renderer> renderer) {
    system.gpu.renderer = std::move(renderer);
    // What was drawn into pages before they were freed must not arrive once they belong to somebody else.
    system.memory.before_reuse = [&system](u32 physical_address, u32 length) {
        write_back_drawn(system, gpu_view(system).to_virtual(physical_address), length);
    };
}

bool can_interpolate_frames(const System& system) {
    return system.gpu.renderer && system.gpu.renderer->shown_from_gpu();
}

void drop_lost_renderer(System& system) {
    if (!system.gpu.renderer || !system.gpu.renderer->lost()) return;
    gpu::gpu_log.warn("the GPU stopped working, drawing in software");
    system.gpu.renderer.reset();
}

} // namespace core
