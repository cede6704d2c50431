// What is drawn over the screens. So far that is one card, which says why the game stands still and how to go
// on.
#pragma once

#include "display/screen_types.h"
#include "frontend/ui/commands.h"
#include "frontend/ui/state.h"
#include "platform/window.h"

namespace core {
struct KeyboardRequest;
}

namespace frontend {

/// All that the menus see, lent to them for one frame.
struct UiFrame {
    UiState& state;
    platform::PixelSize window_size;
    f32 scale_factor = 1;
    bool game_runs = false;
    bool chat_open = false;
    /// Null unless the title waits for text.
    const core::KeyboardRequest* keyboard = nullptr;

    std::vector<UiCommand> commands;
};

display::OverlayFrame show_menus(UiFrame& frame);

} // namespace frontend
