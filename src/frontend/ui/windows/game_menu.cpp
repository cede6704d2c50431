/*
 * Draws the menu over a paused game, from resuming and saved states down to leaving. Most buttons
 * queue a command in the frame for others to carry out, while those for settings, cheats and
 * multiplayer open their windows at once through `UiState`. Below them stand the recompiles under
 * way, so that they can be followed from within a game. A game must be running, since its name is
 * read without a test.
 */
#include "frontend/ui/windows/recompile.h"
#include "frontend/ui/windows/windows.h"

namespace frontend {

namespace {

bool menu_button(std::string_view text) {
    return gui::button(text, {.width = gui::fill});
}

void command_button(UiFrame& frame, std::string_view text, UiCommand command) {
    if (menu_button(text)) frame.commands.push_back(std::move(command));
}

void state_slot_picker(UiFrame& frame) {
    // The field edits a `u32`, so the slot goes through a copy. Its range of 1 to 9 makes the cast
    // back to `u8` lossless.
    u32 slot = frame.ui.state_slot;
    if (gui::number_field("Slot", slot, {1, 9, "Slot %u"}, 68)) frame.ui.state_slot = static_cast<u8>(slot);
    gui::beside();
    gui::label(frame.state_slot_age.value_or("empty"), gui::style::weak);
}

void state_slot_buttons(UiFrame& frame) {
    constexpr f32 distance = 4;
    // Two equal buttons with the distance between them: a room of 250 gives 123 each.
    const f32 width = (gui::room() - distance) / 2;
    if (gui::button("Save state", {.width = width})) frame.commands.push_back(ui_command::SaveState{});
    gui::help("F5 saves to this slot while playing.");
    gui::beside(distance);
    // The age doubles as the sign that the slot holds a state; without one there is nothing to
    // load.
    if (gui::button("Load state", {.width = width, .enabled = frame.state_slot_age.has_value()}))
        frame.commands.push_back(ui_command::LoadState{});
    gui::help("F8 loads this slot while playing.");
}

void window_buttons(UiFrame& frame) {
    UiState& ui = frame.ui;
    if (menu_button("Settings")) open_settings(ui);
    // Settings are stored by title, so a game without one gets no such button: the test comes
    // first and keeps it from being drawn.
    if (frame.title && menu_button("Settings for this game"))
        open_per_game_settings(ui, {*frame.title, frame.running->name});
    if (menu_button("Cheats")) open_cheats(ui);
    if (menu_button("Multiplayer")) open_multiplayer(ui);
}

void recompiles(const UiFrame& frame) {
    for (const RecompileJob& job : frame.recompile_jobs) {
        // The list may hold jobs that are no longer active; these are passed over.
        if (!is_active(read_job_status(job))) continue;
        gui::separator();
        gui::text(job.title_name);
        compile_progress_text(job, frame.now);
    }
    // Waiting requests have no progress to show yet, so they are just counted.
    if (const size_t waiting = frame.waiting_recompiles.size(); waiting > 0)
        gui::text(fmt::format("{} more waiting to recompile", waiting), gui::style::weak);
}

void game_menu(UiFrame& frame) {
    const gui::Spacing close({gui::spacing.x, 4});
    gui::text(frame.running->name, gui::style::strong);
    // Cancels the spacing of 4 set above, so that the line on how the game runs joins its name.
    gui::gap(-4);
    gui::text(frame.running->recompiled ? "running its recompiled code" : "interpreted", gui::style::weak);
    gui::gap(6);

    if (gui::button("Resume", {.emphasis = gui::Emphasis::accent, .width = gui::fill, .is_default = true}))
        frame.commands.push_back(ui_command::Resume{});
    command_button(frame, "Reset", ui_command::ResetGame{});
    command_button(frame, "Fullscreen", ui_command::ToggleFullscreen{});
    gui::gap(4);

    state_slot_picker(frame);
    state_slot_buttons(frame);
    gui::gap(4);

    window_buttons(frame);
    command_button(frame, "Show the camera a picture", ui_command::ChooseCameraPicture{});
    gui::help("Pick a picture for the console's cameras to see, a QR code's say, in place of the computer's "
              "camera.");
    command_button(frame, "Copy info for a report", ui_command::CopyProblemReport{});
    gui::gap(4);

    command_button(frame, "Back to the library", ui_command::BackToLibrary{});
    command_button(frame, "Quit", ui_command::Quit{});
    recompiles(frame);
}

} // namespace

void show_game_menu(UiFrame& frame) {
    gui::veil_game();
    gui::window({.name = "Paused", .width = progress_width}, [&] { game_menu(frame); });
}

} // namespace frontend
