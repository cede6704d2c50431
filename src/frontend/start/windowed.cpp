/*
 * Brings the program up around a window and runs it until app.window.ending is set. The event loop
 * comes first, then the devices, the window, the background work and last the first game. After
 * that polls and frames take turns, and both work on the same App. Missing controllers only lead
 * to a warning, while a missing event loop, presenter or first game ends the run with an error.
 */
#include "frontend/start/windowed.h"

#include "base/log/log.h"
#include "frontend/boot/boot.h"
#include "frontend/chat/overlay.h"
#include "frontend/frame/driver.h"
#include "frontend/input/gui_events.h"
#include "frontend/input/keys.h"
#include "frontend/input/pointer.h"
#include "frontend/library/upkeep.h"
#include "frontend/multiplayer/rooms.h"
#include "frontend/window/size.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek"};
constexpr base::Log gamepad_logger{"morvek::gamepad"};

void open_gamepads(App& app) {
    if (auto hub = platform::GamepadHub::start())
        app.gamepads.hub.emplace(std::move(*hub));
    else
        gamepad_logger.warn("controllers are not available, {}", hub.error());
}

void open_sound(App& app) {
    AudioOutput& output = app.audio.emplace();
    output.volume = volume_in_force(app.settings);
    audio_output_open(output);
}

base::Result<void> open_window(App& app) {
    const platform::WindowAttributes attributes{"Morvek",
                                                window_size_for_layout(app, platform::primary_monitor())};
    // The command line wins over the settings.
    const display::BackendKind wanted = app.args.renderer.value_or(app.settings.renderer);
    auto presenter = create_presenter(attributes, wanted);
    // Only Vulkan has a fallback; when OpenGL was asked for and fails, nothing else is tried. The
    // first error is logged here because the assignment below replaces it.
    if (!presenter && wanted == display::BackendKind::Vulkan) {
        logger.warn("could not start the Vulkan backend, {}, presenting with OpenGL instead",
                    presenter.error());
        presenter = create_presenter(attributes, display::BackendKind::OpenGl);
    }
    if (!presenter)
        return base::fail("could not start the {} backend: {}. Morvek needs a graphics driver with Vulkan or "
                          "OpenGL 3.3, and installing or updating it usually helps.",
                          backend_name(wanted), presenter.error());

    // Names the backend that the presenter really has, which after a fallback is not the wanted
    // one.
    logger.info("presenting with the {} backend", backend_name(*presenter));
    app.window.presenter.emplace(std::move(*presenter));
    app.window.gui.emplace();
    app.window.monitor_is_guessed = platform::is_on_wayland();
    return {};
}

} // namespace

base::Result<void> run_in_window(App& app) {
    auto created = platform::EventLoop::create();
    if (!created) {
        logger.error("no display was found; --headless runs a title without one");
        return base::fail("could not create an event loop, {}", created.error());
    }
    platform::EventLoop& events = app.window.event_loop.emplace(std::move(*created));

    open_gamepads(app);
    if (!app.args.mute) open_sound(app);
    TRY(open_window(app));
    start_library_scan(app);
    start_chat(app.chat);
    enter_room_from_environment(app);
    // The notices of a boot replace the message, but what went wrong before still holds.
    const auto earlier_message = std::exchange(app.ui.message, std::nullopt);
    // A title that does not start ends the run here, before the first poll.
    TRY(start_initial_game(app));
    if (earlier_message) app.ui.add_message(*earlier_message);

    const auto handle = [&](const platform::WindowEvent& event) { on_window_event(app, event); };
    const auto frame = [&] { frame_driver(app); };
    // Polls once before the first frame and again after each one. The ending is looked at right
    // after a poll, so once an event has set it this loop starts no further frame.
    for (events.poll(handle, frame); !app.window.ending; events.poll(handle, frame)) frame();
    // The ending is itself a result: one emplaced without arguments, as for a closed window, is
    // success.
    return *app.window.ending;
}

// The menus are offered the event first, but it goes on to the handlers below whatever they make
// of it. An event type without a handler of its own falls to the last, generic one and is dropped
// there without a compile error.
void on_window_event(App& app, const platform::WindowEvent& event) {
    offer_to_gui(app, event);
    std::visit(overloaded{
                   [&](platform::KeyEvent key) { on_key_event(app, key); },
                   [&](platform::CursorMoved position) { on_cursor_moved(app, position); },
                   [&](platform::MouseButtonEvent button) { on_mouse_button(app, button); },
                   [&](platform::FocusLost) { take_input_away(app); },
                   [&](platform::Exposed) { app.window.shown.reset(); },
                   [&](const platform::MonitorEntered& entered) { on_monitor_entered(app, entered.monitor); },
                   [&](platform::CloseRequested) { app.window.ending.emplace(); },
                   [](const auto& /*only for the menus*/) {},
               },
               event);
}

} // namespace frontend
