#include "core/cheats/cheat_file.h"

#include "base/files.h"
#include "base/text.h"

namespace core {

namespace {

/// Players' files hold it in this spelling.
constexpr std::string_view enabled_mark = "*verev_enabled";

std::string name_in_header(std::string_view header) {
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

    std::vector<Cheat> cheats(1);
    for (const std::string_view untrimmed : base::split_lines(clean)) {
        const std::string_view line = base::trim(untrimmed);
        Cheat& current = cheats.back();
        if (line == enabled_mark) {
            current.enabled = true;
        } else if (is_cheat_note(line)) {
            current.notes.emplace_back(line.substr(1));
        } else if (is_cheat_header(line)) {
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
        text += fmt::format("[{}]\n", cheat.name);
        if (cheat.enabled) text += fmt::format("{}\n", enabled_mark);
        for (const std::string& note : cheat.notes) text += fmt::format("*{}\n", note);
        for (const std::string& line : cheat.lines) text += fmt::format("{}\n", line);
        text += '\n';
    }
    return text;
}

std::filesystem::path cheat_file_path(const std::filesystem::path& data_dir, u64 program_id) {
    return data_dir / "cheats" / fmt::format("{:016X}.txt", program_id);
}

std::vector<Cheat> load_cheat_file(const std::filesystem::path& path) {
    return parse_cheat_text(base::read_text_file(path).value_or({}));
}

base::Result<void> save_cheat_file(const std::filesystem::path& path, std::span<const Cheat> cheats) {
    TRY(base::create_folders(path.parent_path()));
    const std::string text = format_cheat_text(cheats);
    return base::replace_file(path, {reinterpret_cast<const u8*>(text.data()), text.size()});
}

} // namespace core
