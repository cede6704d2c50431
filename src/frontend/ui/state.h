// What the menus keep from frame to frame, and what the rest of the front end has to tell the user.
#pragma once

#include <optional>
#include <string>

#include "base/types.h"
#include "frontend/host_clock.h"

namespace frontend {

/// A short confirmation, shown for a moment.
struct Toast {
    std::string text;
    Instant shown_at;
};

/// What the message window offers to copy after a title stopped on a fault.
struct FaultReport {
    std::string message, report;
};

struct GameSettingsTarget {
    u64 title_id = 0;
    std::string name;
};

struct UiState {
    // A title stands still while one of these three is open.
    bool menu_open = false;
    bool settings_open = false;
    std::optional<GameSettingsTarget> game_settings_for;

    bool multiplayer_open = false;
    bool cheats_open = false;

    /// The row of the bindings that waits for a key, or for a gamepad button.
    std::optional<size_t> binding_key, binding_button;
    u8 state_slot = 1;
    /// Never saved.
    std::string room_password;

    /// An error or lasting information, shown until it is replaced.
    std::optional<std::string> notice;
    std::optional<Toast> toast;
    std::optional<FaultReport> fault_report;

    bool covers_game() const { return menu_open || settings_open || game_settings_for; }
};

} // namespace frontend
