/*
 * Converts between a player's cheat text and the list of cheats, and edits that text in place.
 * Parsing and formatting go through Cheat objects, whereas mark_cheat works on the raw lines so
 * that spacing, odd bytes and stray notes survive. Both readers must agree on what a line means
 * and which sections count as cheats, because mark_cheat finds its target by the index that
 * parsing gave it.
 */
#include "core/cheats/cheat_file.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/files.h"
#include "base/text.h"
#include "core/id_path.h"

namespace core {

namespace {

/// Keep this spelling: players' files have it.
constexpr std::string_view enabled_mark = "*verev_enabled";

/// The line as `parse_cheat_text` reads it.
std::string meaning_of(std::string_view raw_line) {
    // The same cleaning as in parse_cheat_text. If the two differed, mark_cheat could count other
    // cheats than the parser does.
    std::string line = base::lossy_utf8(raw_line);
    std::erase(line, '\0');
    return std::string(base::trim(line));
}

struct Section {
    /// Each line still has its line end.
    std::vector<std::string_view> lines;

    // Matches the parser's last branch: a line that is neither empty, note nor header counts, even
    // if it is no valid code. The enabled mark starts with a star and so passes as a note.
    bool has_code() const {
        return std::ranges::any_of(lines, [](std::string_view raw) {
            const std::string line = meaning_of(raw);
            return !line.empty() && !is_cheat_note(line) && !is_cheat_header(line);
        });
    }
};

std::string name_in_header(std::string_view header) {
    // Cutting by code points removes a last character of several bytes whole. is_cheat_header
    // ensures that something follows the bracket, so the subtraction of 2 does not wrap.
    const std::u32string characters = base::to_code_points(header);
    return base::to_utf8(std::u32string_view(characters).substr(1, characters.size() - 2));
}

} // namespace

bool is_cheat_header(std::string_view line) {
    return line.starts_with('[') && line.size() > 1;
}

bool is_cheat_note(std::string_view line) {
    return line.starts_with('*');
}

std::vector<Cheat> parse_cheat_text(std::string_view text) {
    std::string clean = base::lossy_utf8(text);
    std::erase(clean, '\0');

    // Begins with a nameless cheat, so `current` exists before any header is seen.
    std::vector<Cheat> cheats(1);
    for (const std::string_view untrimmed : base::split_lines(clean)) {
        const std::string_view line = base::trim(untrimmed);
        Cheat& current = cheats.back();
        // Must be tested before the notes, since the mark also begins with a star.
        if (line == enabled_mark) {
            current.enabled = true;
        } else if (is_cheat_note(line)) {
            current.notes.emplace_back(line.substr(1));
        } else if (is_cheat_header(line)) {
            // A cheat is dropped as soon as the next header shows that it got no code lines. The
            // last one has no header after it and is checked behind the loop.
            if (current.lines.empty()) cheats.pop_back();
            cheats.push_back({.name = name_in_header(line)});
        } else if (!line.empty()) {
            current.lines.emplace_back(line);
            current.parsed.push_back(parse_cheat_line(line));
        }
    }
    if (cheats.back().lines.empty()) cheats.pop_back();
    return cheats;
}

std::string format_cheat_text(std::span<const Cheat> cheats) {
    std::string text;
    for (const Cheat& cheat : cheats) {
        if (cheat.is_enhancement) continue;
        // A cheat without a name is written as "[]", which reads back as a header with an empty
        // name.
        text += fmt::format("[{}]\n", cheat.name);
        if (cheat.enabled) text += fmt::format("{}\n", enabled_mark);
        for (const std::string& note : cheat.notes) text += fmt::format("*{}\n", note);
        for (const std::string& line : cheat.lines) text += fmt::format("{}\n", line);
        text += '\n';
    }
    return text;
}

std::string mark_cheat(std::string_view text, size_t place, bool enabled) {
    // Each goes from one header to the next. What stands before the first header is a cheat without a name.
    std::vector<Section> sections(1);
    for (size_t start = 0; start < text.size();) {
        // The line end stays with the line. In "ab\ncd" the first end is 3; then find gives npos,
        // min picks 4, and the end is 5, the size of the text.
        const size_t end = std::min(text.find('\n', start), text.size() - 1) + 1;
        const std::string_view line = text.substr(start, end - start);
        if (is_cheat_header(meaning_of(line))) sections.emplace_back();
        sections.back().lines.push_back(line);
        start = end;
    }

    std::string marked;
    for (const Section& section : sections) {
        // `place` counts down only at sections with code, just as the parser keeps only those.
        // After the match it wraps to the largest number, so no later section is taken.
        const bool is_wanted = section.has_code() && place-- == 0;
        const bool has_header = !section.lines.empty() && is_cheat_header(meaning_of(section.lines.front()));
        if (is_wanted && enabled && !has_header) marked += fmt::format("{}\n", enabled_mark);
        for (const std::string_view& line : section.lines) {
            // Old marks are dropped in both cases: that is all that switching off needs, and
            // switching on twice still leaves one mark.
            if (is_wanted && meaning_of(line) == enabled_mark) continue;
            marked += line;
            // Comparing addresses finds the header line itself, so the mark goes in once, directly
            // below it and with the same kind of line end.
            if (!is_wanted || !enabled || !has_header || &line != &section.lines.front()) continue;
            marked += fmt::format("{}{}", enabled_mark, line.ends_with("\r\n") ? "\r\n" : "\n");
        }
    }
    return marked;
}

std::filesystem::path cheat_file_path(const std::filesystem::path& data_dir, u64 program_id) {
    return path_of_id(data_dir / "cheats", program_id, ".txt");
}

std::vector<Cheat> load_cheat_file(const std::filesystem::path& path) {
    return parse_cheat_text(base::read_text_file(path).value_or({}));
}

base::Result<std::string> change_cheat_file(const std::filesystem::path& path,
                                            const std::function<std::string(std::string_view)>& change) {
    std::string before;
    // A missing file counts as empty text, but one that exists and cannot be read returns here,
    // before `change` is called.
    if (base::path_exists(path)) {
        auto text = base::read_text_file(path);
        TRY(text);
        before = std::move(*text);
    }
    std::string after = change(before);
    TRY(base::create_folders(path.parent_path()));
    TRY(base::replace_file(path, base::bytes_of(after)));
    return after;
}

} // namespace core
