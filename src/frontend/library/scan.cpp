#include "frontend/library/scan.h"

#include <algorithm>
#include <unordered_map>

#include "base/file_map.h"
#include "base/files.h"
#include "base/log/log.h"
#include "base/text.h"
#include "core/loader/mods.h"
#include "fs/title.h"
#include "recompiler/abi/library.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek::library"};

using Path = std::filesystem::path;
using Found = std::variant<LibraryEntry, ExtraTitle, Refused>;

bool is_candidate(const Path& path) {
    const std::string extension = base::ascii_lower(base::path_to_text(path.extension()));
    if (extension != ".3ds" && extension != ".cci" && extension != ".cxi" && extension != ".cia")
        return false;
    // Opening a pipe or a device could wait for ever.
    std::error_code ignored;
    return !std::filesystem::is_other(path, ignored);
}

LibraryEntry named_after_file(const Path& path, std::optional<std::string> problem) {
    return {.path = path,
            .name = base::lossy_utf8(base::path_to_text(path.stem())),
            .problem = std::move(problem)};
}

std::string problem_of(const Path& path, const fs::FsError& error) {
    if (base::size_of_file(path).value_or(1) == 0) return "Empty, its download may not have finished";
    return std::visit(overloaded{
                          [](fs::fs_error::EncryptedNcch) -> std::string { return encrypted_problem; },
                          [](fs::fs_error::EncryptedCia) -> std::string { return encrypted_problem; },
                          [](fs::fs_error::NotAGame other) {
                              return fmt::format(
                                  "{}{} Morvek couldn't read, it goes in the folder next to its game",
                                  base::ascii_upper(other.kind.substr(0, 1)), other.kind.substr(1));
                          },
                          [](const fs::fs_error::RomFsUnreadable&) -> std::string {
                              return "Partly encrypted or damaged, it needs dumping again";
                          },
                          [&](const auto&) { return fmt::format("Can't be read, {}", error); },
                      },
                      error.kind);
}

LibraryEntry read_game(const Path& path) {
    const auto game = fs::open_title_image(path);
    if (!game) {
        logger.debug("can't play {}", base::path_to_text(path));
        return named_after_file(path, problem_of(path, game.error()));
    }

    LibraryEntry entry = named_after_file(path, std::nullopt);
    entry.program_id = game->header.program_id;
    const auto icon_file = game->exefs_section("icon");
    if (const auto smdh = icon_file ? fs::parse_smdh(*icon_file) : std::nullopt) {
        if (!smdh->title.empty()) entry.name = smdh->title;
        entry.publisher = smdh->publisher;
        entry.icon = std::make_shared<const Icon>(smdh->icon);
    }
    return entry;
}

Found read_file(const Path& path) {
    return std::visit(overloaded{
                          [](Refused refused) -> Found { return refused; },
                          [](ExtraTitle extra) -> Found { return extra; },
                          [&](NotExtra) -> Found { return read_game(path); },
                      },
                      check_dump(path));
}

/// A file that is being downloaded or replaced may shrink under the readers.
Found read_file_guarded(const Path& path) {
    Found found;
    bool ran = false;
    const bool whole =
        base::survive_shrinking_files([&] { ran = base::run_guarded([&] { found = read_file(path); }); });
    if (ran && whole) return found;
    logger.error("reading {} failed", base::path_to_text(path));
    return named_after_file(path, "Morvek couldn't read it, please report it");
}

void add_installed(LibraryEntry& game, const std::optional<Path>& data_dir) {
    game.recompiled = contract::find_library_file(game.program_id).has_value();
    game.has_mods = data_dir && core::has_mods(*data_dir, game.program_id);
}

std::string problem_without_game(const ExtraTitle& extra) {
    switch (fs::title_kind(extra.title_id)) {
    case fs::TitleKind::update: return "An update for a game that isn't in this folder";
    case fs::TitleKind::dlc: return "DLC for a game that isn't in this folder";
    case fs::TitleKind::download_play: break;
    }
    return "A Download Play program, it plays from the Multiplayer window when a host offers its game";
}

void attach_extras(ScanResult& result, const std::vector<ExtraTitle>& extras,
                   const std::vector<Refused>& encrypted) {
    // A game's dumps and its extras share the low half of their ids.
    std::unordered_multimap<u32, LibraryEntry*> games;
    for (LibraryEntry& entry : result.entries)
        if (!entry.problem) games.emplace(static_cast<u32>(entry.program_id), &entry);
    const auto attach = [&](const auto& extra) {
        const auto [first, last] = games.equal_range(static_cast<u32>(extra.title_id));
        for (auto game = first; game != last; ++game) attach_extra(game->second->extras, extra);
        return first != last;
    };

    std::vector<LibraryEntry> unusable;
    for (const ExtraTitle& extra : extras) {
        if (fs::title_kind(extra.title_id) == fs::TitleKind::download_play)
            result.download_play_programs.push_back(extra);
        if (!attach(extra)) unusable.push_back(named_after_file(extra.path, problem_without_game(extra)));
    }
    for (const Refused& extra : encrypted) {
        attach(extra);
        unusable.push_back(named_after_file(extra.path, encrypted_problem));
    }
    std::ranges::move(unusable, std::back_inserter(result.entries));
}

/// Puts games first and sorts by name, whatever its case. Equal names stay in the order in which they were
/// found.
std::vector<LibraryEntry> in_library_order(std::vector<LibraryEntry> entries) {
    std::vector<std::tuple<bool, std::string, size_t>> keys;
    for (size_t i = 0; i < entries.size(); ++i)
        keys.emplace_back(entries[i].problem.has_value(), base::unicode_lower(entries[i].name), i);
    std::ranges::sort(keys);

    std::vector<LibraryEntry> sorted;
    sorted.reserve(entries.size());
    for (const auto& [has_problem, name, place] : keys) sorted.push_back(std::move(entries[place]));
    return sorted;
}

} // namespace

ScanResult library_scan(const Path& folder, const std::optional<Path>& data_dir, std::stop_token stop) {
    ScanResult result;
    std::vector<ExtraTitle> extras;
    std::vector<Refused> encrypted;
    const auto paths = base::list_folder(folder);
    if (!paths) return {.problem = paths.error().message};
    for (const Path& path : *paths) {
        if (stop.stop_requested()) return {};
        result.has_folders = result.has_folders || base::is_folder(path);
        if (!is_candidate(path)) continue;
        std::visit(overloaded{
                       [&](ExtraTitle extra) { extras.push_back(std::move(extra)); },
                       [&](Refused extra) { encrypted.push_back(std::move(extra)); },
                       [&](LibraryEntry entry) {
                           if (!entry.problem) add_installed(entry, data_dir);
                           result.entries.push_back(std::move(entry));
                       },
                   },
                   read_file_guarded(path));
    }
    attach_extras(result, extras, encrypted);
    result.entries = in_library_order(std::move(result.entries));
    return result;
}

} // namespace frontend
