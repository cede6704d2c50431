// The settings that are one of a few choices, and the words that the settings file has for them.
#pragma once

#include <array>
#include <optional>
#include <string_view>

#include "display/backend_kind.h"
#include "display/screen_choices.h"

namespace frontend {

/// In the order of the console's own codes.
enum class Language : u8 {
    // The values count up from 0 without gaps, so a name put in or moved shifts the code of those
    // after it: `japanese` is 0, `korean` is 7 and `chinese_traditional` is 11.
    japanese,
    english,
    french,
    german,
    italian,
    spanish,
    chinese_simplified,
    korean,
    dutch,
    portuguese,
    russian,
    chinese_traditional
};

/// What the console's cameras see.
enum class CameraChoice : u8 { Webcam, Picture, Nothing };

/// What its microphone hears.
enum class MicrophoneChoice : u8 { Computer, Nothing };

// Pairs a value with its word in the settings file. The word is only a view, so it has to point at
// text that outlives the table, as the string literals below do.
template <class E> struct Choice {
    E value;
    std::string_view word;
};

/// Every value that a setting of type `E` can have, in the order in which it is offered.
template <class E> inline constexpr auto choices = nullptr;

// The lookups go by value or by word, so moving a row changes only the order of the offer.
// Changing a word is different: a file that holds the old one no longer sets the language.
template <>
inline constexpr auto choices<Language> = std::to_array<Choice<Language>>({
    {Language::japanese, "japanese"},
    {Language::english, "english"},
    {Language::french, "french"},
    {Language::german, "german"},
    {Language::italian, "italian"},
    {Language::spanish, "spanish"},
    {Language::chinese_simplified, "chinese_simplified"},
    {Language::korean, "korean"},
    {Language::dutch, "dutch"},
    {Language::portuguese, "portuguese"},
    {Language::russian, "russian"},
    {Language::chinese_traditional, "chinese_traditional"},
});

/// Only the command line can ask for `Software`.
template <>
inline constexpr auto choices<display::BackendKind> = std::to_array<Choice<display::BackendKind>>({
    {display::BackendKind::Vulkan, "vulkan"},
    {display::BackendKind::OpenGl, "opengl"},
});

template <>
inline constexpr auto choices<display::Layout> = std::to_array<Choice<display::Layout>>({
    {display::Layout::stacked, "stacked"},
    {display::Layout::side_by_side, "side_by_side"},
    {display::Layout::top_only, "top_only"},
    {display::Layout::bottom_only, "bottom_only"},
    {display::Layout::large_top, "large_top"},
});

template <>
inline constexpr auto choices<display::Orientation> = std::to_array<Choice<display::Orientation>>({
    {display::Orientation::north, "north"},
    {display::Orientation::east, "east"},
    {display::Orientation::south, "south"},
    {display::Orientation::west, "west"},
});

template <>
inline constexpr auto choices<display::Filter> = std::to_array<Choice<display::Filter>>({
    {display::Filter::smooth, "smooth"},
    {display::Filter::sharp, "sharp"},
    {display::Filter::pixels, "pixels"},
});

template <>
inline constexpr auto choices<display::TopShape> = std::to_array<Choice<display::TopShape>>({
    {display::TopShape::console, "console"},
    {display::TopShape::wide16x9, "wide16x9"},
    {display::TopShape::wide21x9, "wide21x9"},
});

// A word needs to be unique only within its own table: `side_by_side` is also a layout, but a
// lookup searches just the table of its type.
template <>
inline constexpr auto choices<display::Stereo> = std::to_array<Choice<display::Stereo>>({
    {display::Stereo::off, "off"},
    {display::Stereo::anaglyph, "anaglyph"},
    {display::Stereo::side_by_side, "side_by_side"},
    {display::Stereo::half_side_by_side, "half_side_by_side"},
    {display::Stereo::interlaced, "interlaced"},
});

// These words begin with a capital and are compared exactly, so "webcam" finds nothing.
template <>
inline constexpr auto choices<CameraChoice> = std::to_array<Choice<CameraChoice>>({
    {CameraChoice::Webcam, "Webcam"},
    {CameraChoice::Picture, "Picture"},
    {CameraChoice::Nothing, "Nothing"},
});

template <>
inline constexpr auto choices<MicrophoneChoice> = std::to_array<Choice<MicrophoneChoice>>({
    {MicrophoneChoice::Computer, "Computer"},
    {MicrophoneChoice::Nothing, "Nothing"},
});

// True for the types that have a table above. For others `choices` is a null pointer, which has no
// `size()`, so the templates below drop out of overload resolution. A new table has to be declared
// before the concept is first asked about its type.
template <class E>
concept ChoiceType = requires {
    choices<E>.size();
};

// A value without a row, such as `Software`, gives an empty word, and no row has that word to turn
// it back into a value.
template <ChoiceType E> constexpr std::string_view word_of(E value) {
    for (const auto& choice : choices<E>)
        if (choice.value == value) return choice.word;
    return {};
}

/// Letter case counts.
template <ChoiceType E> constexpr std::optional<E> choice_named(std::string_view word) {
    for (const auto& choice : choices<E>)
        if (choice.word == word) return choice.value;
    // The caller decides what an unknown word means: the reader of the settings keeps a plain
    // field as it was, but clears an optional one.
    return std::nullopt;
}

} // namespace frontend
