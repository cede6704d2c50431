/*
 * Draws the prompt for a game whose save data another running instance is using, and answers it by
 * queuing a start command or by dropping the request.
 */
#include "frontend/ui/windows/windows.h"

namespace frontend {

void show_shared_save_prompt(UiFrame& frame) {
    auto& game = frame.ui.shared_save_prompt;
    const auto agree = [&] {
        // The path has to be moved out before the reset below destroys it. The other button and
        // Escape only reset, so nothing is queued.
        frame.commands.push_back(ui_command::StartGame{.path = std::move(*game), .shares_save = true});
        game.reset();
    };
    gui::window({.name = "Already running"}, [&] {
        gui::text(
            "Another Morvek is running this game with the same save data. Each keeps its own progress, and "
            "what one saves can replace what the other has saved. Better close the game there first.");
        gui::gap(6);
        gui::toolbar(std::array{
            gui::button_tool("Play anyway", agree),
            gui::button_tool("Not now", [&] { game.reset(); }, {.emphasis = gui::Emphasis::accent})});
        if (gui::closed_by_escape()) game.reset();
    });
}

} // namespace frontend
