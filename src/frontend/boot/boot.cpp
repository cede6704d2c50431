/*
 * Starts, resets and stops titles, and keeps the rest of `App` in step with whether one runs. A
 * start drops the old game, looks up the new one, puts its settings in force, boots it and hands
 * it the screen. A failure on the way leaves no game and the user's plain settings. Starts from
 * the command line come through `start_or_ask`, which may leave a question on screen instead of a
 * running title.
 */
#include "frontend/boot/boot.h"

#include <algorithm>

#include "base/log/log.h"
#include "base/machine.h"
#include "base/text.h"
#include "core/boot.h"
#include "core/diagnostics.h"
#include "core/saves/save_lock.h"
#include "core/services/fs/host_paths.h"
#include "core/test_pattern.h"
#include "frontend/attention.h"
#include "frontend/boot/config.h"
#include "frontend/boot/last_save.h"
#include "frontend/boot/notices.h"
#include "frontend/boot/recording.h"
#include "frontend/boot/renderer.h"
#include "frontend/multiplayer/download_play.h"
#include "frontend/multiplayer/rooms.h"
#include "frontend/states/slots.h"
#include "frontend/window/size.h"
#include "fs/title.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek"};

/// What can be known of a title before it boots: from the library, or else from a look at its files.
struct TitleFacts {
    std::optional<u64> program_id;
    GameExtras extras;
    /// Empty when the library has none.
    std::string name;
};

// A listed title without a problem is answered without opening its file. One with a problem has
// its id read from the file, but keeps the library's extras and name. For an unlisted one, extras
// are searched for only if the file gave an id, and the name stays empty, so `boot_title` takes it
// from the image.
TitleFacts look_up_title(const LibraryState& library, const std::filesystem::path& path) {
    const auto entry = std::ranges::find(library.entries, path, &LibraryEntry::path);
    const bool listed = entry != library.entries.end();
    if (listed && !entry->problem) return {entry->program_id, entry->extras, entry->name};

    TitleFacts facts;
    if (const auto game = fs::open_title_image(path)) facts.program_id = game->header.program_id;
    if (listed) return {facts.program_id, entry->extras, entry->name};
    if (facts.program_id) facts.extras = find_extras_beside(path, *facts.program_id);
    return facts;
}

bool is_save_in_use(const App& app, const std::filesystem::path& path) {
    // Replays play on a copy of the saves, so another program cannot get in their way.
    if (plays_back_input()) return false;
    const auto program_id = look_up_title(app.library, path).program_id;
    // Without an id there is no save directory to ask about, and the answer is no.
    return program_id && core::is_save_in_use(core::savedata_dir(user_dir(app.data_dir), *program_id));
}

void add_extras(core::BootConfig& config, const GameExtras& extras) {
    if (extras.update) config.update_file = extras.update->path;
    if (extras.download_play) config.dlp_child_file = extras.download_play->path;
    for (const ExtraTitle& dlc : extras.dlc) config.dlc_files.push_back(dlc.path);
}

std::vector<std::string> names_of(const std::vector<Refused>& extras) {
    std::vector<std::string> names;
    // File names need not be valid UTF-8, but these are shown to the user.
    for (const Refused& extra : extras)
        names.push_back(base::lossy_utf8(base::path_to_text(extra.path.filename())));
    return names;
}

// Falls back on the file's name without its extension: "roms/demo.cci" becomes "demo".
std::string name_in_image(const core::System& system, const std::filesystem::path& path) {
    if (std::string name = title_name_of(system); !name.empty()) return name;
    return base::lossy_utf8(base::path_to_text(path.stem()));
}

/// The title gets the player's attention: nothing covers it, holds it still or is pressed.
void hand_over_to(App& app, RunningGame game) {
    app.game = std::move(game);
    install_first_sources(app);
    app.ui.menu_open = false;
    app.ui.settings_open = false;
    app.ui.game_settings_for.reset();
    release_console_input(app.held.keyboard_pad);
    app.pacing.paused = false;
    // Booting takes a while. The frame clock starts again here, so that this time is not measured
    // as part of the first frame.
    app.pacing.frame_clock = app.clock.now();
}

