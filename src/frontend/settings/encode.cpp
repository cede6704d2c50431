/*
 * Writes `Settings` as the text of a TOML document. Paths that would not survive the trip are
 * refused first; then a `DocumentWriter` visits the field lists, and the overloads of `toml_value`
 * give each type its form. The single values have to come before the first header, since TOML
 * counts a key to the table whose header stands above it. An optional without a value leaves no
 * line.
 */
#include "frontend/settings/document.h"

#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "frontend/settings/fields.h"

namespace frontend {

namespace {

std::string toml_string(std::string_view text) {
    constexpr u8 delete_character = 0x7F;
    std::string quoted = "\"";
    for (const char character : base::lossy_utf8(text)) {
        const auto code = static_cast<u8>(character);
        if (code < ' ' || code == delete_character) {
            quoted += fmt::format("\\u{:04X}", code);
            continue;
        }
        if (character == '"' || character == '\\') quoted += '\\';
        quoted += character;
    }
    return quoted + '"';
}

std::string toml_key(std::string_view key) {
    // `all_of` is true for an empty key, but TOML has no bare empty key, hence the extra test.
    const bool bare = !key.empty() && std::ranges::all_of(key, base::is_ascii_name_character);
    return bare ? std::string(key) : toml_string(key);
}

// Also takes `bool`, which comes out as `true` or `false`.
std::string toml_value(std::integral auto number_or_flag) {
    return fmt::to_string(number_or_flag);
}

std::string toml_value(f32 number) {
    std::string text = fmt::to_string(number);
    // Keeps whole numbers recognisable as floats: "1" becomes "1.0" and "1e+20" becomes "1.0e+20".
    // Without an "e" the end of the text is the place; `inf` and `nan` stay as they are.
    if (std::isfinite(number) && text.find('.') == text.npos)
        text.insert(std::min(text.find('e'), text.size()), ".0");
    return text;
}

std::string toml_value(const std::string& text) {
    return toml_string(text);
}

std::string toml_value(const std::filesystem::path& path) {
    return toml_string(base::path_to_text(path));
}

std::string toml_value(ChoiceType auto choice) {
    return toml_string(word_of(choice));
}

std::string toml_value(platform::Key key) {
    return toml_string(name_of(key));
}

std::string toml_value(platform::GamepadButton button) {
    return toml_string(name_of(button));
}

// TOML allows the comma after the last element.
std::string toml_value(const std::vector<std::string>& names) {
    if (names.size() < 2) return fmt::format("[{}]", names.empty() ? "" : toml_string(names[0]));
    std::string list = "[\n";
    for (const auto& name : names) list += fmt::format("    {},\n", toml_string(name));
    return list + ']';
}

struct DocumentWriter {
    void start_table(std::string_view header) { text += fmt::format("\n[{}]\n", header); }

    template <class T> void operator()(std::string_view key, const T& field) {
        text += fmt::format("{} = {}\n", toml_key(key), toml_value(field));
    }

    template <class T> void operator()(std::string_view key, const std::optional<T>& field, auto...) {
        if (field) (*this)(key, *field);
    }

    std::string text;
};

} // namespace

bool is_storable_path(const std::filesystem::path& path) {
    // The conversion replaces what is not valid, so a path that comes back different could not be
    // stored.
    return base::text_to_path(base::lossy_utf8(base::path_to_text(path))).native() == path.native();
}

base::Result<std::string> serialize_settings(const Settings& settings) {
    for (const auto& path : {settings.games, settings.background, settings.camera_picture})
        if (path && !is_storable_path(*path)) return base::fail("path contains invalid UTF-8 characters");

    DocumentWriter writer;
    for_each_field(writer, settings);
    writer.start_table("keys");
    for_each_field(writer, settings.keys);
    writer.start_table("pad");
    for_each_field(writer, settings.pad);
    writer.start_table("enhancements");
    for (const auto& [title, names] : settings.enhancements) writer(title, names);
    for (const auto& [title, game] : settings.per_game) {
        // Only the title goes through `toml_key`: the dot before it has to stay outside any quotes
        // to separate the two keys.
        writer.start_table("per_game." + toml_key(title));
        for_each_override(writer, game);
    }
    return std::move(writer.text);
}

} // namespace frontend
