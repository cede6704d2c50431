#include "frontend/boot/renderer.h"

#include "base/text.h"
#include "core/hardware_renderer.h"
#include "core/loader/log.h"
#include "core/loader/mods.h"
#include "display/hardware/renderer.h"

namespace frontend {

namespace {

using core::loader_log;

constexpr base::Log logger{"morvek"};

/// Gives the renderer's description.
base::Result<std::string> attach_new_renderer(const App& app, core::System& system, u32 resolution) {
    auto created = display::create_hardware_renderer(
        {.scale = resolution,
         .device = app.window.presenter ? shared_device(*app.window.presenter) : nullptr,
         .program_id = program_id_of(system)});
    TRY(created);
    attach_renderer(system, std::move(created->renderer));
    return std::move(created->description);
}

void warn_of_unused_pack(const std::filesystem::path& folder) {
    std::error_code unreadable;
    if (std::filesystem::directory_iterator(folder, unreadable) != std::filesystem::directory_iterator())
        loader_log.warn("the texture pack in {} needs the 3D drawn on the GPU, it is left out",
                        base::path_to_text(folder));
}

} // namespace

void start_renderer(const App& app, core::System& system, const core::BootConfig& config) {
    bool on_gpu = false;
    if (config.hardware_rasterizer) {
        const auto description = attach_new_renderer(app, system, config.resolution);
        on_gpu = description.ok();
        if (on_gpu)
            loader_log.info("drawing on {} through Vulkan", *description);
        else
            loader_log.warn("{}, drawing in software", description.error());
    }
    if (config.frame_interpolation && !can_interpolate_frames(system))
        loader_log.warn("frame interpolation takes the 3D drawn on the GPU and shown with Vulkan, it is off");
    if (config.data_dir && config.texture_packs && !on_gpu)
        warn_of_unused_pack(core::mod_textures_dir(*config.data_dir, *program_id_of(system)));
}

void start_test_pattern_renderer(const App& app, core::System& system, const core::BootConfig& config) {
    if (!config.hardware_rasterizer) return;
    if (const auto description = attach_new_renderer(app, system, config.resolution))
        logger.info("the 3D draws on {}", *description);
    else
        logger.warn("the 3D can't draw on the GPU, {}", description.error());
}

} // namespace frontend
