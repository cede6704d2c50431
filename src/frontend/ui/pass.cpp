#include "frontend/ui/pass.h"

#include "base/log/log.h"
#include "core/hardware_renderer.h"
#include "core/screens.h"
#include "frontend/app.h"
#include "frontend/attention.h"
#include "frontend/boot/notices.h"
#include "frontend/input/pointer.h"
#include "frontend/ui/menus.h"
#include "frontend/ui/views.h"
#include "frontend/window/size.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek"};

display::OverlayFrame handle_ui_commands(App& app, platform::Window& window) {
    if (!app.window.gui) return {};
    gui::Gui& gui = *app.window.gui;
    const gui::Canvas canvas{window.inner_size(), window.scale_factor()};
    UiFrame frame = gather_frame(app, canvas);
    display::OverlayFrame overlay =
        gui.run_frame(canvas, frame.now, !attention(app).on_game, [&] { show_menus(frame); });
    gui.update_window(window);

    if (frame.chat_opened) take_input_away(app);
    for (const UiCommand& command : frame.commands) run_ui_command(app, command);
    return overlay;
}

gpu::ScreenImage lent(const Picture& picture) {
    const std::shared_ptr<void> no_owner;
    return {gpu::CpuPicture{{no_owner, &picture.rgba}}, picture.width, picture.height};
}

/// All that lay on the old device goes with it: the renderer, and the textures that the menus sent only once.
void replace_lost_device(App& app) {
    if (app.game && drop_shared_renderer(*app.game->system)) app.ui.message = lost_renderer_notice;
    if (const auto restarted = restart_vulkan(*app.window.presenter); !restarted)
        app.window.ending = base::fail("presentation failed: the GPU stopped working, {}", restarted.error());
    app.window.gui.emplace();
    app.ui.background_path.reset();
    app.ui.background_texture.reset();
}

} // namespace

display::ScreenImages screens_to_present(App& app) {
    const HookDisplay& hooks = app.hook_display;
    if (hooks.frame_shown) return {lent(hooks.top_image), lent(hooks.bottom_image)};
    if (!app.game) return {};

    core::System& system = *app.game->system;
    display::ScreenImages images{present_screen_image(system, core::Screen::top),
                                 present_screen_image(system, core::Screen::bottom)};
    if (app.effective_settings.stereo != display::Stereo::off && shows_two_eyes(system)) {
        const auto on_gpu = right_eye_image(system);
        images.right = on_gpu ? *on_gpu : screen_image(system, core::Screen::top, core::Eye::right);
    }
    return images;
}

void note_present_result(WindowState& window, const base::Result<void, display::PresentError>& result,
                         Instant now) {
    constexpr std::chrono::seconds patience{2};
    if (result) return window.failing_since.reset();
    if (result.error().swapchain_recreated) return;

    if (!window.failing_since) {
        logger.error("presentation failed: {}", result.error().text);
        window.failing_since = now;
    } else if (now - *window.failing_since >= patience) {
        window.ending = base::fail("presentation failed: {}", result.error().text);
    }
}

void ui_pass(App& app) {
    if (!app.window.presenter) return;
    Presenter& presenter = *app.window.presenter;
    const display::OverlayFrame overlay = handle_ui_commands(app, presenter.window);
    const auto result = present_frame(presenter, screen_view(app), screens_to_present(app), overlay);
    note_present_result(app.window, result, app.clock.now());
    if (!result && result.error().device_lost) replace_lost_device(app);
}

} // namespace frontend
