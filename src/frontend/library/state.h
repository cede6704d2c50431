// The games folder as it was last seen. A title that is booted from it takes its name and extras from here.
#pragma once

#include <memory>

#include "frontend/jobs/task.h"
#include "frontend/library/extras.h"
#include "fs/smdh.h"

namespace frontend {

/// 48 by 48 pixels of RGBA8, the top row first.
using Icon = decltype(fs::SmdhInfo::icon);

struct LibraryEntry {
    std::filesystem::path path;
    std::string name;
    u64 program_id = 0;
    GameExtras extras;
    /// Why the file cannot be played. Such an entry has a path and a name, and nothing else.
    std::optional<std::string> problem;

    std::string publisher;
    /// May be null.
    std::shared_ptr<const Icon> icon;
    /// A library of recompiled code is installed for it.
    bool recompiled = false;
    /// That library was made by an older recompiler.
    bool stale = false;
    /// That library was made from other code than the game has now, with its update and mods.
    bool changed = false;
    bool has_mods = false;
};

struct ScanResult {
    /// Games by their names, then the files with a problem.
    std::vector<LibraryEntry> entries;
    /// The Download Play programs in the folder, whether or not their game is there.
    std::vector<ExtraTitle> download_play_programs;
    /// Whether the folder has others in it, which were not searched.
    bool has_folders = false;
    /// Why the folder cannot be read, as when its disk is away.
    std::optional<std::string> problem;
};

/// The entries, by their paths, for which `stale` or `changed` holds.
struct StaleLibraries {
    std::vector<std::filesystem::path> stale, changed;
};

struct LibraryState : ScanResult {
    Task<ScanResult> scan;
    /// Runs after each scan and each recompile.
    Task<StaleLibraries> stale_check;
};

} // namespace frontend
