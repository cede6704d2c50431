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

std::optional<std::filesystem::path> cheat_file_of(const App& app) {
    const auto program_id = running_program_id(app.game);
    if (!program_id || !app.data_dir) return std::nullopt;
    return core::cheat_file_path(*app.data_dir, *program_id);
}

void save_cheats(App& app) {
    const auto path = cheat_file_of(app);
    if (!path) return;
    if (const auto saved = core::save_cheat_file(*path, cheats_of(*app.game->system)); !saved)
        app.ui.message = fmt::format("The cheats can't be saved: {}", saved.error());
}

void save_enhancement(App& app, const core::Cheat& cheat) {
    switch_enhancement(app.settings, running_program_id(app.game).value_or(0), cheat.name, cheat.enabled);
    save_settings(app.settings);
}

/// Keeps what the cheat file will give back: a note stays a note, and a header would start another cheat.
core::Cheat read_typed_cheat(App& app, std::string_view name, std::string_view codes) {
    std::vector<std::string> lines, notes;
    for (const std::string_view untrimmed : base::split_lines(codes)) {
        const std::string_view line = base::trim(untrimmed);
        if (line.empty()) continue;
        if (core::is_cheat_note(line)) {
            notes.emplace_back(line.substr(1));
            continue;
        }
        if (!core::parse_cheat_line(line).ok)
            app.ui.message = "Some of those lines aren't codes like 00000000 00000000, the cheat skips them.";
        if (!core::is_cheat_header(line)) lines.emplace_back(line);
    }
    return core::Cheat::create(std::string(base::trim(name)), std::move(lines), std::move(notes));
}

} // namespace

void set_cheat_enabled(App& app, size_t index, bool enabled) {
    if (!app.game || index >= cheats_of(*app.game->system).size()) return;
    core::Cheat& cheat = cheats_of(*app.game->system)[index];
    cheat.enabled = enabled;
    logger.info("{} {} {}", cheat.is_enhancement ? "enhancement" : "cheat", cheat.name,
                enabled ? "on" : "off");
    if (cheat.is_enhancement)
        save_enhancement(app, cheat);
    else
        save_cheats(app);
}

void add_cheat(App& app, std::string_view name, std::string_view codes) {
    core::Cheat cheat = read_typed_cheat(app, name, codes);
    if (!app.game) return;
    std::vector<core::Cheat>& cheats = cheats_of(*app.game->system);
    if (cheat.name.empty()) cheat.name = fmt::format("Cheat {}", cheats.size() + 1);
    cheats.push_back(std::move(cheat));
    save_cheats(app);
}

void reload_cheats(App& app) {
    const auto path = cheat_file_of(app);
    if (!path) return;
    std::vector<core::Cheat>& cheats = cheats_of(*app.game->system);
    for (core::Cheat& old : std::exchange(cheats, core::load_cheat_file(*path)))
        if (old.is_enhancement) cheats.push_back(std::move(old));
}

void open_cheats_folder(App& app) {
    const auto path = cheat_file_of(app);
    if (!path) return;
    const std::filesystem::path folder = path->parent_path();
    if (const auto made = base::create_folders(folder); !made)
        app.ui.message = fmt::format("The cheats folder can't be made: {}", made.error());
    else if (auto failure = open_in_explorer(folder))
        app.ui.message = std::move(failure);
}

} // namespace frontend
