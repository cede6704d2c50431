#include "base/text.h"

#include <algorithm>
#include <clocale>
#include <cwctype>

#ifdef _WIN32
#include <windows.h>
#endif

#include <fmt/format.h>

namespace base {
namespace {

constexpr char32_t first_high_surrogate = 0xD800, first_low_surrogate = 0xDC00, last_surrogate = 0xDFFF;
constexpr char32_t first_beyond_16_bits = 0x10000, last_code_point = 0x10FFFF;

bool is_continuation(char byte) {
    return (static_cast<u8>(byte) & 0xC0) == 0x80;
}

/// Removes one character from the front of a text that is not empty. Of a malformed sequence it removes the
/// longest beginning that could have been right, and gives nothing.
std::optional<char32_t> take_character(std::string_view& text) {
    const auto lead = static_cast<u8>(text.front());
    text.remove_prefix(1);
    if (lead < 0x80) return lead;
    if (lead < 0xC2 || lead > 0xF4) return std::nullopt;

    const unsigned followers = lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
    // The second byte's range shuts out overlong forms, surrogates and what lies beyond U+10FFFF.
    u8 lowest = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
    u8 highest = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
    char32_t character = bits(lead, 0, 6 - followers);
    for (unsigned i = 0; i < followers; ++i) {
        if (text.empty()) return std::nullopt;
        const auto byte = static_cast<u8>(text.front());
        if (byte < lowest || byte > highest) return std::nullopt;
        character = character << 6 | (byte & 0x3F);
        text.remove_prefix(1);
        lowest = 0x80;
        highest = 0xBF;
    }
    return character;
}

/// Whether the text is UTF-8 whose characters take at most two bytes. The loop has no branch, so it is fast.
bool has_short_characters(std::string_view text) {
    bool wrong = false, follows = false;
    for (const char character : text) {
        const auto byte = static_cast<u8>(character);
        wrong |= is_continuation(character) != follows || byte >= 0xE0 || (byte & 0xFE) == 0xC0;
        follows = byte >= 0xC0;
    }
    return !wrong && !follows;
}

void append_character(std::string& text, char32_t character) {
    if (character > last_code_point || (character >= first_high_surrogate && character <= last_surrogate))
        character = replacement_character;
    constexpr u8 leads[] = {0x00, 0xC0, 0xE0, 0xF0};
    const int followers = (character >= 0x80) + (character >= 0x800) + (character >= first_beyond_16_bits);
    text += static_cast<char>(leads[followers] | character >> (6 * followers));
    for (int i = followers - 1; i >= 0; --i) text += static_cast<char>(0x80 | bits(character, 6 * i, 6));
}

bool starts_with_white_space(std::string_view& text) {
    const auto character = take_character(text);
    return character && is_white_space(*character);
}

std::string shift_letters(std::string_view text, char from, char to) {
    std::string shifted(text);
    for (char& letter : shifted)
        if (letter >= from && letter < from + 26) letter = static_cast<char>(letter - from + to);
    return shifted;
}

#ifdef _WIN32

char32_t change_case(char32_t character, DWORD direction) {
    const std::u16string units = to_utf16(to_utf8({&character, 1}));
    std::u16string changed = units;
    const int size = static_cast<int>(units.size());
    LCMapStringEx(LOCALE_NAME_INVARIANT, direction | LCMAP_LINGUISTIC_CASING,
                  reinterpret_cast<const wchar_t*>(units.data()), size,
                  reinterpret_cast<wchar_t*>(changed.data()), size, nullptr, nullptr, 0);
    return to_code_points(to_utf8(changed)).front();
}

char32_t lower_letter(char32_t character) {
    return change_case(character, LCMAP_LOWERCASE);
}

char32_t upper_letter(char32_t character) {
    return change_case(character, LCMAP_UPPERCASE);
}

#else

/// Null where the system has no such locale.
locale_t unicode_locale() {
    static const locale_t unicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    return unicode;
}

char32_t lower_letter(char32_t character) {
    return unicode_locale() ? towlower_l(character, unicode_locale()) : std::towlower(character);
}

char32_t upper_letter(char32_t character) {
    return unicode_locale() ? towupper_l(character, unicode_locale()) : std::towupper(character);
}

#endif

/// Whether a letter with two cases comes first, once accents and the marks that stand inside words are
/// skipped.
template <class Iterator> bool cased_letter_leads(Iterator first, Iterator last) {
    const auto found = std::find_if_not(first, last, [](char32_t character) {
        constexpr std::u32string_view inside_words = U"'.:^`\u00AD\u00B7\u2018\u2019";
        return (character >= 0x300 && character <= 0x36F) ||
               inside_words.find(character) != inside_words.npos;
    });
    return found != last && lower_letter(*found) != upper_letter(*found);
}

} // namespace

bool is_utf8(std::string_view text) {
    if (has_short_characters(text)) return true;
    while (!text.empty())
        if (!take_character(text)) return false;
    return true;
}

std::u32string to_code_points(std::string_view text) {
    std::u32string characters;
    while (!text.empty()) characters += take_character(text).value_or(replacement_character);
    return characters;
}

std::u16string to_utf16(std::string_view text) {
    std::u16string units;
    for (const char32_t character : to_code_points(text)) {
        if (character < first_beyond_16_bits) {
            units += static_cast<char16_t>(character);
        } else {
            units += static_cast<char16_t>(first_high_surrogate + ((character - first_beyond_16_bits) >> 10));
            units += static_cast<char16_t>(first_low_surrogate + bits(character, 0, 10));
        }
    }
    return units;
}

std::string to_utf8(std::u32string_view text) {
    std::string bytes;
    for (const char32_t character : text) append_character(bytes, character);
    return bytes;
}

std::string to_utf8(std::u16string_view text) {
    std::string bytes;
    for (size_t i = 0; i < text.size(); ++i) {
        char32_t character = text[i];
        const bool pair = i + 1 < text.size() && (text[i] & 0xFC00) == first_high_surrogate &&
                          (text[i + 1] & 0xFC00) == first_low_surrogate;
        if (pair) character = first_beyond_16_bits + (bits(character, 0, 10) << 10 | bits(text[++i], 0, 10));
        append_character(bytes, character);
    }
    return bytes;
}

std::string lossy_utf8(std::string_view bytes) {
    return to_utf8(to_code_points(bytes));
}

#ifdef _WIN32

std::string path_to_text(const std::filesystem::path& path) {
    return to_utf8(std::u16string(path.native().begin(), path.native().end()));
}

std::filesystem::path text_to_path(std::string_view text) {
    const std::u16string units = to_utf16(text);
    return std::wstring(units.begin(), units.end());
}

#else

std::string path_to_text(const std::filesystem::path& path) {
    return path.native();
}

std::filesystem::path text_to_path(std::string_view text) {
    return text;
}

#endif

bool is_white_space(char32_t character) {
    constexpr std::u32string_view singles = U" \u0085\u00A0\u1680\u2028\u2029\u202F\u205F\u3000";
    return (character >= '\t' && character <= '\r') || (character >= 0x2000 && character <= 0x200A) ||
           singles.find(character) != singles.npos;
}

std::string_view trim(std::string_view text) {
    for (auto rest = text; !rest.empty() && starts_with_white_space(rest);) text = rest;
    while (!text.empty()) {
        size_t last = text.size() - 1;
        while (last > 0 && is_continuation(text[last])) --last;
        auto tail = text.substr(last);
        if (!starts_with_white_space(tail) || !tail.empty()) break;
        text = text.substr(0, last);
    }
    return text;
}

bool is_alphanumeric(char32_t character) {
#ifdef _WIN32
    return character < first_beyond_16_bits && IsCharAlphaNumericW(static_cast<wchar_t>(character));
#else
    return unicode_locale() ? iswalnum_l(character, unicode_locale()) : std::iswalnum(character);
#endif
}

bool is_ascii_name_character(char32_t character) {
    return character == '-' || character == '_' || (character < 0x80 && is_alphanumeric(character));
}

std::string unicode_lower(std::string_view text) {
    const std::u32string characters = to_code_points(text);
    std::u32string lower;
    for (auto at = characters.begin(); at != characters.end(); ++at) {
        // Two letters are special: the dotted I becomes two characters, and sigma another letter at the end
        // of a word.
        if (*at == U'İ')
            lower += U"i\u0307";
        else if (*at == U'Σ' && cased_letter_leads(std::reverse_iterator(at), characters.rend()) &&
                 !cased_letter_leads(at + 1, characters.end()))
            lower += U'ς';
        else
            lower += lower_letter(*at);
    }
    return to_utf8(lower);
}

std::string ascii_lower(std::string_view text) {
    return shift_letters(text, 'A', 'a');
}

std::string ascii_upper(std::string_view text) {
    return shift_letters(text, 'a', 'A');
}

bool equal_ignoring_ascii_case(std::string_view a, std::string_view b) {
    const auto lower = [](char letter) {
        return letter >= 'A' && letter <= 'Z' ? letter - 'A' + 'a' : letter;
    };
    return std::ranges::equal(a, b, {}, lower, lower);
}

std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> pieces;
    for (size_t end; (end = text.find(separator)) != text.npos; text.remove_prefix(end + 1))
        pieces.push_back(text.substr(0, end));
    pieces.push_back(text);
    return pieces;
}

