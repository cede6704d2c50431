#include "platform/event_loop.h"

#include "base/environment.h"
#include "platform/scancodes.h"
#include "platform/sdl.h"

namespace platform {
namespace {

std::optional<WindowEvent> key_event(const SDL_KeyboardEvent& event) {
    const auto key = key_at(event.scancode);
    if (!key) return std::nullopt;
    const Modifiers modifiers{(event.mod & SDL_KMOD_CTRL) != 0, (event.mod & SDL_KMOD_SHIFT) != 0};
    const bool is_letter = event.key >= SDLK_A && event.key <= SDLK_Z;
    return KeyEvent{*key, event.down, event.repeat, modifiers, static_cast<char>(is_letter ? event.key : 0)};
}

WindowEvent cursor_event(const SDL_MouseMotionEvent& event) {
    SDL_Window* const window = SDL_GetWindowFromID(event.windowID);
    const f32 density = window ? SDL_GetWindowPixelDensity(window) : 1;
    return CursorMoved{event.x * density, event.y * density};
}

std::optional<WindowEvent> button_event(const SDL_MouseButtonEvent& event) {
    if (event.button == SDL_BUTTON_LEFT) return MouseButtonEvent{MouseButton::left, event.down};
    if (event.button == SDL_BUTTON_RIGHT) return MouseButtonEvent{MouseButton::right, event.down};
    return std::nullopt;
}

/// Says which monitor the window is on. A new window on Wayland gets a move to its monitor's corner, and also
/// a change of monitor unless it was made for that one. If it is so large that it reaches onto other
/// monitors, there are several changes, and the first is the one to its own.
std::optional<WindowEvent> monitor_event(const SDL_WindowEvent& event) {
    const bool moves = event.type == SDL_EVENT_WINDOW_MOVED;
    if (moves && SDL_HasEvent(SDL_EVENT_WINDOW_DISPLAY_CHANGED)) return std::nullopt;
    const auto monitor = monitor_of(moves ? SDL_GetDisplayForWindow(SDL_GetWindowFromID(event.windowID))
                                          : static_cast<u32>(event.data1));
    if (!monitor) return std::nullopt;
    return MonitorEntered{*monitor};
}

std::optional<WindowEvent> translated(const SDL_Event& event) {
    switch (event.type) {
    case SDL_EVENT_KEY_DOWN:
    case SDL_EVENT_KEY_UP: return key_event(event.key);
    case SDL_EVENT_TEXT_INPUT: return TextTyped{event.text.text};
    case SDL_EVENT_MOUSE_MOTION: return cursor_event(event.motion);
    case SDL_EVENT_WINDOW_MOUSE_LEAVE: return CursorLeft{};
    case SDL_EVENT_MOUSE_WHEEL: return WheelTurned{event.wheel.x, event.wheel.y};
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
    case SDL_EVENT_MOUSE_BUTTON_UP: return button_event(event.button);
    case SDL_EVENT_WINDOW_FOCUS_GAINED: return FocusGained{};
    case SDL_EVENT_WINDOW_FOCUS_LOST: return FocusLost{};
    case SDL_EVENT_WINDOW_EXPOSED:
    case SDL_EVENT_WINDOW_SHOWN:
    case SDL_EVENT_WINDOW_RESTORED: return Exposed{};
    case SDL_EVENT_WINDOW_MOVED:
    case SDL_EVENT_WINDOW_DISPLAY_CHANGED: return monitor_event(event.window);
    case SDL_EVENT_WINDOW_CLOSE_REQUESTED:
    case SDL_EVENT_QUIT: return CloseRequested{};
    default: return std::nullopt;
    }
}

/// While the user drags the window, a timer of SDL's reports it as exposed again and again. Only an event
/// watch hears of that in time.
void pump_with_watch(std::function<void()> meanwhile) {
    const SDL_EventFilter watch = [](void* context, SDL_Event* event) {
        auto& slot = *static_cast<std::function<void()>*>(context);
        if (event->type != SDL_EVENT_WINDOW_EXPOSED || !slot) return true;
        // The call may expose the window in its turn.
        auto call = std::exchange(slot, nullptr);
        runs_in_event_watch = true;
        call();
        runs_in_event_watch = false;
        slot = std::move(call);
        return true;
    };
    SDL_AddEventWatch(watch, &meanwhile);
    SDL_PumpEvents();
    SDL_RemoveEventWatch(watch, &meanwhile);
}

/// Without a display, SDL would settle for a window that nobody can see.
bool draws_nowhere_unasked() {
    const std::string_view driver = SDL_GetCurrentVideoDriver();
    return (driver == "offscreen" || driver == "dummy") && !SDL_GetHint(SDL_HINT_VIDEO_DRIVER);
}

} // namespace

base::Result<EventLoop> EventLoop::create() {
    SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");
    SDL_SetHint(SDL_HINT_VIDEO_X11_NET_WM_BYPASS_COMPOSITOR, "0");
    // Wayland cannot work without this folder, and would complain of it on standard error.
    if (!base::on_windows && !base::environment_variable("XDG_RUNTIME_DIR") &&
        base::environment_variable("DISPLAY"))
        SDL_SetHintWithPriority(SDL_HINT_VIDEO_DRIVER, "x11", SDL_HINT_DEFAULT);
    // When a portal gives no answer, SDL frees one that is null, and for that the D-Bus library would end the
    // program.
    base::set_environment_variable("DBUS_FATAL_WARNINGS", "0");
    auto video = Subsystem::start(SDL_INIT_VIDEO);
    TRY(video);
    if (draws_nowhere_unasked()) return base::fail("there is no display");

    EventLoop loop;
    loop.video = std::make_shared<Subsystem>(std::move(*video));
    return loop;
}

void EventLoop::poll(const std::function<void(const WindowEvent&)>& handle,
                     const std::function<void()>& meanwhile) {
    if (const auto held = try_hold_events(true)) {
        if (base::on_windows)
            pump_with_watch(meanwhile);
        else
            SDL_PumpEvents();
    }

    SDL_Event event;
    while (take_event(event, SDL_EVENT_FIRST, first_gamepad_event - 1))
        if (const auto known = translated(event)) handle(*known);
    SDL_FlushEvents(last_gamepad_event + 1, SDL_EVENT_LAST);
}

} // namespace platform
