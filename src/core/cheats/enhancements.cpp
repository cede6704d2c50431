/*
 * Turns the enhancement text into cheats for one title and one build. A single pass over the lines
 * keeps two flags: whether the current heading names the title, and whether the last row was
 * taken. Rows that fit the build become entries, and the lines after a row become its code. The
 * entries then become `Cheat`s, with the player's switches applied.
 */
#include "core/cheats/enhancements.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/text.h"
#include "embedded/enhancements.h"

namespace core {

namespace {

// The id is the heading's first word after the `=`, read as hexadecimal; later words do not count.
bool names_title(std::string_view heading, u64 program_id) {
    const std::vector<std::string> words = base::split_words(heading.substr(1));
    return !words.empty() && base::parse_integer<u64>(words.front(), 16) == program_id;
}

/// Nothing when the row is for another build.
std::optional<EnhancementEntry> read_row(std::string_view row, std::string_view build) {
    enum Column { name, made_for, author, note, count };
    std::vector<std::string> columns;
    for (const std::string_view column : base::split(row, '|')) columns.emplace_back(base::trim(column));
    // A short row gets empty columns and a long one loses its extra ones, so the indexing below
    // stays in range: `Name | any` gives an empty author and note.
    columns.resize(count);
    if (columns[made_for] != "any" && columns[made_for] != build) return std::nullopt;
    return EnhancementEntry{columns[name], columns[author], columns[note]};
}

} // namespace

std::string_view builtin_enhancements() {
    return embedded::enhancements;
}

std::vector<EnhancementEntry> parse_enhancements(u64 program_id, std::string_view build,
                                                 std::string_view text) {
    std::vector<EnhancementEntry> entries;
    bool in_title = false, in_entry = false;
    for (const std::string_view untrimmed : base::split_lines(text)) {
        const std::string_view line = base::trim(untrimmed);
        if (line.empty() || line.starts_with('#')) continue;
        if (line.starts_with('=')) {
            in_title = names_title(line, program_id);
            in_entry = false;
        } else if (in_title && line.find('|') != line.npos) {
            auto entry = read_row(line, build);
            // A row for another build turns this off, so that its code lines are dropped and do
            // not go to the entry before it.
            in_entry = entry.has_value();
            if (entry) entries.push_back(std::move(*entry));
        } else if (in_entry) {
            entries.back().lines.emplace_back(line);
        }
    }
    return entries;
}

std::vector<Cheat> load_enhancements(u64 program_id, std::string_view build,
                                     std::span<const std::string> switched_on) {
    std::vector<Cheat> cheats;
    for (const EnhancementEntry& entry : parse_enhancements(program_id, build)) {
        Cheat& cheat = cheats.emplace_back(Cheat::create(entry.name, entry.lines));
        if (!entry.note.empty()) cheat.notes.push_back(entry.note);
        cheat.notes.push_back(fmt::format("Made by {}.", entry.author));
        cheat.is_enhancement = true;
        // The switches go by name, so entries that share a name are on together.
        cheat.enabled = std::ranges::find(switched_on, entry.name) != switched_on.end();
    }
    return cheats;
}

} // namespace core
