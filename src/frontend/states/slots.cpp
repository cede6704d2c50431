/*
 * Saves and loads the player's states through one path lookup, state_slot_path, which prefers the
 * title's own file to the one shared by titles with the same id. Saving may turn to the own file,
 * and later lookups then find it. Success shows as a passing notice and failure as app.ui.message,
 * and both restart the frame clock after the work.
 */
#include "frontend/states/slots.h"

#include "base/environment.h"
#include "base/files.h"
#include "base/log/log.h"
#include "base/text.h"
#include "core/state/save_state.h"
#include "frontend/app.h"
#include "frontend/boot/last_save.h"

namespace frontend {

namespace {

using Path = std::filesystem::path;

constexpr base::Log logger{"morvek"};

/// Turns "3.state", which titles with the same id share, into the title's own "3.0123456789ABCDEF.state".
Path file_of_its_own(const core::System& system, const Path& shared) {
    return Path(shared).replace_extension("." + name_among_namesakes(system) + ".state");
}

// A file that is missing or can't be read counts as no namesake's, so a first save goes to the
// path it was given.
bool is_a_namesakes(const core::System& system, const Path& slot) {
    const auto state = base::read_file(slot);
    return state && is_namesakes_state(system, *state);
}

// The state is captured before any file is touched. It then goes to "3.state.new" in the same
// folder and is renamed over "3.state", so a failure on the way leaves the old file in place.
base::Result<void> write_slot(core::System& system, const Path& path) {
    const auto state = save_state(system, core::StateRegions::compressed);
    TRY(state);
    TRY(base::create_folders(path.parent_path()));
    const Path fresh = Path(path) += ".new";
    TRY(base::write_file_durably(fresh, *state));
    return base::rename_file(fresh, path);
}

// save_state_slot compares the shown message with this text to take it down, so both places have
// to build it here.
std::string empty_slot_message(u8 slot) {
    return fmt::format("Slot {} has no state saved.", slot);
}

/// The error is the whole message for the player.
base::Result<void> read_slot(App& app, const Path& path, u8 slot) {
    const auto file = base::read_file(path);
    // Existence is asked only after a failed read, to tell an empty slot from a file that is there
    // but can't be read.
    if (!file && !base::path_exists(path)) return base::fail("{}", empty_slot_message(slot));
    if (!file) return base::fail("The state could not be read, {}", file.error());
    if (const auto loaded = load_state(*app.game->system, *file, [&] { finish_save(app); }); !loaded)
        return base::fail("The state could not be loaded, {}.", loaded.error());
    return {};
}

// Unlike read_slot this passes no finish_save, as it serves a title that has only just started.
base::Result<void> load_state_file(core::System& system, const Path& path) {
    const auto file = base::read_file(path);
    TRY(file);
    return load_state(system, *file);
}

} // namespace

// Slot 3 of a title with the id 0x30800 is "states/0000000000030800/3.state". The shared path is
// also the answer when neither file exists.
std::optional<Path> state_slot_path(const App& app, u8 slot) {
    const auto program_id = running_program_id(app.game);
    if (!program_id || !app.data_dir) return std::nullopt;
    const Path shared =
        *app.data_dir / "states" / fmt::format("{:016X}", *program_id) / fmt::format("{}.state", slot);
    const Path own = file_of_its_own(*app.game->system, shared);
    return base::is_file(own) ? own : shared;
}

std::optional<std::chrono::seconds> state_slot_age(const App& app) {
    const auto path = state_slot_path(app, app.ui.state_slot);
    if (!path) return std::nullopt;
    // With an error code a missing file gives no age instead of throwing.
    std::error_code missing;
    const auto saved_at = std::filesystem::last_write_time(*path, missing);
    if (missing) return std::nullopt;
    const auto age = std::chrono::floor<std::chrono::seconds>(std::chrono::file_clock::now() - saved_at);
    // A file dated in the future, as after the clock was set back, counts as 0 seconds old.
    return std::max(age, std::chrono::seconds(0));
}

void save_state_slot(App& app) {
    const u8 slot = app.ui.state_slot;
    auto path = state_slot_path(app, slot);
    if (!path || !finish_short_save(app)) return;

    const Instant start = app.clock.now();
    // The file found may belong to another title with the same id, and writing there would destroy
    // its state.
    if (is_a_namesakes(*app.game->system, *path)) path = file_of_its_own(*app.game->system, *path);
    if (const auto written = write_slot(*app.game->system, *path)) {
        logger.info("saved the state to {} in {}", base::path_to_text(*path),
                    base::duration_text(app.clock.now() - start));
        app.ui.notice = Notice{fmt::format("Saved to slot {}", slot), app.clock.now()};
        // Only this slot's own "no state" message has become untrue; any other stays.
        if (app.ui.message == empty_slot_message(slot)) app.ui.message.reset();
    } else {
        app.ui.message = fmt::format("The state could not be saved, {}", written.error());
    }
    app.pacing.frame_clock = app.clock.now();
}

void load_state_slot(App& app) {
    // Asked before the slot is looked up, so a blocked load touches neither the system nor the
    // message.
    if (app.hooks->blocks_state_load()) {
        app.ui.notice = Notice{"Chargement d'état bloqué pendant un match/événement Coop !", app.clock.now()};
        return;
    }
    const u8 slot = app.ui.state_slot;
    const auto path = state_slot_path(app, slot);
    if (!path) return;

    if (const auto loaded = read_slot(app, *path, slot)) {
        logger.info("loaded the state from {}", base::path_to_text(*path));
        app.ui.notice = Notice{fmt::format("Loaded slot {}", slot), app.clock.now()};
        // The state's memory holds the slider as it stood when it was saved.
        set_3d_slider(*app.game->system, slider_in_force(app.effective_settings));
        // The menu, the keyboard, the corner text and the queued sound belong to the moment before
        // the load. After a failed one they stay.
        app.ui.menu_open = false;
        app.ui.keyboard.reset();
        app.hook_display.corner_text.reset();
        if (app.audio) audio_clear(*app.audio);
    } else {
        app.ui.message = loaded.error().message;
    }
    app.pacing.frame_clock = app.clock.now();
}

void load_debug_state(App& app) {
    const auto name = base::environment_variable("YRB_COOP_DEBUG_STATE");
    if (!name || !app.game) return;
    if (const auto loaded = load_state_file(*app.game->system, base::text_to_path(*name)))
        logger.info("coop debug: restored {}", *name);
    else
        logger.error("coop debug: could not restore state: {}", loaded.error());
}

} // namespace frontend
