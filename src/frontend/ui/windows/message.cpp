#include "frontend/ui/windows/windows.h"

#include "platform/clipboard.h"

namespace frontend {

namespace {

constexpr f32 min_width = 260, max_width = 420;

void message_buttons(UiState& ui) {
    std::vector<gui::Tool> buttons;
    if (ui.fault_report && ui.fault_report->message == ui.message)
        buttons.push_back(gui::button_tool("Copy info for a report",
                                           [&] { platform::set_clipboard_text(ui.fault_report->report); }));
    const auto dismiss = [&] {
        ui.message.reset();
        ui.fault_report.reset();
        // The message's button has taken the keyboard from the title's own text field, unless a field over
        // that one is being typed into.
        if (ui.keyboard && !ui.multiplayer_open && !ui.cheats_open) ui.keyboard->has_keyboard = false;
    };
    // A message comes unasked, while keys may be pressed for the game.
    constexpr f32 seconds_to_see_it = 0.5f;
    const bool was_seen = gui::was_seen_for(seconds_to_see_it);
    buttons.push_back(gui::button_tool(
        "OK", dismiss, {.emphasis = gui::Emphasis::accent, .width = 80, .is_default = was_seen}));
    gui::toolbar(buttons);
    if (was_seen && gui::closed_by_escape()) dismiss();
}

} // namespace

void show_message(UiFrame& frame) {
    UiState& ui = frame.ui;
    const f32 width = std::max(gui::text_size(*ui.message, {}, max_width).x, min_width);
    gui::window({.name = "Morvek", .width = width, .on_top = true}, [&] {
        // A message that takes another's place has a button of its own.
        const gui::Identity identity(std::hash<std::string>{}(*ui.message));
        constexpr f32 rest_of_window = 124, min_text_height = 60;
        gui::scroll_area("text", std::max(gui::screen_size().y - rest_of_window, min_text_height),
                         [&] { gui::text(*ui.message); });
        gui::gap(6);
        message_buttons(ui);
    });
}

} // namespace frontend
