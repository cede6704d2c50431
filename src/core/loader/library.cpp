#include "core/loader/library.h"

#include "base/files.h"
#include "base/text.h"
#include "core/loader/log.h"
#include "core/loader/mods.h"

#include "core/system.h"

namespace core {

namespace {

/// Fails if the game's code was changed. For libraries that cannot tell which functions differ from it.
base::Result<void> require_original_code(const System& system, const std::string& library) {
    const fs::Ncch& game = *system.title.game;
    if (const auto code = patched_code(game, system.config.data_dir); code && code->changed_by_mod)
        return base::fail("a mod changed the game's code and {} can't tell where", library);
    if (game.update) return base::fail("the update changed the game's code and {} can't tell where", library);
    return {};
}

} // namespace

std::optional<std::filesystem::path> find_recompiled_library(const System& system, const fs::Ncch& game) {
    if (!system.config.recompiled) return std::nullopt;
    const u64 program_id = game.header.program_id;
    auto library = contract::find_library_file(program_id);
    if (!library)
        loader_log.info("no recompiled code for {:016X}, interpreting, tolvane build makes it", program_id);
    return library;
}

std::string describe_code(const contract::LoadedCode& code) {
    return fmt::format("{} entry points, {} modules", code.entries.size(), code.modules.size());
}

void tell_changed_code(System& system) {
    // Otherwise the title is not on its installed library, and recompiling would not help.
    if (!can_swap_library(system)) return;
    tell_player(system.diagnostics,
                "Parts of this game have changed since it was recompiled, and run slower. If an update or a "
                "mod changed them, recompile it again from the library.");
}

void install_code(System& system, contract::LoadedCode code) {
    CodeRegistry& registry = system.recompiled.registry.emplace(activate_code(std::move(code)));
    if (const u64 changed = count_changed_functions(registry, system.memory)) {
        loader_log.warn(
            "{} functions changed since the game was recompiled, by a mod or in another version of "
            "the game, they run in the interpreter",
            changed);
        tell_changed_code(system);
    }
    for (const CroModule& module : system.modules.loaded)
        if (mark_changed_stale(registry, module.name, module.base, system.memory)) tell_changed_code(system);
}

void record_interpreted(System& system, const std::filesystem::path& library, const fs::ExHeader& exheader) {
    const u32 start = exheader.text.address;
    system.recompiled.hints = open_hints(library, start, start + exheader.text.pages * memory::page_size);
}

bool can_swap_library(const System& system) {
    const BootConfig& config = system.config;
    // With a path that leads nowhere, the title has started on the installed library.
    const bool library_given = config.recompiled_path && base::path_exists(*config.recompiled_path);
    return config.recompiled && !config.linked_title && !library_given;
}

base::Result<void> hot_swap_library(System& system, const std::filesystem::path& path) {
    if (!can_swap_library(system))
        return base::fail(
            "the game runs code linked in, or a library given to it, or nothing but the interpreter");
    if (!system.title.game) return base::fail("no game is running");

    // While the old library is loaded, its path would give the old code again.
    system.recompiled.hints.reset();
    system.recompiled.registry.reset();
    system.recompiled.spin.learned.reset();

    const std::string name = base::path_to_text(path);
    auto code = contract::open_library(path);
    if (!code) return base::fail("could not load {}, {}", name, code.error());
    if (!code->origins) TRY(require_original_code(system, name));

    loader_log.info("running recompiled code from {} from here on, {}", name, describe_code(*code));
    install_code(system, std::move(*code));
    record_interpreted(system, path, system.title.game->exheader);
    return {};
}

} // namespace core
