/*
 * Stores an edition as the name of an entry without bytes, made of the word "edition" and three
 * hexadecimal numbers, and compares it with the edition at hand. A state without such an entry
 * answers no to both questions.
 */
#include "core/state/edition.h"

#include <algorithm>

#include "base/text.h"

namespace core {

namespace {

constexpr std::string_view entry_name = "edition";

// Counts only open files that are read from an image, told apart by the start of their name.
bool has_open(const MachineState& state, std::string_view romfs) {
    return std::ranges::any_of(state.open_files, [&](const SavedOpenFile& file) {
        return std::holds_alternative<saved_source::ImageRange>(file.source) && file.name.starts_with(romfs);
    });
}

std::optional<Edition> edition_in(const MachineState& state) {
    for (const SavedCheatValues& entry : state.run_state.cheat_values) {
        const auto words = base::split(entry.name, ' ');
        // The count is tested first, so that words 1 to 3 exist when they are read. A number that
        // cannot be parsed counts as 0.
        if (words.size() != 4 || words[0] != entry_name) continue;
        const auto digest = [&](size_t word) {
            return base::parse_integer<u64>(words[word], 16).value_or(0);
        };
        return Edition{digest(1), digest(2), digest(3)};
    }
    return std::nullopt;
}

} // namespace

SavedCheatValues saved_edition(const Edition& edition) {
    return {.name = fmt::format("{} {:016X} {:016X} {:016X}", entry_name, edition.code, edition.files,
                                edition.update_files)};
}

bool is_of_namesake(const MachineState& state, const Edition& here) {
    const std::optional<Edition> saved = edition_in(state);
    return saved && saved->code != here.code;
}

// Different tables matter only while a file from them is open: if just the update's tables differ
// and only "romfs:/" files are open, the answer is no.
bool has_other_files(const MachineState& state, const Edition& here) {
    const std::optional<Edition> saved = edition_in(state);
    return saved && ((saved->files != here.files && has_open(state, "romfs:/")) ||
                     (saved->update_files != here.update_files && has_open(state, "patch:/")));
}

} // namespace core
