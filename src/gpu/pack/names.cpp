/*
 * Reads and writes the two ways of naming a texture. Picture names are taken apart from the front
 * by small helpers that shorten a view as they go. A pack.json is checked for size, stripped of
 * comments, parsed, and then reduced to a `PackJson`. Whatever goes wrong on that path ends in the
 * defaults, so a caller gets a usable result in every case.
 */
#include "gpu/pack/names.h"

#include <algorithm>

#include <nlohmann/json.hpp>

#include "base/files.h"
#include "base/text.h"
#include "gpu/pack/log.h"

namespace gpu {

namespace {

using Json = nlohmann::json;

constexpr u64 max_json_size = 64 << 20;
constexpr int max_json_depth = 128;

// Each of these removes something from the front of a text, and says whether it was there.

bool take(std::string_view& text, std::string_view prefix) {
    if (!text.starts_with(prefix)) return false;
    text.remove_prefix(prefix.size());
    return true;
}

bool take_digits(std::string_view& text) {
    // The search gives `npos` when all that is left is digits, or nothing is; the minimum turns
    // that into the text's length.
    const size_t count = std::min(text.find_first_not_of("0123456789"), text.size());
    text.remove_prefix(count);
    return count > 0;
}

std::optional<u64> take_hash(std::string_view& text) {
    // The prefix is optional, and has to go because `from_chars` does not accept one.
    if (!take(text, "0x")) take(text, "0X");
    u64 hash = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), hash, 16);
    // Fails without a hex digit, and also when the value needs more than 64 bits. Otherwise
    // reading stops at the first other character: "1F_3" gives 0x1F and leaves "_3".
    if (error != std::errc{}) return std::nullopt;
    text.remove_prefix(static_cast<size_t>(end - text.data()));
    return hash;
}

/// The length of the string literal with which the text starts, quotes included.
size_t literal_length(std::string_view text) {
    // A backslash skips the character after it, so an escaped quote does not end the literal. An
    // unterminated literal takes the rest of the text; the minimum is needed since `at` may have
    // stepped past the end.
    size_t at = 1;
    while (at < text.size() && text[at] != '"') at += text[at] == '\\' ? 2 : 1;
    return std::min(at + 1, text.size());
}

/// The error names the place of the last character of `before`.
base::Error error_at(std::string_view problem, std::string_view before) {
    const size_t column = before.size() - (before.rfind('\n') + 1);
    return base::fail("{} at line {} column {}", problem, std::ranges::count(before, '\n') + 1, column);
}

/// Also refuses deep nesting, on which the parser would spend far more memory than the text has bytes.
base::Result<std::string> without_comments(std::string_view text) {
    std::string kept;
    for (int depth = 0; !text.empty();) {
        if (take(text, "//")) {
            // The newline itself stays, so that a comment of this kind does not shift the lines
            // that an error names.
            text.remove_prefix(std::min(text.find('\n'), text.size()));
        } else if (take(text, "/*")) {
            text.remove_prefix(std::min(text.find("*/"), text.size()));
            take(text, "*/");
            kept += ' ';
        } else {
            const char first = text.front();
            // Literals are copied whole, so that slashes and brackets inside them count neither as
            // comments nor as nesting.
            const size_t length = first == '"' ? literal_length(text) : 1;
            kept += text.substr(0, length);
            text.remove_prefix(length);
            // Held at 0, because surplus closing brackets would otherwise allow deeper nesting
            // later on. The parser reports them.
            depth = std::max(depth + (first == '[' || first == '{') - (first == ']' || first == '}'), 0);
            if (depth > max_json_depth) return error_at("it is nested too deeply", kept);
        }
    }
    return kept;
}

base::Result<Json> parse_json(std::string_view text) {
    while (take(text, "\xEF\xBB\xBF")) {
    }
    const auto plain = without_comments(text);
    TRY(plain);
    try {
        return Json::parse(*plain);
    } catch (const Json::parse_error& error) {
        // `error.byte` counts from 1, so the cut text ends with the offending character. At the
        // end of the input it is one more than the length, which `substr` tolerates.
        return error_at("it is not JSON", std::string_view(*plain).substr(0, error.byte));
    } catch (const Json::out_of_range&) {
        return base::fail("a number in it is too large");
    }
}

/// Null when there is no such member, or `object` is not an object.
const Json& member(const Json& object, const char* key) {
    static const Json null;
    const auto found = object.find(key);
    return found != object.end() ? *found : null;
}

bool is_false(const Json& value) {
    return value.is_boolean() && !value.get<bool>();
}

void map_texture(PackJson& pack, const std::string& key, const Json& files) {
    std::string_view digits = base::trim(key);
    const auto hash = take_hash(digits);
    if (!hash) return pack_log.warn("the texture pack's pack.json maps {}, which is not a hash", key);
    // Looping over an object would visit its values, as if it were a list.
    if (files.is_object()) return;
    // A single text is allowed in place of a list: the library then loops over just that text.
    for (const Json& file : files) {
        // Entries that are not text are skipped. Without a slash, `npos + 1` is 0 and the whole
        // path is the name.
        if (const auto* path = file.get_ptr<const std::string*>())
            pack.textures[path->substr(path->find_last_of("/\\") + 1)].push_back(*hash);
    }
}

PackJson interpret(const Json& root) {
    const Json& options = member(root, "options");
    // Only a literal false counts. A pack.json without these options therefore means raw hashes,
    // whereas a pack without the file keeps the upload hashes of the defaults.
    PackJson pack{.hash_mode = is_false(member(options, "use_new_hash")) ? HashMode::upload : HashMode::raw,
                  .flip_png_files = !is_false(member(options, "flip_png_files"))};
    if (const Json& textures = member(root, "textures"); textures.is_object()) {
        for (const auto& [key, files] : textures.items()) map_texture(pack, key, files);
    }
    return pack;
}

PackJson as_if_missing(const std::filesystem::path& path, const base::Error& reason) {
    pack_log.warn("could not read {}, {}, taking the pack as one without it", base::path_to_text(path),
                  reason);
    return {};
}

} // namespace

PackJson parse_pack_json(const std::filesystem::path& path) {
    const u64 size = base::size_of_file(path).value_or(0);
    // A missing file ends here without a warning, as a pack need not have one.
    if (size == 0) return {};
    if (size > max_json_size) return as_if_missing(path, base::fail("it is too big"));
    const auto text = base::read_text_file(path);
    if (!text) return {};
    const auto root = parse_json(base::lossy_utf8(*text));
    return root ? interpret(*root) : as_if_missing(path, root.error());
}

std::optional<u64> hash_in_picture_name(std::string_view name) {
    if (!(take(name, "tex1_") && take_digits(name) && take(name, "x") && take_digits(name) &&
          take(name, "_")))
        return std::nullopt;
    const auto hash = take_hash(name);
    // What follows the format's digits is ignored: "tex1_64x32_1F_3_mip0.png" gives 0x1F. The
    // sizes and the format must be there, but are not compared with any texture.
    return take(name, "_") && take_digits(name) ? hash : std::nullopt;
}

std::string picture_name(const GuestTexture& texture, u64 hash) {
    return fmt::format("tex1_{}x{}_{:016X}_{}_mip0.png", texture.width, texture.height, hash,
                       static_cast<u32>(texture.format));
}

} // namespace gpu
