/*
 * Turns a set of guest addresses into a text file with one hexadecimal number per line, and back.
 * Reading is lenient: a line that does not parse is dropped, and a file that cannot be read gives
 * an empty list.
 */
#include "recompiler/abi/hints.h"

#include "base/bytes.h"
#include "base/files.h"
#include "base/text.h"

namespace contract {

std::filesystem::path hints_path(const std::filesystem::path& library) {
    return std::filesystem::path(library).replace_extension("hints");
}

std::optional<u32> parse_hint_address(std::string_view line) {
    line = base::trim(line);
    while (line.starts_with("0x")) line.remove_prefix(2);
    return base::parse_integer<u32>(line, 16);
}

std::vector<u32> parse_hint_lines(std::string_view text) {
    std::vector<u32> hints;
    for (const std::string_view line : base::split_lines(text))
        if (const std::optional<u32> hint = parse_hint_address(line)) hints.push_back(*hint);
    return hints;
}

std::vector<u32> read_hints(const std::filesystem::path& path) {
    const base::Result<std::string> text = base::read_text_file(path);
    if (!text || !base::is_utf8(*text)) return {};
    return parse_hint_lines(*text);
}

base::Result<void> write_hints_file(const std::filesystem::path& path, const std::set<u32>& addresses) {
    // This line starts with "#", so it does not parse as a number and readers skip it.
    std::string text =
        "# where Morvek interpreted this title's code, odd for Thumb, which tolvane build recompiles\n";
    // The set yields ascending addresses without duplicates; 0x10A001 is written as 0010A001, its
    // odd Thumb bit included.
    for (const u32 address : addresses) text += fmt::format("{:08X}\n", address);
    return base::replace_file(path, base::bytes_of(text));
}

} // namespace contract
