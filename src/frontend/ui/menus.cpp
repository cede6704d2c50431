#include "frontend/ui/menus.h"

#include "core/services/apt/keyboard.h"
#include "frontend/ui/card.h"

namespace frontend {

namespace {

std::optional<std::string> card_text(const UiFrame& frame) {
    if (!frame.running) {
        const auto& fault = frame.ui.fault_report;
        return fmt::format("{}\n\nClose the window, and start Morvek with a game's file to play.",
                           fault ? fault->message : "No game is running.");
    }
    if (frame.chat.chat_open) return "There is no chat yet.\n\nEsc goes back to the game.";
    if (frame.keyboard_request)
        return fmt::format("The game asks for text, which cannot be typed yet.\n\nEsc answers \"{}\".",
                           frame.keyboard_request->text);
    if (frame.ui.menu_open) return "Paused\n\nEsc goes on\nF9 changes the layout\nF11 fills the screen";
    return std::nullopt;
}

} // namespace

display::OverlayFrame show_menus(UiFrame& frame, const platform::Window& window) {
    if (frame.keyboard_request && frame.ui.menu_open) {
        // The last button is the one that confirms.
        frame.commands = {ui_command::KeyboardAnswer{frame.keyboard_request->text,
                                                     frame.keyboard_request->buttons.size() - 1},
                          ui_command::Resume{}};
    }
    const auto text = card_text(frame);
    return text ? paint_card(*text, window.inner_size(), window.scale_factor()) : display::OverlayFrame{};
}

} // namespace frontend
