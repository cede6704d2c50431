// The front end's whole state. `run` builds one and only the main thread ever touches it; workers get
// channels, flags and locked records of their own. Functions take the members that they need rather than all
// of it, so most can be tested without a window.
#pragma once

#include "core/boot_config.h"
#include "frontend/audio/output.h"
#include "frontend/chat/state.h"
#include "frontend/command_line.h"
#include "frontend/devices/install.h"
#include "frontend/frame/hook_display.h"
#include "frontend/frame/pacing.h"
#include "frontend/hooks.h"
#include "frontend/host_clock.h"
#include "frontend/input/gamepad_pad.h"
#include "frontend/input/held.h"
#include "frontend/library/state.h"
#include "frontend/multiplayer/state.h"
#include "frontend/recompile/state.h"
#include "frontend/running_game.h"
#include "frontend/settings/settings.h"
#include "frontend/states/memory_trace.h"
#include "frontend/ui/pickers.h"
#include "frontend/ui/state.h"
#include "frontend/window/state.h"

namespace frontend {

struct App {
    /// No title runs yet, the hooks are neutral, and there is no data directory.
    App(CommandLine command_line, Settings loaded_settings, HostClock host_clock = {});

    // Fixed for the run.
    CommandLine args;
    HostClock clock;
    std::optional<std::filesystem::path> data_dir;
    /// Null when no recompiled title is part of the program.
    const contract::LinkedTitle* linked_title = nullptr;
    /// Never null.
    std::unique_ptr<AppHooks> hooks = std::make_unique<AppHooks>();

    /// What the user chose, and what is saved.
    Settings settings;
    /// The user's settings with the running title's own over them. These are the ones in force.
    Settings effective_settings;

    WindowState window;
    Pacing pacing;
    HookDisplay hook_display;
    MemoryTrace memory_trace;
    HeldInput held;
    Gamepads gamepads;
    /// Nothing when no sound is wanted.
    std::optional<AudioOutput> audio;
    Devices devices;
    UiState ui;
    Pickers pickers;
    ChatOverlay chat;
    LibraryState library;
    Jobs jobs;
    Multiplayer multiplayer;

    /// The copy of the saves that replays play on. It is removed with its last owner.
    std::shared_ptr<const std::filesystem::path> replay_saves;
    /// Left for the Download Play child that boots next.
    std::optional<core::DlpLaunchParameter> dlp_launch;
    /// Nothing while the library is shown. Last, so that it goes before the window and devices that it uses.
    std::optional<RunningGame> game;
};

} // namespace frontend
