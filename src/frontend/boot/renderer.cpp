/*
 * Creates the hardware renderer for a booted console and attaches it, then sets up what depends on
 * it, the frame interpolation and the texture pack. The creation has three outcomes that the
 * callers keep apart: an error, success without a renderer because software is faster, and a
 * description of the device that draws.
 */
#include "frontend/boot/renderer.h"

#include "base/text.h"
#include "core/hardware_renderer.h"
#include "core/loader/log.h"
#include "core/loader/mods.h"
#include "display/hardware/renderer.h"
#include "display/vulkan/idle_gpus.h"

namespace frontend {

namespace {

using core::loader_log;

constexpr base::Log logger{"morvek"};

/// Gives the renderer's description, or none where drawing in software is the better choice.
base::Result<std::optional<std::string>> attach_new_renderer(const App& app, core::System& system,
                                                             u32 resolution) {
    auto created = display::create_hardware_renderer(
        {.scale = resolution,
         .device = app.window.presenter ? shared_device(*app.window.presenter) : nullptr,
         .program_id = program_id_of(system),
         .accepts_processor = app.args.rasterizer == Rasterizer::hardware});
    TRY(created);
    if (!created->renderer) {
        loader_log.info(
            "{} runs on the processor, where drawing in software is faster; --rasterizer hardware "
            "draws on it anyway",
            created->description);
        return std::nullopt;
    }
    attach_renderer(system, std::move(created->renderer));
    return std::move(created->description);
}

void start_frame_interpolation(core::System& system) {
    if (set_frame_interpolation(system, true))
        loader_log.info("frame interpolation on");
    else
        loader_log.warn("frame interpolation takes the 3D drawn on the GPU and shown with Vulkan, it is off");
}

void warn_of_unused_pack(const std::filesystem::path& folder) {
    std::error_code unreadable;
    // A folder that is missing or can't be read yields the end iterator, just like an empty one,
    // so only a folder with something in it leads to the warning.
    if (std::filesystem::directory_iterator(folder, unreadable) != std::filesystem::directory_iterator())
        loader_log.warn("the texture pack in {} needs the 3D drawn on the GPU, it is left out",
                        base::path_to_text(folder));
}

bool leaves_gpu_idle() {
    const auto reasons = display::reasons_of_idle_gpus();
    for (const std::string& reason : reasons) loader_log.warn("{}", reason);
    return !reasons.empty();
}

} // namespace

bool start_renderer(const App& app, core::System& system, const core::BootConfig& config) {
    // With the setting off this is a success without a description, so the warning below is left
    // to real errors.
    const auto description =
        config.hardware_rasterizer ? attach_new_renderer(app, system, config.resolution) : std::nullopt;
    // The first test is for success, the second for a description inside it.
    const bool on_gpu = description && *description;
    if (on_gpu) loader_log.info("drawing on {} through Vulkan", **description);
    if (!description) loader_log.warn("{}, drawing in software", description.error());

    if (config.frame_interpolation) start_frame_interpolation(system);
    if (config.data_dir && config.texture_packs) {
        // Needs a console with a title, since the program's number is used without a test.
        const auto folder = core::mod_textures_dir(*config.data_dir, *program_id_of(system));
        if (on_gpu)
            use_texture_pack(system, folder);
        else
            warn_of_unused_pack(folder);
    }
    // The order matters, as `leaves_gpu_idle` also logs its reasons: it is asked only if hardware
    // was wanted and isn't in use. With no reason found the result is true, though the console
    // draws in software.
    return on_gpu || !config.hardware_rasterizer || !leaves_gpu_idle();
}

void start_test_pattern_renderer(const App& app, core::System& system, const core::BootConfig& config) {
    if (!config.hardware_rasterizer) return;
    const auto description = attach_new_renderer(app, system, config.resolution);
    if (!description)
        logger.warn("the 3D can't draw on the GPU, {}", description.error());
    else if (*description)
        logger.info("the 3D draws on {}", **description);
}

} // namespace frontend
