// Text is UTF-8 in a `std::string` everywhere. These are the ways in and out of it, the same on every system.
#pragma once

#include <charconv>
#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/types.h"

namespace base {

inline constexpr char32_t replacement_character = 0xFFFD;

bool is_utf8(std::string_view text);

/// Each malformed sequence and each unpaired surrogate becomes U+FFFD.
std::u32string to_code_points(std::string_view text);
std::u16string to_utf16(std::string_view text);
std::string to_utf8(std::u32string_view text);
std::string to_utf8(std::u16string_view text);

/// Bytes from outside as well-formed text.
std::string lossy_utf8(std::string_view bytes);

/// On Linux a path's bytes pass unchanged in both directions, well-formed or not.
std::string path_to_text(const std::filesystem::path& path);
std::filesystem::path text_to_path(std::string_view text);

/// Unicode's white space.
bool is_white_space(char32_t character);
std::string_view trim(std::string_view text);

/// A letter or digit of any script, as far as the system's tables know it.
bool is_alphanumeric(char32_t character);

/// A to Z, a to z, 0 to 9, "-" and "_".
bool is_ascii_name_character(char32_t character);

/// Changes letters of every script, as far as the system's tables know them, without the special rules of any
/// language.
std::string unicode_lower(std::string_view text);

/// Only A to Z change.
std::string ascii_lower(std::string_view text);
std::string ascii_upper(std::string_view text);
bool equal_ignoring_ascii_case(std::string_view a, std::string_view b);

/// n separators give n + 1 pieces.
std::vector<std::string_view> split(std::string_view text, char separator);

/// The pieces between runs of white space; none is empty.
std::vector<std::string> split_words(std::string_view text);

/// The text's lines, without their "\n" or "\r\n". A final line break starts no further line.
std::vector<std::string_view> split_lines(std::string_view text);

/// The duration in the largest of "s", "ms", "µs" and "ns" that gives at least 1: "12.50ms".
std::string duration_text(std::chrono::nanoseconds duration, int decimals);
/// A duration with just the decimals that it needs: "12.5ms", "830ns".
std::string duration_text(std::chrono::nanoseconds duration);

/// The whole text as a number that fits `T`: digits after an optional "+", or "-" for a signed `T`.
template <std::integral T> std::optional<T> parse_integer(std::string_view text, int radix = 10) {
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    T value{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, radix);
    if (error != std::errc{} || end != text.data() + text.size()) return std::nullopt;
    return value;
}

} // namespace base
