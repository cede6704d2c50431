// The gamepads that are plugged in, now or later. Main thread only.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "base/result.h"
#include "platform/keys.h"

namespace platform {

/// From -1 (left, down) to 1 (right, up), without a dead zone.
struct StickPosition {
    f32 x = 0, y = 0;
};

/// A trigger counts as a button that is down beyond half its way; the directional pad is always buttons.
struct GamepadState {
    /// One bit for each `GamepadButton`.
    u32 buttons = 0;
    StickPosition left_stick, right_stick;

    static constexpr u32 bit_of(GamepadButton button) { return 1u << static_cast<u32>(button); }
    bool holds(GamepadButton button) const { return (buttons & bit_of(button)) != 0; }
};

struct GamepadConnected {
    std::string name;
};
struct GamepadDisconnected {};
struct GamepadButtonPressed {
    GamepadButton button{};
};
using GamepadEvent = std::variant<GamepadConnected, GamepadDisconnected, GamepadButtonPressed>;

class GamepadHub {
public:
    static base::Result<GamepadHub> start();

    /// Brings `states` up to date, and says what has happened since the last call. Does nothing while the
    /// user drags the window on Windows.
    std::vector<GamepadEvent> poll();

    /// In the order in which they were connected.
    std::span<const GamepadState> states() const;

private:
    struct Devices;
    std::shared_ptr<Devices> devices;
};

} // namespace platform
