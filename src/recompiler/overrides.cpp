/*
 * Turns C files into lists of override specs. A file's text is first blanked of comments and
 * literals, then searched for the macro keyword, and each argument list found yields a pair of
 * pasted names and a parsed number. Errors travel up as results, gain the file's path on the way,
 * and the first one ends the whole collection.
 */
#include "recompiler/overrides.h"

#include <algorithm>

#include "base/files.h"
#include "base/text.h"

namespace recompiler {
namespace {

using base::fail;
using base::Result;

// Both macro names begin with this, so one search finds either; the suffix then tells them apart.
constexpr std::string_view keyword = "RECOMP_OVERRIDE";
constexpr std::string_view module_suffix = "_IN";

bool is_name_character(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
}

/// Blanks the literal that opens at `at`, and gives the position behind it.
size_t blank_literal(std::string_view text, size_t at, std::string& code) {
    const char quote = text[at];
    size_t end = at + 1;
    while (end < text.size() && text[end] != quote) end += text[end] == '\\' ? 2 : 1;

    // A backslash at the very end of the text can push `end` beyond it; substr clips the length,
    // so that is harmless.
    const std::string_view inside = text.substr(at + 1, end - at - 1);
    code += quote;
    // One blank per code point, not per byte, so offsets in the result do not match those in the
    // original text.
    code.append(base::to_code_points(inside).size(), ' ');
    if (end < text.size()) code += quote;
    return end + 1;
}

std::string without_comments_and_literals(std::string_view text) {
    std::string code;
    for (size_t at = 0; at < text.size();) {
        const std::string_view rest = text.substr(at);
        if (rest.starts_with("//")) {
            // The newline itself stays in the code. Without one, npos ends the loop.
            at = text.find('\n', at);
        } else if (rest.starts_with("/*")) {
            at = std::min(text.find("*/", at + 2), text.size()) + 2;
            // Without this blank, the names on either side of a comment would join, and a macro
            // use could pass for the tail of a longer name.
            code += ' ';
        } else if (rest[0] == '"' || rest[0] == '\'') {
            at = blank_literal(text, at, code);
        } else {
            code += text[at++];
        }
    }
    return code;
}

Result<OverrideSpec> parse_arguments(std::string_view text, bool in_module) {
    const std::vector<std::string_view> pieces = base::split(text, ',');
    if (!in_module && pieces.size() != 1) return fail("RECOMP_OVERRIDE takes an address");
    if (in_module && pieces.size() != 2) return fail("RECOMP_OVERRIDE_IN takes a module and an offset");

    std::optional<std::string> module;
    if (in_module) {
        module = base::trim(pieces.front());
        if (module->empty() || !std::all_of(module->begin(), module->end(), is_name_character))
            return fail("{} is not a module name", *module);
    }
    const std::string number(base::trim(pieces.back()));
    const Result<u32> address = parse_override_number(number);
    TRY(address);

    // The number goes in as written, not as parsed: module `menu` with `0x10` gives
    // `override_menu_0x10`, while `16` gives `override_menu_16`.
    const std::string pasted = module ? *module + "_" + number : number;
    return OverrideSpec{"override_" + pasted, "original_" + pasted, module, *address};
}

base::Error unreadable(const std::filesystem::path& path, const base::Error& reason) {
    return fail("could not read {}, {}", base::path_to_text(path), reason);
}

Result<std::vector<std::filesystem::path>> override_paths(const std::filesystem::path& path) {
    // A single file is taken whatever its extension. A path that does not exist also ends up here
    // and fails when it is read.
    if (!base::is_folder(path)) return std::vector{path};
    auto paths = base::list_folder(path);
    if (!paths) return unreadable(path, paths.error());
    std::erase_if(*paths, [](const std::filesystem::path& entry) { return entry.extension() != ".c"; });
    return paths;
}

Result<OverrideFile> read_override_file(const std::filesystem::path& path) {
    Result<std::string> text = base::read_text_file(path);
    if (!text) return unreadable(path, text.error());
    if (!base::is_utf8(*text)) return unreadable(path, {"stream did not contain valid UTF-8"});

    auto overrides = parse_overrides(*text);
    if (!overrides) return fail("{}, {}", base::path_to_text(path), overrides.error());
    // The specs own their strings, so moving the text away leaves them intact.
    return OverrideFile{path, std::move(*text), std::move(*overrides)};
}

} // namespace

// A leading zero does not mean octal here: "010" is ten. A plus sign is refused because the text
// becomes part of a C name.
Result<u32> parse_override_number(std::string_view text) {
    const bool hexadecimal = text.starts_with("0x") || text.starts_with("0X");
    const std::string_view digits = text.substr(hexadecimal ? 2 : 0);
    const std::optional<u32> value = base::parse_integer<u32>(digits, hexadecimal ? 16 : 10);
    if (!value || digits.starts_with('+')) return fail("{} is not an address", text);
    return *value;
}

Result<std::vector<OverrideSpec>> parse_overrides(std::string_view text) {
    const std::string blanked = without_comments_and_literals(text);
    // Pieces cut from a view point into `blanked`; cut from the string itself, they would be
    // temporaries and `rest` would dangle.
    const std::string_view code = blanked;

    std::vector<OverrideSpec> specs;
    for (size_t at = 0; (at = code.find(keyword, at)) != code.npos;) {
        const bool ends_longer_name = at > 0 && is_name_character(code[at - 1]);
        // Moving on before any `continue` keeps the search from finding the same spot for ever.
        at += keyword.size();
        const bool in_module = code.substr(at).starts_with(module_suffix);
        const std::string_view rest = base::trim(code.substr(at + (in_module ? module_suffix.size() : 0)));
        // This also drops names that merely begin like a macro: in `RECOMP_OVERRIDE_INNER(` the
        // rest starts with `NER`.
        if (ends_longer_name || !rest.starts_with('(')) continue;

        const size_t close = rest.find(')');
        if (close == rest.npos) return fail("a RECOMP_OVERRIDE is not closed");
        // For `(0x10)`, `close` is 5, and the four characters from index 1 are the argument.
        Result<OverrideSpec> spec = parse_arguments(rest.substr(1, close - 1), in_module);
        TRY(spec);

        // Compares parsed values, so `16` and `0x10` clash although their pasted names differ.
        const auto same_place = [&](const OverrideSpec& other) {
            return other.module == spec->module && other.address == spec->address;
        };
        if (std::any_of(specs.begin(), specs.end(), same_place))
            return fail("0x{:08X} is overridden twice", spec->address);
        specs.push_back(std::move(*spec));
    }
    return specs;
}

// A folder without C files gives an empty list, not an error.
Result<std::vector<OverrideFile>> collect_overrides(const std::filesystem::path& path) {
    const auto paths = override_paths(path);
    TRY(paths);

    std::vector<OverrideFile> files;
    for (const std::filesystem::path& entry : *paths) {
        Result<OverrideFile> file = read_override_file(entry);
        TRY(file);
        files.push_back(std::move(*file));
    }
    return files;
}

} // namespace recompiler
