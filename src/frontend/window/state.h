// The window, what its size was made for, and where it stands with fullscreen.
#pragma once

#include <algorithm>

#include "core/console.h"
#include "frontend/command_line.h"
#include "frontend/gui/gui.h"
#include "frontend/host_clock.h"
#include "frontend/present/presenter.h"
#include "frontend/settings/settings.h"
#include "platform/event_loop.h"

namespace frontend {

/// What the window's size was made for.
struct SizedFor {
    u32 scale = 1;
    display::ScreenExtent screens;

    bool operator==(const SizedFor&) const = default;
};

/// All that the window's picture is made of. While it stays the same, nothing is drawn.
struct ShownPicture {
    platform::PixelSize size;
    display::ScreenView view;
    std::vector<display::OverlayMesh> menus;
    /// Where the title's screens come from: its console, the cycle, and whether they stand between two
    /// frames.
    const core::System* console = nullptr;
    u64 cycle = 0;
    bool inbetween = false;

    bool operator==(const ShownPicture&) const = default;
};

struct WindowState {
    /// Neither exists in a headless run. The presenter is destroyed first.
    std::optional<platform::EventLoop> event_loop;
    std::optional<Presenter> presenter;
    /// Exists whenever there is a presenter.
    std::optional<gui::Gui> gui;
    /// Nothing when the window has to be drawn whatever it showed.
    std::optional<ShownPicture> shown;
    /// How often in a row it was drawn although nothing had changed.
    u32 repeated_draws = 0;
    /// Since when every presentation has failed, and how many.
    std::optional<Instant> failing_since;
    u32 failures = 0;
    /// Ends the loop after this frame, with this outcome.
    std::optional<base::Result<void>> ending;

    SizedFor sized_for;
    /// Whether the size was made to fit the primary monitor, while the window may open on another.
    bool monitor_is_guessed = false;
    bool maximized_before_fullscreen = false;
    bool resize_after_fullscreen = false;
};

/// The command line's scale, else the settings', kept to what a window can have.
inline u32 scale_in_force(const CommandLine& args, const Settings& settings) {
    constexpr u32 smallest = 1, largest = 32;
    return std::clamp(args.scale.value_or(settings.scale), smallest, largest);
}

} // namespace frontend
