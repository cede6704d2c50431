/*
 * Turns SDL's gamepad events into one state per open gamepad and a list of what has happened.
 * `GamepadHub::start` sets SDL's hints before it starts the subsystem. Each `poll` lets SDL read
 * the devices, then passes the queued events one by one to `Devices::take`, which opens or closes
 * a gamepad or changes the state of the one that the event names. A gamepad is known by its index
 * in two parallel lists, so when one goes, those after it move down.
 */
#include "platform/gamepads.h"

#include <algorithm>

#include "base/environment.h"
#include "platform/sdl.h"

namespace platform {
namespace {

using Events = std::vector<GamepadEvent>;
using Gamepad = std::unique_ptr<SDL_Gamepad, decltype(&SDL_CloseGamepad)>;

// The lower triggers are missing here because SDL reports them as axes; `on_axis` turns them into
// buttons. A button without an entry changes nothing.
constexpr std::pair<SDL_GamepadButton, GamepadButton> buttons[] = {
    {SDL_GAMEPAD_BUTTON_SOUTH, GamepadButton::South},
    {SDL_GAMEPAD_BUTTON_EAST, GamepadButton::East},
    {SDL_GAMEPAD_BUTTON_WEST, GamepadButton::West},
    {SDL_GAMEPAD_BUTTON_NORTH, GamepadButton::North},
    {SDL_GAMEPAD_BUTTON_BACK, GamepadButton::Select},
    {SDL_GAMEPAD_BUTTON_GUIDE, GamepadButton::Mode},
    {SDL_GAMEPAD_BUTTON_START, GamepadButton::Start},
    {SDL_GAMEPAD_BUTTON_LEFT_STICK, GamepadButton::LeftThumb},
    {SDL_GAMEPAD_BUTTON_RIGHT_STICK, GamepadButton::RightThumb},
    {SDL_GAMEPAD_BUTTON_LEFT_SHOULDER, GamepadButton::LeftTrigger},
    {SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER, GamepadButton::RightTrigger},
    {SDL_GAMEPAD_BUTTON_DPAD_UP, GamepadButton::DPadUp},
    {SDL_GAMEPAD_BUTTON_DPAD_DOWN, GamepadButton::DPadDown},
    {SDL_GAMEPAD_BUTTON_DPAD_LEFT, GamepadButton::DPadLeft},
    {SDL_GAMEPAD_BUTTON_DPAD_RIGHT, GamepadButton::DPadRight},
    // The first two buttons that a gamepad has beyond the usual ones.
    {SDL_GAMEPAD_BUTTON_RIGHT_PADDLE1, GamepadButton::C},
    {SDL_GAMEPAD_BUTTON_LEFT_PADDLE1, GamepadButton::Z},
};

// Only a change counts: a report that agrees with the state is dropped, so a button that stays
// down gives one event. A release clears the bit but gives no event.
void set_button(GamepadState& state, GamepadButton button, bool down, Events& events) {
    const u32 bit = GamepadState::bit_of(button);
    if (((state.buttons & bit) != 0) == down) return;
    // The bit is known to differ from `down` here, so flipping it is right both ways.
    state.buttons ^= bit;
    if (down) events.push_back(GamepadButtonPressed{button});
}

void on_button(GamepadState& state, const SDL_GamepadButtonEvent& event, Events& events) {
    for (const auto& [theirs, ours] : buttons)
        if (theirs == event.button) set_button(state, ours, event.down, events);
}

/// In SDL, a stick's y grows downwards.
void on_axis(GamepadState& state, const SDL_GamepadAxisEvent& event, Events& events) {
    // The range is lopsided: -32768 / 32767 is slightly below -1, so the lower end is clamped. The
    // upper end, 32767, gives exactly 1.
    const f32 value = std::max(static_cast<f32>(event.value) / SDL_JOYSTICK_AXIS_MAX, -1.0f);
    // Matters only for the triggers, where 16384 is the first value that counts as pulled: 16384 /
    // 32767 is just above 0.5.
    const bool pulled = value > 0.5f;
    switch (event.axis) {
    case SDL_GAMEPAD_AXIS_LEFTX: state.left_stick.x = value; break;
    case SDL_GAMEPAD_AXIS_LEFTY: state.left_stick.y = -value; break;
    case SDL_GAMEPAD_AXIS_RIGHTX: state.right_stick.x = value; break;
    case SDL_GAMEPAD_AXIS_RIGHTY: state.right_stick.y = -value; break;
    // A trigger sends many motions on its way down; `set_button` makes a single press of them.
    case SDL_GAMEPAD_AXIS_LEFT_TRIGGER: set_button(state, GamepadButton::LeftTrigger2, pulled, events); break;
    case SDL_GAMEPAD_AXIS_RIGHT_TRIGGER:
        set_button(state, GamepadButton::RightTrigger2, pulled, events);
        break;
    default: break;
    }
}

} // namespace

struct GamepadHub::Devices {
    // Stays the first member: members are destroyed in reverse order, so the gamepads are closed
    // before SDL's part for them ends.
    Subsystem subsystem;
    /// The two lists run side by side.
    std::vector<Gamepad> open;
    std::vector<GamepadState> states;

