/*
 * Merges the addresses noted in files with those of the built-in text, and repeats discovery if
 * any of them is new. Files are chosen by program id alone, built-in sections by the hash of the
 * code as well. What remains is appended to the executable's seeds before discovery runs again
 * from the whole module, so its result replaces the first one instead of being merged into it.
 */
#include "recompiler/discover/hints.h"

#include <set>

#include "base/hash.h"
#include "base/paths.h"
#include "base/text.h"
#include "embedded/builtin_hints.h"
#include "recompiler/abi/hints.h"
#include "recompiler/abi/library.h"

namespace recompiler {
namespace {

/// The runtime writes its hints beside the library that it ran with: an installed one, one shipped with the
/// program, or one in the output folder.
std::vector<u32> read_hints_files(u64 program_id, const std::optional<std::filesystem::path>& output_folder) {
    std::vector<u32> hints;
    for (const auto& folder : {contract::library_dir(), base::program_dir(), output_folder}) {
        if (!folder) continue;
        const std::vector<u32> noted =
            contract::read_hints(contract::hints_path(*folder / contract::library_file_name(program_id)));
        hints.insert(hints.end(), noted.begin(), noted.end());
    }
    return hints;
}

bool section_is_for(std::string_view heading, u64 program_id, u64 code_hash) {
    const std::vector<std::string> fields = base::split_words(heading);
    // Both fields are hexadecimal. Further words in the heading are ignored, and a heading with
    // fewer than two matches nothing.
    return fields.size() >= 2 && base::parse_integer<u64>(fields[0], 16) == program_id &&
           base::parse_integer<u64>(fields[1], 16) == code_hash;
}

/// A start without instructions has its code in another function, if anywhere.
bool is_function_start(const FunctionMap& functions, u32 hint) {
    const auto function = functions.find(hint & ~1u);
    // The instruction set must agree too: hint 0x100101 wants a Thumb function at 0x100100, so an
    // ARM function there does not make it superfluous.
    return function != functions.end() && function->second.thumb == bit(hint, 0) &&
           (!function->second.instructions.empty() || has_entry(functions, hint));
}

} // namespace

std::vector<u32> section_hints(std::string_view text, u64 program_id, u64 code_hash) {
    std::vector<u32> hints;
    bool active = false;
    for (const std::string_view untrimmed : base::split_lines(text)) {
        const std::string_view line = base::trim(untrimmed);
        // Each heading sets `active` anew and so ends the section before it. Hints above the first
        // heading are dropped.
        if (line.starts_with('=')) active = section_is_for(line.substr(1), program_id, code_hash);
        if (const std::optional<u32> hint = contract::parse_hint_address(line); hint && active)
            hints.push_back(*hint);
    }
    return hints;
}

size_t gather_hints(u64 program_id, GuestModule& executable, DiscoveryResult& found,
                    const std::optional<std::filesystem::path>& output_folder,
                    const std::function<bool()>& keep_running) {
    // Several sources may name the same place; the set makes one seed of it and counts it once.
    std::set<u32> new_hints;
    const u64 code_hash = base::fnv1a(executable.code);
    for (const auto& hints : {read_hints_files(program_id, output_folder),
                              section_hints(embedded::builtin_hints, program_id, code_hash)})
        for (const u32 hint : hints)
            if (executable.contains(hint & ~1u) && !is_function_start(found.functions, hint))
                new_hints.insert(hint);
    if (new_hints.empty()) return 0;

    for (const u32 hint : new_hints) executable.seeds.push_back({hint, StartKind::Hint});
    found = discover_functions(executable, keep_running);
    return new_hints.size();
}

} // namespace recompiler
