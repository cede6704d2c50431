// The settings that are one of a few choices, and the words that the settings file has for them.
#pragma once

#include <array>
#include <optional>
#include <string_view>

#include "gpu/backend/backend_kind.h"
#include "gpu/backend/screen_choices.h"

/// In the order of the console's own codes.
enum class Language : u8 {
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

template <class E> struct Choice {
    E value;
    std::string_view word;
};

/// Every value that a setting of type `E` can have, in the order in which it is offered.
template <class E> inline constexpr auto choices = nullptr;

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
inline constexpr auto choices<BackendKind> = std::to_array<Choice<BackendKind>>({
    {BackendKind::Vulkan, "vulkan"},
    {BackendKind::OpenGl, "opengl"},
});

template <>
inline constexpr auto choices<Layout> = std::to_array<Choice<Layout>>({
    {Layout::stacked, "stacked"},
    {Layout::side_by_side, "side_by_side"},
    {Layout::top_only, "top_only"},
    {Layout::bottom_only, "bottom_only"},
    {Layout::large_top, "large_top"},
});

template <>
inline constexpr auto choices<Orientation> = std::to_array<Choice<Orientation>>({
    {Orientation::north, "north"},
    {Orientation::east, "east"},
    {Orientation::south, "south"},
    {Orientation::west, "west"},
});

template <>
inline constexpr auto choices<Filter> = std::to_array<Choice<Filter>>({
    {Filter::smooth, "smooth"},
    {Filter::sharp, "sharp"},
    {Filter::pixels, "pixels"},
});

template <>
inline constexpr auto choices<TopShape> = std::to_array<Choice<TopShape>>({
    {TopShape::console, "console"},
    {TopShape::wide16x9, "wide16x9"},
    {TopShape::wide21x9, "wide21x9"},
});

template <>
inline constexpr auto choices<Stereo> = std::to_array<Choice<Stereo>>({
    {Stereo::off, "off"},
    {Stereo::anaglyph, "anaglyph"},
    {Stereo::side_by_side, "side_by_side"},
    {Stereo::half_side_by_side, "half_side_by_side"},
    {Stereo::interlaced, "interlaced"},
});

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

template <class E>
concept ChoiceType = requires {
    choices<E>.size();
};

template <ChoiceType E> constexpr std::string_view word_of(E value) {
    for (const auto& choice : choices<E>)
        if (choice.value == value) return choice.word;
    return {};
}

/// Letter case counts.
template <ChoiceType E> constexpr std::optional<E> choice_named(std::string_view word) {
    for (const auto& choice : choices<E>)
        if (choice.word == word) return choice.value;
    return std::nullopt;
}