    void connect(SDL_JoystickID id, Events& events) {
        Gamepad gamepad(SDL_OpenGamepad(id), SDL_CloseGamepad);
        // A gamepad that cannot be opened leaves no event and no state, so the lists stay equally
        // long.
        if (!gamepad) return;
        const char* name = SDL_GetGamepadName(gamepad.get());
        // SDL may know no name, and a string cannot be made from null.
        events.push_back(GamepadConnected{name ? name : ""});
        open.push_back(std::move(gamepad));
        states.emplace_back();
    }

    // Both lists must lose the same index, or later input would reach the wrong gamepad's state.
    void disconnect(size_t index, Events& events) {
        open.erase(open.begin() + index);
        states.erase(states.begin() + index);
        events.push_back(GamepadDisconnected{});
    }

    void take(const SDL_Event& event, Events& events) {
        // All gamepad events begin with the same fields, so this one serves for all.
        const SDL_JoystickID id = event.gdevice.which;
        const auto found = std::ranges::find(
            open, id, [](const Gamepad& gamepad) { return SDL_GetGamepadID(gamepad.get()); });
        // Input from a gamepad that is not open is dropped. One that is already open never gets to
        // `connect`, so a second report of its arrival does not open it twice.
        if (found == open.end()) {
            if (event.type == SDL_EVENT_GAMEPAD_ADDED) connect(id, events);
            return;
        }
        const size_t index = found - open.begin();
        switch (event.type) {
        case SDL_EVENT_GAMEPAD_REMOVED: disconnect(index, events); break;
        case SDL_EVENT_GAMEPAD_BUTTON_DOWN:
        case SDL_EVENT_GAMEPAD_BUTTON_UP: on_button(states[index], event.gbutton, events); break;
        case SDL_EVENT_GAMEPAD_AXIS_MOTION: on_axis(states[index], event.gaxis, events); break;
        default: break;
        }
    }
};

base::Result<GamepadHub> GamepadHub::start() {
    // Keeps this library loaded. SDL would unload it at the end, and under Wine a thread of the library's own
    // still runs then.
    [[maybe_unused]] static auto* const xinput = base::on_windows ? SDL_LoadObject("XInput1_4.dll") : nullptr;
    // Lets input arrive while none of the program's windows has the focus.
    SDL_SetHint(SDL_HINT_JOYSTICK_ALLOW_BACKGROUND_EVENTS, "1");
    // SDL would otherwise read the gamepads whenever it gathers events; this leaves it to `poll`,
    // which first asks for the lock.
    SDL_SetHint(SDL_HINT_AUTO_UPDATE_JOYSTICKS, "0");
    auto subsystem = Subsystem::start(SDL_INIT_GAMEPAD);
    TRY(subsystem);
    GamepadHub hub;
    // A shared pointer can destroy `Devices` where only its declaration is known, as in the
    // header. Copies of the hub share the same gamepads.
    hub.devices = std::make_shared<Devices>(Devices{std::move(*subsystem)});
    return hub;
}

std::vector<GamepadEvent> GamepadHub::poll() {
    if (runs_in_event_watch) return {};
    // On Linux, SDL finds gamepads and cameras in the same list of devices.
    if (const auto held = try_hold_events(base::on_windows)) SDL_UpdateGamepads();
    // Even when the lock could not be had and the devices were not read, events already in the
    // queue are taken.
    Events events;
    SDL_Event event;
    while (take_event(event, first_gamepad_event, last_gamepad_event)) devices->take(event, events);
    return events;
}

// The span points into the list itself, so a later `poll` that connects or disconnects a gamepad
// may invalidate it.
std::span<const GamepadState> GamepadHub::states() const {
    return devices->states;
}

} // namespace platform