// All that can fail comes before `hand_over_to`. An early return by TRY therefore leaves
// `app.game` empty, as `drop_game` left it, and the pause and menus as they were.
base::Result<void> boot_title(App& app, const std::filesystem::path& path, const TitleFacts& facts) {
    core::BootConfig config = boot_config_from_app(app, app.effective_settings);
    // Taken out rather than copied: one boot uses it up, even a boot that fails, so it cannot
    // reach an unrelated title later.
    config.dlp_launch_parameter = std::exchange(app.dlp_launch, std::nullopt);
    config.user_dir = strangers_user_dir(app, path);
    add_extras(config, facts.extras);

    auto replay = prepare_recording(config, app.replay_saves);
    TRY(replay);

    auto booted = boot_console(config, path);
    TRY(booted);
    core::System& system = **booted;
    // None of these stops the boot. If the renderer does not start, the title runs with the
    // software one and the user gets a notice.
    const BootShortfalls shortfalls{.software_fallback = !start_renderer(app, system, config),
                                    .outdated_code = runs_outdated_code(system),
                                    .encrypted_extras = names_of(missed_extras(facts.extras))};
    const std::string title = facts.name.empty() ? name_in_image(system, path) : facts.name;
    if (auto notice = boot_notice(shortfalls, title)) app.ui.message = std::move(notice);

    // `booted` and `replay` give up what they own here. Nothing after this may use them.
    hand_over_to(app, {.system = std::move(*booted),
                       .path = path,
                       .title = title,
                       .recorder = start_recording(config.clock),
                       .replay = std::move(*replay),
                       .fps_since = app.clock.now()});
    return {};
}

// The room and the unfinished save are dealt with while the game still exists. Memory is released
// last, when the console has been freed. It also runs when there is no game, and the presenter may
// be missing.
void drop_game(App& app) {
    unlink_room(app);
    finish_save(app);
    app.game.reset();
    app.ui.keyboard.reset();
    if (app.window.presenter) forget_screens(*app.window.presenter);
    base::release_freed_memory();
}

void start_test_pattern(App& app) {
    // The pattern is no title with settings of its own, so the user's are used directly.
    const core::BootConfig config = boot_config_from_app(app, app.settings);
    core::OwnedSystem system = boot_test_pattern(config);
    start_test_pattern_renderer(app, *system, config);
    app.game =
        RunningGame{.system = std::move(system), .title = "test pattern", .fps_since = app.clock.now()};
    // Nothing moves in the pattern. It does not pass through `hand_over_to`, which would lift the
    // pause.
    app.pacing.paused = true;
}

} // namespace

// `path` must be a copy: `reset_game` passes the running game's own path, and `drop_game` destroys
// that game before the path is read.
base::Result<void> start_game(App& app, std::filesystem::path path) {
    drop_game(app);
    app.ui.shared_save_prompt.reset();
    app.hook_display.corner_text.reset();
    if (app.audio) audio_clear(*app.audio);

    const TitleFacts facts = look_up_title(app.library, path);
    // This has to precede the boot, whose configuration is built from the effective settings.
    app.effective_settings = effective_game_settings(app.settings, facts.program_id);
    const auto booted = boot_title(app, path, facts);
    // The settings laid over for this title must not outlast its failed start, nor may menus and
    // held keys that belonged to the last one.
    if (!booted) {
        app.effective_settings = app.settings;
        clear_attention(app);
    }
    // Runs after a failure too, since `drop_game` has unlinked the room either way.
    relink_room(app);
    resize_window_for_layout(app);
    return booted;
}

// Success can also mean that the user is being asked and no game runs yet. Without a window nobody
// could answer, so a headless run logs a warning and starts anyway.
base::Result<void> start_or_ask(App& app, const std::filesystem::path& path) {
    if (is_save_in_use(app, path)) {
        if (!app.args.headless) {
            app.ui.shared_save_prompt = path;
            return {};
        }
        logger.warn("another morvek runs this game with the same save data, and one can replace what the "
                    "other saves");
    }
    return start_game(app, path);
}

// Needs a running game. The launch parameter is fetched first because `start_game` destroys the
// system that holds it; `boot_title` then passes it to the new one.
base::Result<void> reset_game(App& app) {
    app.dlp_launch = dlp_launch_of(*app.game->system);
    return start_game(app, app.game->path);
}

base::Result<void> start_initial_game(App& app) {
    // The test pattern wins over a path when both are given.
    if (app.args.test_pattern) {
        start_test_pattern(app);
    } else if (app.args.game_path) {
        TRY(start_or_ask(app, *app.args.game_path));
    }
    // The game is checked again because `start_or_ask` may only have put up its question.
    if (app.args.profile && app.game) start_profile(*app.game->system);
    load_debug_state(app);
    return {};
}

void stop_game(App& app) {
    drop_game(app);
    // Resets everything but the two images, such as the corner text. The new value is complete
    // before it is assigned, so the images can be moved out of the old one.
    app.hook_display = {.top_image = std::move(app.hook_display.top_image),
                        .bottom_image = std::move(app.hook_display.bottom_image)};
    relink_room(app);
    if (app.audio) audio_clear(*app.audio);
    clear_attention(app);
    // The title's own settings end with it, before the window is sized anew.
    app.effective_settings = app.settings;
    resize_window_for_layout(app);
}

} // namespace frontend
