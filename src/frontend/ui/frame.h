// All that the windows see, gathered from `App` for one frame (`views.cpp`). A window reads it, edits the
// settings and `UiState`, and lists commands; it changes nothing else.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "frontend/chat/state.h"
#include "frontend/library/state.h"
#include "frontend/multiplayer/view.h"
#include "frontend/settings/settings.h"
#include "frontend/ui/commands.h"
#include "frontend/ui/state.h"

namespace frontend {

struct RunningGameView {
    std::string name;
    f32 fps = 0;
    bool recompiled = false;
};

/// In the window's points.
struct TouchMark {
    f32 x = 0, y = 0;
    bool pressed = false;
};

struct PointerMark {
    TouchMark at;
    std::string label;
};

struct CheatRow {
    std::string name;
    /// Lines joined with line feeds.
    std::string notes;
    bool enabled = false;
    bool built_in = false;
};

struct UiFrame {
    UiState& ui;
    Settings& settings;
    ChatOverlay& chat;
    const LibraryState& library;
    std::span<const RecompileJob> recompile_jobs;
    std::span<const RecompileRequest> waiting_recompiles;
    Instant now;

    // Only while a game runs.
    std::optional<RunningGameView> running;
    /// Also absent for the test pattern.
    std::optional<u64> title;
    bool fast_forward = false;
    /// Whether F1 has paused the game, and nothing else holds it.
    bool paused = false;
    /// Null unless the title waits for text.
    const core::KeyboardRequest* keyboard_request = nullptr;
    /// Set while the menu is open and the chosen slot holds a state.
    std::optional<std::string> state_slot_age;
    /// Set while the cheats' window is open.
    std::optional<std::vector<CheatRow>> cheat_rows;

    // What the hooks want shown over the game.
    std::vector<TouchMark> touch_marks;
    std::optional<PointerMark> pointer_mark;
    /// How many points a pixel of the bottom screen takes up.
    f32 bottom_scale = 1;
    std::optional<std::string> corner_text, banner_text;

    /// Set while the player is in a room and the multiplayer window is open.
    std::optional<RoomView> room_view;
    bool joining_room = false;

    // What the windows ask for.
    std::vector<UiCommand> commands;
    /// Whether the chat has taken keyboard and mouse from the game in this frame.
    bool chat_opened = false;
};

} // namespace frontend
