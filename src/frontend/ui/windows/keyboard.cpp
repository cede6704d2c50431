/*
 * Draws the keyboard a game asks for: a text field and the buttons the game named. The text being
 * typed is kept in `UiState` together with its request, and starts afresh when another request
 * comes. The answer, the text with the index of the chosen button, leaves as a command, and the
 * edit is dropped.
 */
#include "frontend/ui/windows/windows.h"

namespace frontend {

namespace {

constexpr f32 field_width = 260;

/// Shows the buttons, and gives the one that is clicked, if any. The last one confirms the text, and works
/// only if that is `acceptable`.
std::optional<size_t> keyboard_buttons(std::span<const std::string> texts, bool acceptable) {
    std::optional<size_t> clicked;
    std::vector<gui::Tool> buttons;
    for (size_t i = 0; i < texts.size(); ++i) {
        const bool confirms = i == texts.size() - 1;
        // Just the confirming button depends on the text; the others work whatever is typed.
        const gui::ButtonLook look{.emphasis = confirms ? gui::Emphasis::accent : gui::Emphasis::normal,
                                   .width = 84,
                                   .enabled = acceptable || !confirms};
        const gui::Tool button = gui::button_tool(
            texts[i], [&clicked, i] { clicked = i; }, look);
        // A title may give two buttons the same text.
        buttons.push_back({button.width, [button, i](f32 width) {
                               // Wraps the button in an identity made of its index. The button is
                               // captured by copy, as the local one ends with each turn of the
                               // loop.
                               const gui::Identity identity(i);
                               button.show(width);
                           }});
    }
    // The clicks happen in here, so `clicked` has its value only after this call.
    gui::toolbar(buttons);
    return clicked;
}

} // namespace

void show_keyboard(UiFrame& frame) {
    const core::KeyboardRequest& request = *frame.keyboard_request;
    std::optional<KeyboardEdit>& edit = frame.ui.keyboard;
    if (!edit || edit->shown != request) edit = KeyboardEdit{request, request.text};
    // The field takes the focus when the keyboard becomes its own, as after a window over the game
    // closes, and not again while that lasts.
    const bool had_keyboard =
        std::exchange(edit->has_keyboard, !frame.ui.covers_game() && !frame.chat.chat_open);

    gui::window({.name = "Keyboard", .width = field_width}, [&] {
        const bool hint_fits = gui::fits_field(request.hint);
        if (!hint_fits) gui::text(request.hint, gui::style::weak);
        const bool entered = gui::text_field("Text", edit->text,
                                             {.hint = hint_fits ? request.hint : std::string_view{},
                                              .max_characters = request.max_length,
                                              .keys = request.keys,
                                              .takes_focus = edit->has_keyboard && !had_keyboard,
                                              .keeps_focus = true});
        // Judged after the field, so that it counts what was typed in this frame.
        const bool acceptable = keyboard_text_acceptable(request, edit->text);
        gui::gap(6);
        std::optional<size_t> answer = keyboard_buttons(request.buttons, acceptable);
        // Enter stands for the last button, and like it does nothing while the text is not
        // acceptable.
        if (entered && acceptable) answer = request.buttons.size() - 1;
        if (!answer) return;
        frame.commands.push_back(ui_command::KeyboardAnswer{std::move(edit->text), *answer});
        edit.reset();
    });
}

} // namespace frontend
