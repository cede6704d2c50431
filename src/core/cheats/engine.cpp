/*
 * Fills the System's cheat list when a title boots and applies it to guest memory. apply_cheats
 * walks the list in order with one shared CheatContext: enabled cheats run, and enhancements that
 * were switched off have their bytes put back. Afterwards the context's earlier code bytes are
 * compared with memory, so that recompiled code which no longer matches can be reported or marked
 * stale.
 */
#include "core/cheats/engine.h"

#include <algorithm>
#include <utility>

#include "base/log/log.h"
#include "base/text.h"
#include "core/cheats/cheat_file.h"
#include "core/cheats/enhancements.h"
#include "core/cheats/program.h"
#include "core/loader/log.h"
#include "core/watch_hooks.h"

#include "core/system.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::cheats"};

std::string build_label(const fs::Ncch& game) {
    if (!game.update) return fmt::format("rev{}", game.exheader.remaster_version);
    const u16 version = game.update->title_version;
    // Version 0x0410 gives "update 1.1": its top six bits are 1 and the next six are 1. The lowest
    // four bits are left out, so 0x0412 has the same label.
    return fmt::format("update {}.{}", bits(version, 10, 6), bits(version, 4, 6));
}

std::vector<Cheat> players_cheats(const std::filesystem::path& data_dir, u64 program_id) {
    const std::filesystem::path path = cheat_file_path(data_dir, program_id);
    std::vector<Cheat> cheats = load_cheat_file(path);
    if (!cheats.empty())
        loader_log.info("{} cheats in {}, {} of them on", cheats.size(), base::path_to_text(path),
                        std::ranges::count(cheats, true, &Cheat::enabled));
    return cheats;
}

std::vector<Cheat> enhancements_for(const fs::Ncch& game, std::span<const std::string> switched_on) {
    const std::string build = build_label(game);
    std::vector<Cheat> enhancements = load_enhancements(game.header.program_id, build, switched_on);
    std::string names;
    for (const Cheat& cheat : enhancements)
        if (cheat.enabled) names += (names.empty() ? "" : ", ") + cheat.name;
    if (!enhancements.empty())
        loader_log.info("{} enhancements for this build, {}, on: {}", enhancements.size(), build,
                        names.empty() ? "none" : names);
    return enhancements;
}

bool has_work(const Cheat& cheat) {
    // An enhancement that is off but still has saved bytes needs one more pass to undo them.
    return cheat.enabled || !cheat.saved_bytes.empty();
}

/// A byte that the title has changed since keeps the title's value.
void put_bytes_back(System& system, CheatContext& context, Cheat& cheat) {
    // The exchange below empties the saved bytes as the walk begins, so this undo happens once and
    // the next frame finds no work here. The count must be logged before that.
    logger.info("enhancement {} is off, {} bytes it changed go back", cheat.name, cheat.saved_bytes.size());
    for (const auto& [address, byte] : std::exchange(cheat.saved_bytes, {}))
        if (cheat_read(system, address, 1) == byte.written)
            cheat_write(system, context, address, 1, byte.before);
}

struct ChangedCode {
    bool in_executable = false;
    /// Places in the list of loaded modules.
    std::set<size_t> modules;
};

ChangedCode changed_code(System& system, const CheatContext& context) {
    ChangedCode changed;
    const std::vector<CroModule>& modules = system.modules.loaded;
    for (const auto& [address, before] : context.code_before) {
        // Code that was changed and then set back to its old value does not count.
        if (cheat_read(system, address, 1) == before) continue;
        // A yes from an earlier byte is kept. The module test below needs one comparison, because
        // an address under the base wraps to a huge number that is not below the size.
        changed.in_executable |= is_executable_code(system, address);
        for (size_t i = 0; i < modules.size(); ++i)
            if (address - modules[i].base < modules[i].size) changed.modules.insert(i);
    }
    return changed;
}

void report_changed_code(System& system, CodeRegistry& registry, const ChangedCode& changed) {
    if (changed.in_executable && !registry.code.origins) {
        // Without `origins` the changed functions cannot be picked out, so this branch can only
        // warn.
        logger.warn("cheats changed the game's code, which its recompiled code, made by an older tolvane, "
                    "can't tell, recompiling the game again makes them work");
    } else if (changed.in_executable) {
        const u64 stale = count_changed_functions(registry, system.memory);
        logger.info("cheats changed the game's code, {} functions run in the interpreter", stale);
    }
    // Loaded modules are handled apart from the executable, whichever branch ran above. The places
    // are still valid because the list is not changed between collecting and using them.
    for (const size_t index : changed.modules) {
        const CroModule& module = system.modules.loaded[index];
        mark_changed_stale(registry, module.name, module.base, system.memory);
    }
}

} // namespace

void load_title_cheats(System& system) {
    const fs::Ncch& game = *system.title.game;
    const u64 program_id = game.header.program_id;
    // The player's cheats come first in the list, so enhancements run after them. Without a data
    // folder the list holds enhancements alone.
    if (system.config.data_dir) system.cheats = players_cheats(*system.config.data_dir, program_id);
    // Looking up a title that has no entry adds an empty list, so its enhancements are still
    // loaded, with no names switched on.
    for (Cheat& cheat : enhancements_for(game, system.config.enhancements[program_id]))
        system.cheats.push_back(std::move(cheat));
}

void apply_cheats(System& system) {
    // Leaves before the hooks are installed, so a frame without cheat work does not pay for them.
    if (std::ranges::none_of(system.cheats, has_work)) return;

    // Like the title, a cheat must find in memory what the computer's GPU has drawn.
    install_watch_hooks(system);
    // Made anew for each call and shared by all cheats, so the check at the end covers the whole
    // list.
    CheatContext context;
    for (Cheat& cheat : system.cheats) {
        // Set again for each cheat, so that only a running enhancement records what it overwrites.
        // It is null during an undo, which therefore does not record its own writes.
        context.saved_bytes = cheat.enabled && cheat.is_enhancement ? &cheat.saved_bytes : nullptr;
        if (cheat.enabled)
            run_cheat_lines(system, context, cheat.parsed, system.hid.previous_buttons);
        else if (!cheat.saved_bytes.empty())
            put_bytes_back(system, context, cheat);
    }
    remove_watch_hooks(system);

    // Compared once, after the last cheat, so a change that a later cheat takes back is not
    // reported. Without a registry there is no recompiled code to tell.
    if (auto& registry = system.recompiled.registry)
        report_changed_code(system, *registry, changed_code(system, context));
}

} // namespace core
