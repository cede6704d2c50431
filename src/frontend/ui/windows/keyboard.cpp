#include "frontend/ui/windows/windows.h"

namespace frontend {

namespace {

constexpr f32 field_width = 260;

/// The one that is clicked, if any. The last confirms the text, and only it depends on the text.
std::optional<size_t> keyboard_buttons(std::span<const std::string> buttons, bool acceptable) {
    const auto width_of = [](std::string_view text) { return std::max(gui::button_width(text), 80.0f); };
    f32 row_width = -gui::spacing.x;
    for (const std::string& text : buttons) row_width += width_of(text) + gui::spacing.x;
    const bool in_a_row = row_width <= gui::room();
    if (in_a_row) gui::align(row_width);

    std::optional<size_t> clicked;
    for (size_t i = 0; i < buttons.size(); ++i) {
        const gui::Identity identity(i);
        const bool confirms = i == buttons.size() - 1;
        if (gui::button(buttons[i], {.emphasis = confirms ? gui::Emphasis::accent : gui::Emphasis::normal,
                                     .width = in_a_row ? width_of(buttons[i]) : gui::fill,
                                     .enabled = acceptable || !confirms}))
            clicked = i;
        if (in_a_row && !confirms) gui::beside();
    }
    return clicked;
}

} // namespace

void show_keyboard(UiFrame& frame) {
    const core::KeyboardRequest& request = *frame.keyboard_request;
    std::optional<KeyboardEdit>& edit = frame.ui.keyboard;
    const bool is_new = !edit || edit->shown != request;
    if (is_new) edit = KeyboardEdit{request, request.text};

    gui::window({.name = "Keyboard", .width = field_width}, [&] {
        const bool entered = gui::text_field("Text", edit->text,
                                             {.hint = request.hint,
                                              .max_characters = request.max_length,
                                              .takes_focus = is_new,
                                              .keeps_focus = true});
        const bool acceptable = keyboard_text_acceptable(request, edit->text);
        gui::gap(6);
        std::optional<size_t> answer = keyboard_buttons(request.buttons, acceptable);
        if (entered && acceptable) answer = request.buttons.size() - 1;
        if (!answer) return;
        frame.commands.push_back(ui_command::KeyboardAnswer{std::move(edit->text), *answer});
        edit.reset();
    });
}

} // namespace frontend
