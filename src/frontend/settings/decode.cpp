/*
 * Turns the text of a settings file into `Settings`. The text is checked to be UTF-8 and parsed
 * into a TOML table; a `RecordReader` then looks up each listed key, and overload resolution picks
 * the `read` for the field's type. Records and maps go through the same overloads, and the dotted
 * key grows on the way down so that a message can name the place. The first error ends the
 * reading. A console id too large for TOML takes a detour: it is replaced by 0, the text is parsed
 * again, and the id is put in afterwards.
 */
#include "frontend/settings/document.h"

#include <limits>

// The reader asserts on some malformed documents that it goes on to refuse properly.
#define TOML_ASSERT(condition) static_cast<void>(0)
// Has to stand before the include to take effect. Nothing here prints TOML, so the library's
// formatters are left out.
#define TOML_ENABLE_FORMATTERS 0
#include <toml++/toml.h>

#include "base/text.h"
#include "frontend/settings/fields.h"

namespace {

using base::Result;

/// A value of the document, with its dotted key for messages.
struct Value {
    // Borrowed from the parsed table, which therefore has to outlive the value.
    const toml::node& node;
    std::string key;

    base::Error expected(std::string_view what) const {
        return base::fail("line {}: expected {} for `{}`", node.source().begin.line, what, key);
    }

    // The root has an empty key, so its children get no leading dot: "keys" below the root stays
    // "keys", and "a" below that becomes "keys.a".
    Value child(std::string_view name, const toml::node& child_node) const {
        return {child_node, key.empty() ? std::string(name) : fmt::format("{}.{}", key, name)};
    }
};

// `ref` takes the node to be of the type that is named, so the check has to come before it, here
// and in the overloads below.
Result<void> read(const Value& value, bool& field) {
    if (!value.node.is_boolean()) return value.expected("a boolean");
    field = value.node.ref<bool>();
    return {};
}

// TOML's integers are signed, so a negative one is refused before the cast: for a `u64`, -1 would
// otherwise turn into the highest value and pass. A `u8` takes 255 but not 256, and 2.0 is refused
// because only an exact integer counts. `bool` is an unsigned type too, but its own overload,
// being no template, wins.
template <std::unsigned_integral T> Result<void> read(const Value& value, T& field) {
    constexpr T highest = std::numeric_limits<T>::max();
    const auto number = value.node.value_exact<i64>();
    if (!number || *number < 0 || static_cast<u64>(*number) > highest)
        return value.expected(fmt::format("an integer from 0 to {}", highest));
    field = static_cast<T>(*number);
    return {};
}

// A whole number is welcome as well: `1` reads as 1.0, so nobody has to write the fraction by
// hand.
Result<void> read(const Value& value, f32& field) {
    if (!value.node.is_number()) return value.expected("a number");
    field = value.node.is_integer() ? static_cast<f32>(value.node.ref<i64>())
                                    : static_cast<f32>(value.node.ref<f64>());
    return {};
}

Result<void> read(const Value& value, std::string& field) {
    if (!value.node.is_string()) return value.expected("a string");
    field = value.node.ref<std::string>();
    return {};
}

Result<void> read(const Value& value, std::filesystem::path& field) {
    std::string text;
    TRY(read(value, text));
    field = base::text_to_path(text);
    return {};
}

// A value that is no string gives an empty word, so the lookups by name treat a wrong type like an
// unknown name. The view points into the document.
std::string_view word_in(const Value& value) {
    return value.node.value_or(std::string_view{});
}

Result<void> read(const Value& value, platform::Key& field) {
    const auto key = platform::key_named(word_in(value));
    if (!key) return value.expected(R"(the name of a key, such as "KeyX",)");
    field = *key;
    return {};
}

Result<void> read(const Value& value, platform::GamepadButton& field) {
    const auto button = platform::gamepad_button_named(word_in(value));
    if (!button) return value.expected(R"(the name of a gamepad button, such as "South",)");
    field = *button;
    return {};
}

// A choice takes any value; one that is none of its words leaves the field as it is.
template <ChoiceType E> Result<void> read(const Value& value, E& field) {
    field = choice_named<E>(word_in(value)).value_or(field);
    return {};
}

// An unknown word empties an optional choice, whereas a plain choice keeps what it had. Other
// types get a fresh value first, for their own overload to fill.
template <class T> Result<void> read(const Value& value, std::optional<T>& field) {
    if constexpr (ChoiceType<T>) {
        field = choice_named<T>(word_in(value));
        return {};
    } else {
        return read(value, field.emplace());
    }
}

// The elements share the key of the list, but each brings its own line, so a message about a list
// over several lines points at the element.
Result<void> read(const Value& value, std::vector<std::string>& field) {
    if (!value.node.is_array()) return value.expected("a list of strings");
    for (const toml::node& element : *value.node.as_array())
        TRY(read({element, value.key}, field.emplace_back()));
    return {};
}

Result<void> read(const Value& value, Keys& keys);
Result<void> read(const Value& value, PadButtons& pad);
Result<void> read(const Value& value, GameSettings& game);

// Each key of the table makes an entry, even when the table below it is empty. The key joins the
// dotted path, as in "per_game.<title>.scale".
template <class T> Result<void> read(const Value& value, std::map<std::string, T>& field) {
    if (!value.node.is_table()) return value.expected("a table");
    for (const auto& [key, entry] : *value.node.as_table())
        TRY(read(value.child(key, entry), field[std::string(key.str())]));
    return {};
}

/// Visits a record's fields and reads those that the table has, up to the first error.
class RecordReader {
public:
    // The error is set before any field is visited. Without it the visits would go on to use
    // `as_table()`, which is null for a node that is no table.
    RecordReader(const Value& record, std::string_view type_name) : table(record) {
        if (!table.node.is_table()) result = table.expected(fmt::format("struct {}", type_name));
    }

