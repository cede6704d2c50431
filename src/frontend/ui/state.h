// What the menus keep from frame to frame, and what the rest of the front end has to tell the user.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/image/image.h"
#include "core/services/apt/keyboard.h"
#include "frontend/gui/texture.h"
#include "frontend/host_clock.h"
#include "frontend/jobs/job.h"
#include "frontend/jobs/task.h"

namespace frontend {

/// A short confirmation, shown over a game for a moment.
struct Notice {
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

/// The request that the keyboard window last showed, and what has been typed for it.
struct KeyboardEdit {
    core::KeyboardRequest shown;
    std::string text;
    /// Whether the field has the keyboard. It gets it whenever nothing lies over it any more.
    bool has_keyboard = false;
};

struct UiState {
    // A title stands still while one of these three is open.
    bool menu_open = false;
    bool settings_open = false;
    std::optional<GameSettingsTarget> game_settings_for;

    bool multiplayer_open = false;
    bool cheats_open = false;

    /// An error or lasting information, in a window until the user dismisses it.
    std::optional<std::string> message;
    std::optional<Notice> notice;
    std::optional<FaultReport> fault_report;
    /// Recompiles that wait for the user to say whether a compiler may be downloaded.
    std::optional<std::vector<RecompileRequest>> recompile_prompt;
    /// A game that waits for the user to say whether it may start, as another program plays on its save.
    std::optional<std::filesystem::path> shared_save_prompt;

    /// The row of the bindings that waits for a key, or for a gamepad button.
    std::optional<size_t> binding_key, binding_button;
    /// 1 to 9.
    u8 state_slot = 1;
    std::optional<KeyboardEdit> keyboard;
    /// The form for a new cheat.
    std::string cheat_name, cheat_code;
    /// Never saved.
    std::string room_password;

    /// The picture behind the library: the file that is shown, being decoded, or has failed.
    std::optional<std::filesystem::path> background_path;
    Task<base::Result<base::Image>> background_decode;
    gui::Texture background_texture;

    /// Adds the text below the message that is shown, so that neither is lost.
    void add_message(const std::string& text) {
        message = message ? fmt::format("{}\n\n{}", *message, text) : text;
    }

    bool covers_game() const { return menu_open || settings_open || game_settings_for; }
};

} // namespace frontend
