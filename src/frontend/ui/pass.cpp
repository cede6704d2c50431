/*
 * Draws one picture for the window in each pass. The menus run first and list commands, which are
 * carried out once the menus are done, so that what they change is already in the picture
 * presented next. A description of that picture is compared with the last one kept in
 * `WindowState`, and presenting is skipped when nothing differs. A failed present clears that
 * description, and the kind of failure decides between trying again, a new surface or device, and
 * OpenGL.
 */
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

// The frame holds references and spans into `App`, which a command may change. So the commands run
// after `run_frame` has returned, and from then on only the frame's own list is read.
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
    // A shared pointer made from an empty owner points at the pixels without keeping them alive.
    // The picture must stay in place, unchanged, until the screen image has been used.
    const std::shared_ptr<void> no_owner;
    return {gpu::CpuPicture{{no_owner, &picture.rgba}}, picture.width, picture.height};
}

/// All that lies on the presenter's device goes with it: the renderer, and the textures that the menus sent
/// only once.
void leave_device(App& app) {
    if (app.game && drop_shared_renderer(*app.game->system)) app.ui.message = lost_renderer_notice;
    app.window.gui.emplace();
    // The path names the file whose picture is shown. It goes together with the texture, or it
    // would claim a picture that is no longer there.
    app.ui.background_path.reset();
    app.ui.background_texture.reset();
}

/// The last resort, after which a failure ends the program.
void present_with_opengl(App& app, std::string_view failure) {
    Presenter& presenter = *app.window.presenter;
    if (!std::holds_alternative<GlBackend>(presenter.backend)) {
        const platform::Window& window = presenter.window;
        const bool fills_monitor = window.is_fullscreen() || window.is_maximized();
        // A window that fills its monitor has a size unfit for an ordinary window, so one is
        // computed from the layout instead.
        const platform::PixelSize size =
            fills_monitor ? window_size_for_layout(app, window.monitor()) : window.inner_size();
        logger.warn("presentation failed: {}, presenting with OpenGL instead", failure);
        const auto switched = switch_to_opengl(presenter, {"Morvek", size});
        // The failures so far belong to Vulkan. Were they kept, the first failure under OpenGL
        // could already count as lasting and end the program.
        if (switched) return app.window.failing_since.reset();
        logger.error("{}", switched.error());
    }
    // Reached when OpenGL was already in use or could not be started. The ending carries the
    // failure to present; why the switch failed is only in the log.
    app.window.ending = base::fail("presentation failed: {}", failure);
}

void restart_presenter(App& app) {
    Presenter& presenter = *app.window.presenter;
    // A new surface is the cheaper way and keeps the device with all that lies on it. Only if that
    // fails is the device given up, and what lies on it must go before Vulkan restarts.
    const auto renewed = renew_surface(presenter);
    if (renewed) return;
    logger.info("starting Vulkan anew, {}", renewed.error());
    leave_device(app);
    restart_vulkan(presenter);
}

/// Whether the window would show something else than it does. A picture that comes back from the GPU arrives
/// a few frames late, so the last one is drawn some times more.
bool changes_picture(WindowState& window, ShownPicture next) {
    // A new picture sets the count to 0 and is drawn. The next four equal ones count 1 to 4 and
    // are drawn too, and the fifth is not.
    constexpr u32 enough_repeats = 4;
    const bool changes = window.shown != next;
    window.repeated_draws = changes ? 0 : window.repeated_draws + 1;
    if (changes) window.shown = std::move(next);
    return window.repeated_draws <= enough_repeats;
}

ShownPicture picture_of(const App& app, const display::OverlayFrame& overlay) {
    ShownPicture picture{
        .size = app.window.presenter->window.inner_size(), .view = screen_view(app), .menus = overlay.meshes};
    if (app.game) {
        const core::System& system = *app.game->system;
        picture.console = &system;
        // The cycle count grows as the console runs, so a running title counts as a change even if
        // its pixels stay the same, while one that stands still does not.
        picture.cycle = elapsed_cycles(system);
        picture.inbetween = shows_inbetween(system);
    }
    return picture;
}

} // namespace

display::ScreenImages screens_to_present(App& app) {
    const HookDisplay& hooks = app.hook_display;
    // The hooks' pictures come first, even while a game runs.
    if (hooks.frame_shown) return {lent(hooks.top_image), lent(hooks.bottom_image)};
    if (!app.game) return {};

    core::System& system = *app.game->system;
    display::ScreenImages images{present_screen_image(system, core::Screen::top),
                                 present_screen_image(system, core::Screen::bottom)};
    // The right eye costs a further image, so it is fetched only if the settings ask for depth and
    // the title draws for both eyes. Without an image on the GPU, the one from `screen_image` is
    // taken.
    if (app.effective_settings.stereo != display::Stereo::off && shows_two_eyes(system)) {
        const auto on_gpu = right_eye_image(system);
        images.right = on_gpu ? *on_gpu : screen_image(system, core::Screen::top, core::Eye::right);
    }
    return images;
}

bool fails_for_good(WindowState& window, const base::Result<void, display::PresentError>& result,
                    Instant now) {
    constexpr std::chrono::seconds patience{2};
    // Fewer failures than this in all that time may only mean that the computer has slept.
    constexpr u32 least = 10;
    // Only a success ends the series. A passing error neither counts nor ends it.
    if (result) window.failing_since.reset();
    if (result || result.error().passing) return false;

    if (!window.failing_since) {
        logger.error("presentation failed: {}", result.error().text);
        window.failing_since = now;
        window.failures = 0;
    }
    // Both limits must be met. At 60 failures a second the tenth comes after 0.15 seconds, but the
    // answer is no until two seconds have passed. Two failures with an hour between them are too
    // few.
    return ++window.failures >= least && now - *window.failing_since >= patience;
}

bool ui_pass(App& app) {
    if (!app.window.presenter) return true;
    Presenter& presenter = *app.window.presenter;
    if (!presenter.window.is_in_sight()) {
        // Forgetting the picture makes the first pass after the window is back in sight draw it.
        app.window.shown.reset();
        return false;
    }
    const display::OverlayFrame overlay = handle_ui_commands(app, presenter.window);
    // Texture changes come with this overlay only, so it is presented even when the picture is the
    // same.
    const bool changes_textures = !overlay.texture_updates.empty() || !overlay.textures_to_free.empty();
    // The hooks' pictures may change at any time, so the window is drawn again.
    if (app.hook_display.frame_shown) app.window.shown.reset();
    const bool changes = changes_picture(app.window, picture_of(app, overlay));
    if (!changes && !changes_textures) return false;

    const auto result = present_frame(presenter, screen_view(app), screens_to_present(app), overlay);
    // The window did not get this picture. Without the reset, the next pass could take it for
    // shown and not try again.
    if (!result) app.window.shown.reset();
    if (fails_for_good(app.window, result, app.clock.now())) {
        leave_device(app);
        present_with_opengl(app, result.error().text);
    } else if (!result && result.error().presenter_lost) {
        restart_presenter(app);
    }
    return true;
}

} // namespace frontend
