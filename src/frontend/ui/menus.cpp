#include "frontend/ui/menus.h"

#include "core/services/apt/keyboard.h"
#include "frontend/ui/card.h"

namespace frontend {

namespace {

std::optional<std::string> card_text(const UiFrame& frame) {
    if (!frame.game_runs) {
        const auto& fault = frame.state.fault_report;
        return fmt::format("{}\n\nClose the window, and start Morvek with a game's file to play.",
                           fault ? fault->message : "No game is running.");
    }
    if (frame.chat_open) return "There is no chat yet.\n\nEsc goes back to the game.";
    if (frame.keyboard)
        return fmt::format("The game asks for text, which cannot be typed yet.\n\nEsc answers \"{}\".",
                           frame.keyboard->text);
    if (frame.state.menu_open) return "Paused\n\nEsc goes on\nF9 changes the layout\nF11 fills the screen";
    return std::nullopt;
}

} // namespace

display::OverlayFrame show_menus(UiFrame& frame) {
    if (frame.keyboard && frame.state.menu_open) {
        // The last button is the one that confirms.
        frame.commands = {
            ui_command::KeyboardAnswer{frame.keyboard->text, frame.keyboard->buttons.size() - 1},
            ui_command::Resume{}};
    }
    const auto text = card_text(frame);
    return text ? paint_card(*text, frame.window_size, frame.scale_factor) : display::OverlayFrame{};
}

} // namespace frontend
