/*
 * Gathers the code that a title will run with its update and mods, for the recompiler to use in
 * place of the game's own. `collect_title_code` opens the image, lays the update and then the mods
 * over it, and reads the code and the modules from the result. Modules are found by walking the
 * RomFS, both the update's and the mods' overlay, and where both have one, the mod's wins. The
 * bytes are copied out, so the result does not depend on the opened image.
 */
#include "frontend/recompile/title_changes.h"

#include <algorithm>
#include <set>

#include "base/log/log.h"
#include "base/text.h"
#include "core/loader/loader.h"
#include "core/loader/mods.h"
#include "recompiler/image/module_files.h"

namespace frontend {

namespace {

using Modules = std::vector<ChangedModule>;

constexpr base::Log logger{"morvek::recompile"};

struct ModuleEntry {
    std::string path;
    fs::RomFsFileEntry file;
};

/// Depth first: a folder's own files, then its folders from the last to the first.
std::vector<ModuleEntry> module_files(const fs::RomFsView& view) {
    struct Folder {
        std::string path;
        fs::RomFsDirEntry entry;
        int depth = 0;

        // The root's path is empty, so a name in it gets no leading "/": "a.cro" there, but
        // "sub/a.cro" one folder down.
        std::string path_of(const std::string& name) const { return path.empty() ? name : path + '/' + name; }
    };
    const auto root = romfs_root_dir(view);
    if (!root) return {};

    std::vector<ModuleEntry> found;
    fs::RomFsWalk walk(view);
    for (std::vector<Folder> waiting{{"", *root}}; !waiting.empty();) {
        const Folder folder = std::move(waiting.back());
        waiting.pop_back();
        for (const fs::RomFsFileEntry& file : walk.files(folder.entry)) {
            // Lowered for the comparison; the path that is kept has its own case. A "static.crs"
            // counts in the root alone.
            const std::string name = base::ascii_lower(file.name);
            if (name.ends_with(".cro") || (folder.path.empty() && name == "static.crs"))
                found.push_back({folder.path_of(file.name), file});
        }
        // The root has depth 0. A folder at the limit still gives its own files, but its folders
        // are not entered, which bounds the walk.
        if (folder.depth == recompiler::max_module_folder_depth) continue;
        for (const fs::RomFsDirEntry& child : walk.subdirs(folder.entry))
            waiting.push_back({folder.path_of(child.name), child, folder.depth + 1});
    }
    return found;
}

// The predicate holds a view, so the path must outlive it.
auto has_path(std::string_view path) {
    return [path](const ChangedModule& module) { return base::equal_ignoring_ascii_case(module.path, path); };
}

/// The modules that mods replace, add or patch in this partition.
Modules modded_modules(const fs::Ncch& partition) {
    if (!partition.overlay) return {};
    const auto view = fs::parse_romfs_level3(partition.overlay->metadata, 0);
    if (!view) return {};
    Modules modules;
    for (const auto& [path, file] : module_files(*view))
        if (auto bytes = partition.overlay->file_bytes(view->data_start() + file.data_offset, file.data_size))
            modules.push_back({path, std::move(*bytes)});
    return modules;
}

/// The update's modules, with the mods over them. The recompiler asks only for those that the game has too.
Modules updated_modules(const fs::Ncch& game) {
    if (!game.romfs || !game.update || !game.update->romfs) return {};
    const fs::Ncch& update = *game.update;
    std::set<std::string> in_game;
    for (const ModuleEntry& entry : module_files(*game.romfs)) in_game.insert(base::ascii_lower(entry.path));
    const Modules modded = modded_modules(update);

    Modules modules;
    u64 allowance = recompiler::max_module_bytes;
    for (const auto& [path, file] : module_files(*update.romfs)) {
        // Erasing both tests and marks: a second path that differs only in case finds nothing left
        // and is skipped.
        if (!in_game.erase(base::ascii_lower(path))) continue;
        const auto mod = std::ranges::find_if(modded, has_path(path));
        const auto bytes = mod != modded.end() ? std::span<const u8>(mod->bytes)
                                               : romfs_file_bytes(*update.romfs, update.image->bytes(), file);
        // One that does not fit is skipped, and smaller ones after it may still fit. With 10 bytes
        // allowed, sizes 6, 5 and 4 give the first and the last.
        if (!bytes || bytes->size() > allowance) continue;
        allowance -= bytes->size();
        modules.push_back({path, {bytes->begin(), bytes->end()}});
    }
    return modules;
}

// A mod of the game itself replaces the update's module of the same path. It is added even where
// the update has none.
Modules changed_modules(const fs::Ncch& game) {
    Modules modules = updated_modules(game);
    for (ChangedModule& modded : modded_modules(game)) {
        // Before the move, since the predicate looks at `modded.path`.
        std::erase_if(modules, has_path(modded.path));
        modules.push_back(std::move(modded));
    }
    return modules;
}

// A mod's exheader goes first. Without one, the game's is handed on if there is an update, and
// otherwise nothing has changed.
std::optional<std::vector<u8>> changed_exheader(const fs::Ncch& game,
                                                const std::optional<std::filesystem::path>& data_dir) {
    if (const auto modded = data_dir ? core::read_exheader_override(game, *data_dir) : std::nullopt)
        return std::vector(modded->bytes.begin(), modded->bytes.end());
    if (!game.update) return std::nullopt;
    const std::span<const u8> updated = game.exheader_bytes();
    return std::vector(updated.begin(), updated.end());
}

std::optional<std::vector<u8>> changed_code(const fs::Ncch& game,
                                            const std::optional<std::filesystem::path>& data_dir) {
    auto code = core::patched_code(game, data_dir);
    if (!code) logger.warn("mods: the game's code can't be read: {}", code.error());
    // `patched_code` can succeed where nothing touched the code. That does not count as a change.
    if (!code || !(game.update || code->changed_by_mod)) return std::nullopt;
    return std::move(code->bytes);
}

} // namespace

std::optional<TitleChanges> collect_title_code(const std::filesystem::path& image,
                                               const std::optional<std::filesystem::path>& update,
                                               u64 program_id,
                                               const std::optional<std::filesystem::path>& data_dir) {
    // Spares opening the image of a title that has neither.
    if (!update && !(data_dir && core::has_mods(*data_dir, program_id))) return std::nullopt;
    auto game = fs::open_title_image(image);
    if (!game) {
        logger.warn("mods: {}: {}", base::path_to_text(image), game.error());
        return std::nullopt;
    }
    // Comes first, because the steps below look at `game->update`.
    if (update) core::load_update(*game, *update);

    TitleChanges changes{.exheader = changed_exheader(*game, data_dir)};
    core::apply_mods(*game, data_dir);
    changes.code = changed_code(*game, data_dir);
    changes.modules = changed_modules(*game);
    // A changed exheader alone is not enough for a result.
    if (!changes.code && changes.modules.empty()) return std::nullopt;
    return changes;
}

// Gives a copy of the bytes, or nothing for a path without a changed module.
std::optional<std::vector<u8>> replacement_file(const TitleChanges& changes, std::string_view path) {
    const auto module = std::ranges::find_if(changes.modules, has_path(path));
    return module == changes.modules.end() ? std::nullopt : std::optional(module->bytes);
}

} // namespace frontend