std::vector<std::string> split_words(std::string_view text) {
    std::u32string characters = to_code_points(text);
    std::replace_if(characters.begin(), characters.end(), is_white_space, U' ');
    const std::string spaced = to_utf8(characters);

    std::vector<std::string> words;
    for (const std::string_view word : split(spaced, ' '))
        if (!word.empty()) words.emplace_back(word);
    return words;
}

std::vector<std::string_view> split_lines(std::string_view text) {
    auto lines = split(text, '\n');
    if (lines.back().empty()) lines.pop_back();
    for (auto& line : lines)
        if (line.ends_with('\r')) line.remove_suffix(1);
    return lines;
}

std::string duration_text(std::chrono::nanoseconds duration, int decimals) {
    constexpr std::string_view units[] = {"ns", "µs", "ms", "s"};
    auto amount = static_cast<f64>(duration.count());
    size_t unit = 0;
    for (; amount >= 1000 && unit + 1 < std::size(units); ++unit) amount /= 1000;
    return fmt::format("{:.{}f}{}", amount, decimals, units[unit]);
}

std::string duration_text(std::chrono::nanoseconds duration) {
    std::string text = duration_text(duration, 9);
    const size_t unit = text.find_last_of("0123456789") + 1;
    const size_t last = text.find_last_not_of('0', unit - 1);
    const size_t end = text[last] == '.' ? last : last + 1;
    return text.erase(end, unit - end);
}

} // namespace base
