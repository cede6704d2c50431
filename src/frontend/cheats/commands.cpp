/*
 * Carries out what the player does with cheats: switching, adding, reloading, and opening their
 * folder. The running system's list holds both cheats and enhancements, but only the cheats live
 * in the cheat file; a switched enhancement goes to the settings. A change to the file is made on
 * its text, which is then parsed again and replaces the cheats in the list. References into that
 * list therefore don't outlive a save.
 */
#include "frontend/cheats/commands.h"

#include "base/files.h"
#include "base/log/log.h"
#include "base/text.h"
#include "core/cheats/cheat_file.h"
#include "frontend/app.h"
#include "frontend/jobs/explorer.h"
#include "frontend/settings/store.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek"};

// Nothing when no program is running or there is no data folder; the callers then leave the file
// alone.
std::optional<std::filesystem::path> cheat_file_of(const App& app) {
    const auto program_id = running_program_id(app.game);
    if (!program_id || !app.data_dir) return std::nullopt;
    return core::cheat_file_path(*app.data_dir, *program_id);
}

/// Takes over the player's cheats from the file, and keeps the enhancements as they are.
void take_cheats(App& app, std::vector<core::Cheat> players) {
    std::vector<core::Cheat>& cheats = cheats_of(*app.game->system);
    // The new list is in place before the loop runs over the old one. Enhancements go behind the
    // file's cheats, so a cheat's index in the list is also its place in the file, which
    // `save_switch` relies on.
    for (core::Cheat& old : std::exchange(cheats, std::move(players)))
        if (old.is_enhancement) cheats.push_back(std::move(old));
}

/// Makes one change to the file, whatever else has happened to it since it was read.
void change_cheats(App& app, const std::function<std::string(std::string_view)>& change) {
    const auto path = cheat_file_of(app);
    if (!path) return;
    // The list is rebuilt from the text that was saved, so edits made outside the program show up
    // too. When saving fails the list stays as it is, with the player's change still in effect for
    // this run.
    if (const auto changed = core::change_cheat_file(*path, change))
        take_cheats(app, core::parse_cheat_text(*changed));
    else
        app.ui.message = fmt::format("The cheats can't be saved: {}", changed.error());
}

/// Finds a cheat in the file. It was read at `place`, but others may have come before it since.
std::optional<size_t> find_cheat(const std::vector<core::Cheat>& file, const core::Cheat& cheat,
                                 size_t place) {
    // The switch is left out of the comparison, because `cheat` already has its new state while
    // the file still has the old one.
    const auto is_it = [&](const core::Cheat& one) {
        return one.name == cheat.name && one.lines == cheat.lines;
    };
    // The old place is tried first, which tells apart two cheats with the same name and codes.
    if (place < file.size() && is_it(file[place])) return place;
    const auto found = std::ranges::find_if(file, is_it);
    return found == file.end() ? std::nullopt : std::optional(static_cast<size_t>(found - file.begin()));
}

void save_switch(App& app, const core::Cheat& cheat, size_t place) {
    change_cheats(app, [&](std::string_view text) {
        // Searched in the text that is about to be changed, so the index fits what `mark_cheat`
        // works on.
        const auto now = find_cheat(core::parse_cheat_text(text), cheat, place);
        if (!now)
            app.ui.message =
                fmt::format("The cheat file has changed, and {} is no longer in it.", cheat.name);
        // Unchanged text is still parsed by `change_cheats`, so a cheat that has gone from the
        // file also leaves the list.
        return now ? core::mark_cheat(text, *now, cheat.enabled) : std::string(text);
    });
}

void save_enhancement(App& app, const core::Cheat& cheat) {
    switch_enhancement(app.settings, running_program_id(app.game).value_or(0), cheat.name, cheat.enabled);
    save_settings(app.settings);
}

/// Keeps only what the cheat file can give back. Notes are stored as notes; headers are left out, since each
/// would start another cheat.
core::Cheat read_typed_cheat(App& app, std::string_view name, std::string_view codes) {
    std::vector<std::string> lines, notes;
    for (const std::string_view untrimmed : base::split_lines(codes)) {
        const std::string_view line = base::trim(untrimmed);
        if (line.empty()) continue;
        if (core::is_cheat_note(line)) {
            // Drops the character that marks a note.
            notes.emplace_back(line.substr(1));
            continue;
        }
        // This only tells the player. The line is still kept below, unless it is a header.
        if (!core::parse_cheat_line(line).ok)
            app.ui.message = "Some of those lines aren't codes like 00000000 00000000, the cheat skips them.";
        if (!core::is_cheat_header(line)) lines.emplace_back(line);
    }
    return core::Cheat::create(std::string(base::trim(name)), std::move(lines), std::move(notes));
}

} // namespace

void set_cheat_enabled(App& app, size_t index, bool enabled) {
    // The index counts cheats and enhancements together, as they stand in the system's list.
    if (!app.game || index >= cheats_of(*app.game->system).size()) return;
    core::Cheat& cheat = cheats_of(*app.game->system)[index];
    cheat.enabled = enabled;
    logger.info("{} {} {}", cheat.is_enhancement ? "enhancement" : "cheat", cheat.name,
                enabled ? "on" : "off");
    // Saving changes the list, so this takes a copy.
    const core::Cheat switched = cheat;
    if (switched.is_enhancement)
        save_enhancement(app, switched);
    else
        save_switch(app, switched, index);
}

void add_cheat(App& app, std::string_view name, std::string_view codes) {
    core::Cheat cheat = read_typed_cheat(app, name, codes);
    if (!app.game) return;
    std::vector<core::Cheat>& cheats = cheats_of(*app.game->system);
    // Enhancements count as well: with two cheats and one enhancement in the list, the name is
    // "Cheat 4".
    if (cheat.name.empty()) cheat.name = fmt::format("Cheat {}", cheats.size() + 1);
    // Added to the list at once, so it is there for this run even if the file can't be written.
    // After a successful save the list comes from the file and holds it only once.
    cheats.push_back(cheat);
    change_cheats(app, [&](std::string_view text) {
        // Leaves one blank line before the new cheat: text that ends in a code gets two line
        // breaks, text that ends in one break gets one more, and an empty file gets none.
        const std::string_view distance = text.empty() || text.ends_with("\n\n") ? ""
                                          : text.ends_with('\n')                 ? "\n"
                                                                                 : "\n\n";
        return fmt::format("{}{}{}", text, distance, core::format_cheat_text({&cheat, 1}));
    });
}

void reload_cheats(App& app) {
    const auto path = cheat_file_of(app);
    if (!path) return;
    take_cheats(app, core::load_cheat_file(*path));
}

void open_cheats_folder(App& app) {
    const auto path = cheat_file_of(app);
    if (!path) return;
    const std::filesystem::path folder = path->parent_path();
    // Explorer is asked only once the folder is there, so at most one of the two messages appears.
    if (const auto made = base::create_folders(folder); !made)
        app.ui.message = fmt::format("The cheats folder can't be made: {}", made.error());
    else if (auto failure = open_in_explorer(folder))
        app.ui.message = std::move(failure);
}

} // namespace frontend
