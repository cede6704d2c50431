/*
 * Draws the window of a game's cheats: the built-in enhancements, the user's own list and a form
 * to add one. Both lists walk the same rows and skip those of the other, so a row's index means
 * its place in the whole of `cheat_rows`. Nothing is changed here directly: ticks and buttons
 * queue commands in the frame, and the rows show the outcome when they are next handed in. The
 * form's text lives in `UiState`, so it lasts from frame to frame.
 */
#include "frontend/ui/windows/windows.h"

#include <algorithm>
#include <utility>

#include "base/text.h"

namespace frontend {

namespace {

constexpr std::string_view window_name = "Cheats";

/// The row shows the game's own flag again in the next frame.
void cheat_toggle(UiFrame& frame, size_t index, const CheatRow& row) {
    // Two cheats may have the same name; the index keeps their checkboxes apart.
    const gui::Identity identity(index);
    bool enabled = row.enabled;
    if (gui::checkbox(row.name, enabled))
        frame.commands.push_back(ui_command::SetCheatEnabled{index, enabled});
}

void enhancement_list(UiFrame& frame, std::span<const CheatRow> rows) {
    gui::text("Enhancements", gui::style::strong);
    // The index must count the skipped rows too, since `SetCheatEnabled` carries it.
    for (size_t i = 0; i < rows.size(); ++i) {
        if (!rows[i].built_in) continue;
        cheat_toggle(frame, i, rows[i]);
        // Takes back the spacing after the checkbox, so that the notes sit right below it.
        gui::gap(-gui::spacing.y);
        if (!rows[i].notes.empty()) gui::indented([&] { gui::text(rows[i].notes, gui::style::weak); });
    }
    gui::separator();
}

void user_cheat_list(UiFrame& frame, std::span<const CheatRow> rows) {
    const gui::Spacing dense({gui::spacing.x, 0});
    for (size_t i = 0; i < rows.size(); ++i) {
        if (rows[i].built_in) continue;
        cheat_toggle(frame, i, rows[i]);
        gui::help(rows[i].notes);
    }
}

void cheat_buttons(UiFrame& frame) {
    const auto add = [&frame, &ui = frame.ui] {
        // Trimmed for this test alone: a code of mere blanks adds nothing and leaves the form as
        // it is, while a real one is sent as typed.
        if (base::trim(ui.cheat_code).empty()) return;
        // Moves both texts into the command and empties the form in one step.
        frame.commands.push_back(
            ui_command::AddCheat{std::exchange(ui.cheat_name, {}), std::exchange(ui.cheat_code, {})});
    };
    gui::toolbar(std::array{
        gui::button_tool("Add", add, {.emphasis = gui::Emphasis::accent, .width = 64}),
        gui::button_tool("Reload", queuing(frame, ui_command::ReloadCheats{}), {},
                         "Read the cheats again from their file, after changing it."),
        gui::button_tool("Open the cheats folder", queuing(frame, ui_command::OpenCheatsFolder{})),
    });
}

} // namespace

void open_cheats(UiState& ui) {
    ui.cheats_open = true;
    gui::bring_to_front(window_name);
}

void show_cheats(UiFrame& frame) {
    // On a low screen the list gives way, so that the form stays in view, above the chat's pill.
    constexpr f32 all_but_the_list = 320;
    // A screen 500 high gives the list 180. It stops growing at a height of 640 and shrinking at
    // 404.
    const f32 max_list_height = std::clamp(gui::screen_size().y - all_but_the_list, 84.0f, 320.0f);
    const std::span<const CheatRow> rows = *frame.cheat_rows;
    gui::window({.name = window_name, .open = &frame.ui.cheats_open}, [&] {
        if (std::ranges::any_of(rows, &CheatRow::built_in)) enhancement_list(frame, rows);
        // True for no rows at all as well, so the hint shows both for an empty list and below
        // enhancements that stand alone.
        if (std::ranges::all_of(rows, &CheatRow::built_in))
            gui::text("No cheats yet. Add one below, or put a cheat file for this game in the cheats folder.",
                      gui::style::weak);
        else
            gui::scroll_area("list", max_list_height, [&] { user_cheat_list(frame, rows); });

        gui::separator();
        gui::text("Add a cheat", gui::style::strong);
        gui::text_field("Name", frame.ui.cheat_name, {.hint = "Name"});
        gui::text_field("Code", frame.ui.cheat_code,
                        {.hint = "00000000 00000000", .rows = 4, .face = gui::Face::monospace});
        gui::gap(2);
        cheat_buttons(frame);
    });
}

} // namespace frontend
