/*
 * Decides which recompiled code, if any, a booting title runs. `choose_recompiled_code` first
 * names what changed the title's code, then turns to one source: linked code if the configuration
 * has it, else a library. If that source is refused, the other is not tried. Either way the code
 * has to be usable and, for a changed title, carry `origins` before it reaches `install_code`; a
 * refusal returns earlier with a warning.
 */
#include "core/loader/recompiled_code.h"

#include "base/files.h"
#include "base/text.h"
#include "core/loader/library.h"
#include "core/loader/log.h"

#include "core/system.h"

namespace core {

namespace {

/// What has changed the title's code since it was dumped, as a sentence would name it.
using Changer = std::optional<std::string_view>;

// A mod is named before the update because it is applied on top of the update's code. For the
// update its presence is enough; nothing is compared.
Changer changer_of(const fs::Ncch& game, bool changed_by_mod) {
    if (changed_by_mod) return "a mod";
    return game.update ? Changer("the update") : std::nullopt;
}

void use_linked_code(System& system, const contract::LinkedTitle& linked, u64 program_id, Changer changer) {
    if (linked.program_id != program_id) {
        return loader_log.warn(
            "the code linked in is for title {:016X}, not {:016X}, interpreting everything",
            linked.program_id, program_id);
    }
    auto code = contract::check_abi_version(linked);
    if (!code)
        return loader_log.warn("could not use the code linked in, {}, interpreting everything", code.error());
    // Without `origins` the code can't tell which parts of a changed title it still matches, so it
    // is refused as a whole.
    if (changer && !code->origins) {
        return loader_log.warn("{} changed the game's code and the code linked in can't tell where, which a "
                               "program tolvane port makes now can, interpreting everything",
                               *changer);
    }
    loader_log.info("running the recompiled code linked in, {}", describe_code(*code));
    install_code(system, std::move(*code));
}

// A given path that doesn't exist is treated as if none was given, and the installed library is
// looked for. A folder is completed with the file name for this program id, while a file is taken
// under whatever name it has.
std::optional<std::filesystem::path> library_for(const System& system, const fs::Ncch& game) {
    const std::optional<std::filesystem::path>& given = system.config.recompiled_path;
    if (!given || !base::path_exists(*given)) return find_recompiled_library(system, game);
    return base::is_folder(*given) ? *given / contract::library_file_name(game.header.program_id) : *given;
}

// Unlike the linked code, a refused library is also reported to the player, not just to the log.
void use_library(System& system, const fs::Ncch& game, const std::filesystem::path& path, Changer changer) {
    const std::string name = base::path_to_text(path);
    auto code = contract::open_library(path);
    if (!code) {
        loader_log.warn("could not load {}, {}, interpreting everything", name, code.error());
        return tell_player(
            system.diagnostics,
            "This version of Morvek can't use the game's recompiled code, and without it the game "
            "runs much slower. Recompile it again from the library.");
    }
    if (changer && !code->origins) {
        loader_log.warn("{} changed the game's code and {} can't tell where, which code recompiled again "
                        "can, interpreting everything",
                        *changer, name);
        return tell_changed_code(system);
    }
    loader_log.info("running recompiled code from {}, {}", name, describe_code(*code));
    // Being outdated is no ground for refusal: the code is installed all the same. The check
    // stands before the move below, which empties `code`.
    if (contract::is_outdated(*code))
        loader_log.warn("an older tolvane made {}, recompiling the game again brings the newest improvements",
                        name);
    install_code(system, std::move(*code));
    record_interpreted(system, path, game.exheader);
}

} // namespace

// `changed_by_mod` is the answer of `map_code_segments`, which compares the code's contents.
void choose_recompiled_code(System& system, const fs::Ncch& game, bool changed_by_mod) {
    const Changer changer = changer_of(game, changed_by_mod);
    if (const contract::LinkedTitle* linked = system.config.linked_title) {
        use_linked_code(system, *linked, game.header.program_id, changer);
    } else if (const auto library = library_for(system, game)) {
        use_library(system, game, *library, changer);
    }
}

} // namespace core
