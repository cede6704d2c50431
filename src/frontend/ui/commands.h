// What the menus can ask for. They only list it; it is done after they are drawn, with all of `App` at hand.
// What a command does not carry, it reads from the settings and `UiState` at that time.
#pragma once

#include <filesystem>
#include <string>
#include <variant>
#include <vector>

#include "frontend/jobs/job.h"

namespace frontend {

struct App;

namespace ui_command {

struct StartGame {
    std::filesystem::path path;
    /// Whether the user knows that another program plays on the save.
    bool shares_save = false;
};
struct Recompile {
    std::vector<RecompileRequest> requests;
};
/// The user has agreed that a compiler is downloaded.
struct RecompileWithDownload {
    std::vector<RecompileRequest> requests;
};
struct OpenModsFolder {
    u64 title_id = 0;
};
/// Cancels a recompile, whether it is waiting or running.
struct CancelRecompile {
    u64 title_id = 0;
};
struct CancelWaitingRecompiles {};
struct ChooseGamesFolder {};
struct ChooseLibraryPicture {};
struct ChooseCameraPicture {};
struct SaveState {};
struct LoadState {};
struct OpenRoom {};
struct JoinRoom {};
/// Also closes a room that was opened here.
struct LeaveRoom {};
struct JoinDownloadPlay {
    /// The offer's position in the window's list.
    size_t row = 0;
};
struct LeaveDownloadPlay {};
struct RescanLibrary {};
/// Closes the menu over the game.
struct Resume {};
struct ResetGame {};
struct BackToLibrary {};
struct ToggleFullscreen {};
struct CopyProblemReport {};
struct Quit {};
/// Also saves the settings.
struct ApplySettings {};
/// Closes the title's software keyboard.
struct KeyboardAnswer {
    std::string text;
    size_t button = 0;
};
struct SetCheatEnabled {
    /// The cheat's position among all, the built-in ones included.
    size_t index = 0;
    bool enabled = false;
};
struct AddCheat {
    /// Both as they were typed.
    std::string name, code;
};
struct ReloadCheats {};
struct OpenCheatsFolder {};

using Any =
    std::variant<StartGame, Recompile, RecompileWithDownload, OpenModsFolder, CancelRecompile,
                 CancelWaitingRecompiles, ChooseGamesFolder, ChooseLibraryPicture, ChooseCameraPicture,
                 SaveState, LoadState, OpenRoom, JoinRoom, LeaveRoom, JoinDownloadPlay, LeaveDownloadPlay,
                 RescanLibrary, Resume, ResetGame, BackToLibrary, ToggleFullscreen, CopyProblemReport, Quit,
                 ApplySettings, KeyboardAnswer, SetCheatEnabled, AddCheat, ReloadCheats, OpenCheatsFolder>;

} // namespace ui_command

using UiCommand = ui_command::Any;

/// If the command fails, the menus show the reason as their message. A command that needs a running game does
/// nothing without one.
void run_ui_command(App& app, const UiCommand& command);

} // namespace frontend
