/*
 * Carries out what the player chose in the menus. run_ui_command takes one command and hands it to
 * the run overload for its type, and most overloads only pass it on to the part of the front end
 * that does the work. What goes wrong in the ones that check a result is put in app.ui.message for
 * the player. Commands that need a title or a data directory do nothing without one.
 */
#include "frontend/ui/commands.h"

#include "base/files.h"
#include "core/loader/mods.h"
#include "frontend/app.h"
#include "frontend/apply_settings.h"
#include "frontend/attention.h"
#include "frontend/boot/boot.h"
#include "frontend/cheats/commands.h"
#include "frontend/jobs/explorer.h"
#include "frontend/library/upkeep.h"
#include "frontend/multiplayer/download_play.h"
#include "frontend/multiplayer/rooms.h"
#include "frontend/recompile/queue.h"
#include "frontend/states/slots.h"
#include "frontend/ui/problem_report.h"
#include "frontend/window/size.h"
#include "platform/clipboard.h"

namespace frontend {

namespace {

using namespace ui_command;

// The game

void run(App& app, const StartGame& command) {
    // A command that shares the save starts at once; otherwise start_or_ask may put a question to
    // the player first.
    const auto started =
        command.shares_save ? start_game(app, command.path) : start_or_ask(app, command.path);
    if (!started) app.ui.message = started.error().message;
}

void run(App& app, ResetGame) {
    if (!app.game) return;
    if (const auto started = reset_game(app); !started) app.ui.message = started.error().message;
}

void run(App& app, BackToLibrary) {
    stop_game(app);
}

// Lifts the pause as well as closing the menu, whichever way the pause was set.
void run(App& app, Resume) {
    set_menu_open(app, false);
    app.pacing.paused = false;
}

// An answer that comes after the title has stopped is dropped.
void run(App& app, const KeyboardAnswer& answer) {
    if (app.game) keyboard_applet_answer(*app.game->system, answer.text, answer.button);
}

void run(App& app, CopyProblemReport) {
    if (!app.game) return;
    platform::set_clipboard_text(problem_report(app.game->title, *app.game->system));
    app.ui.message = "The game's details and the end of the log are copied. Paste them in your report and "
                     "fill in what happens.";
}

// The program and its settings

void run(App& app, ToggleFullscreen) {
    toggle_fullscreen(app);
}

// Only sets the ending, with success. The loop in run_in_window sees it and returns, so the rest
// of the current turn still runs.
void run(App& app, Quit) {
    app.window.ending.emplace();
}

void run(App& app, ApplySettings) {
    apply_settings(app);
}

// The three picker commands differ only in the purpose, which tells what the choice is for.
void run(App& app, ChooseGamesFolder) {
    open_picker(app, PickerPurpose::games_folder);
}

void run(App& app, ChooseLibraryPicture) {
    open_picker(app, PickerPurpose::library_picture);
}

void run(App& app, ChooseCameraPicture) {
    open_picker(app, PickerPurpose::camera_picture);
}

// The library

void run(App& app, RescanLibrary) {
    start_library_scan(app);
}

void run(App& app, OpenModsFolder command) {
    if (!app.data_dir) return;
    const std::filesystem::path folder = core::mods_dir(*app.data_dir, command.title_id);
    auto made = base::create_folders(folder / "romfs");
    // Tried only when the first folder was made, so made holds the first failure. Note that
    // open_in_explorer below works the other way round: what it returns is the failure.
    if (made) made = base::create_folders(folder / "textures");
    if (!made)
        app.ui.message = fmt::format("The mods folder can't be made: {}", made.error());
    else if (auto failure = open_in_explorer(folder))
        app.ui.message = std::move(failure);
}

// Recompiling

void run(App& app, const Recompile& command) {
    queue_recompiles(app.jobs, command.requests, false);
}

// The same as Recompile but for the last argument, which is true only here.
void run(App& app, const RecompileWithDownload& command) {
    queue_recompiles(app.jobs, command.requests, true);
}

void run(App& app, CancelRecompile command) {
    cancel_recompile(app.jobs, command.title_id);
}

// Empties the queue and does no more; stopping the work on one title goes through
// cancel_recompile.
void run(App& app, CancelWaitingRecompiles) {
    app.jobs.recompile_queue.clear();
}

// Save states

void run(App& app, SaveState) {
    save_state_slot(app);
}

void run(App& app, LoadState) {
    load_state_slot(app);
}

// Rooms

void run(App& app, OpenRoom) {
    open_room_on_port(app);
}

// The address comes from the settings and not from the command, so an edited address must be
// stored there first.
void run(App& app, JoinRoom) {
    join_room(app, app.settings.room_address);
}

void run(App& app, LeaveRoom) {
    leave_room(app);
}

void run(App& app, JoinDownloadPlay command) {
    join_download_play(app, command.row);
}

void run(App& app, LeaveDownloadPlay) {
    leave_download_play(app);
}

// Cheats

void run(App& app, SetCheatEnabled command) {
    set_cheat_enabled(app, command.index, command.enabled);
}

void run(App& app, const AddCheat& command) {
    add_cheat(app, command.name, command.code);
}

void run(App& app, ReloadCheats) {
    reload_cheats(app);
}

void run(App& app, OpenCheatsFolder) {
    open_cheats_folder(app);
}

} // namespace

void run_ui_command(App& app, const UiCommand& command) {
    // The overload is picked at compile time for each type in UiCommand, so a new command that no
    // run accepts stops the build here.
    std::visit([&](const auto& chosen) { run(app, chosen); }, command);
}

} // namespace frontend