    // A key that the table lacks leaves the field as it is. The unnamed rest takes the pointer to
    // the general setting that `for_each_override` adds, which reading does not need.
    template <class T> void operator()(std::string_view key, T& field, auto...) {
        if (!result) return;
        if (const toml::node* node = table.node.as_table()->get(key))
            result = read(table.child(key, *node), field);
    }

    Result<void> result;

private:
    const Value& table;
};

Result<void> read(const Value& value, Keys& keys) {
    RecordReader reader(value, "Keys");
    for_each_field(keys, reader);
    return reader.result;
}

Result<void> read(const Value& value, PadButtons& pad) {
    RecordReader reader(value, "PadButtons");
    for_each_field(pad, reader);
    return reader.result;
}

Result<void> read(const Value& value, GameSettings& game) {
    RecordReader reader(value, "GameSettings");
    for_each_override(game, reader);
    return reader.result;
}

// The four tables are not in the list of single values, so they are visited by name. One reader
// serves them all: after an error in a general key, the tables are skipped too.
Result<Settings> read_document(const toml::table& root) {
    Settings settings;
    const Value document{root, ""};
    RecordReader reader(document, "Settings");
    for_each_field(settings, reader);
    reader("keys", settings.keys);
    reader("pad", settings.pad);
    reader("enhancements", settings.enhancements);
    reader("per_game", settings.per_game);
    TRY(reader.result);
    return settings;
}

// Keeps the line as a number, because the second attempt at a large console id has to find that
// line in the text.
struct SyntaxError {
    size_t line;
    std::string description;

    base::Error error() const { return base::fail("line {}: {}", line, description); }
};

Result<toml::table, SyntaxError> parse(std::string_view text) {
    try {
        return toml::parse(text);
    } catch (const toml::parse_error& error) {
        return SyntaxError{error.source().begin.line, std::string(error.description())};
    }
}

/// What stands between the "=" and the comment of a line, counted from 1.
std::string_view value_on_line(std::string_view text, size_t line_number) {
    const auto lines = base::split_lines(text);
    if (line_number == 0 || line_number > lines.size()) return {};
    // Cuts the comment off, or nothing when there is no "#", as `find` then gives `npos`. From
    // `console_id = 12 # mine` the result is "12", still a view into `text`.
    const std::string_view line = lines[line_number - 1].substr(0, lines[line_number - 1].find('#'));
    const size_t equals = line.find('=');
    return equals == line.npos ? std::string_view{} : base::trim(line.substr(equals + 1));
}

// Takes decimal and "0x" numbers with TOML's underscores: "0xFFFF_FFFF" gives 4294967295.
std::optional<u64> parse_unsigned(std::string_view literal) {
    std::string digits(literal);
    std::erase(digits, '_');
    if (digits.starts_with("0x")) return base::parse_integer<u64>(digits.substr(2), 16);
    return base::parse_integer<u64>(digits);
}

/// TOML's integers end at 2^63 - 1 and half of all console ids are larger. When that is what the reader
/// stumbled over, the document is read again with a 0 in that place.
Result<Settings> read_with_large_console_id(std::string_view text, const SyntaxError& stumble) {
    const std::string_view literal = value_on_line(text, stumble.line);
    const auto id = parse_unsigned(literal);
    // A number that fits into an `i64` cannot have been too large, so the reader stumbled over
    // something else and its own error stands.
    if (!id || std::in_range<i64>(*id)) return stumble.error();

    // The literal is a view into `text`, so the difference of the pointers is its offset in the
    // copy. It holds no line break, which keeps the line numbers of the second parse the same.
    const auto root = parse(std::string(text).replace(literal.data() - text.data(), literal.size(), "0"));
    if (!root) return root.error().error();
    const toml::node* id_node = root->get("console_id");
    // The large number may belong to another key. Without this check its 0 would pass for what the
    // file says.
    if (!id_node || id_node->source().begin.line != stumble.line) return stumble.error();

    auto settings = read_document(*root);
    if (settings) settings->console_id = *id;
    return settings;
}

} // namespace

Result<Settings> deserialize_settings(std::string_view text) {
    if (!base::is_utf8(text)) return base::fail("it is not UTF-8 text");
    const auto root = parse(text);
    return root ? read_document(*root) : read_with_large_console_id(text, root.error());
}
