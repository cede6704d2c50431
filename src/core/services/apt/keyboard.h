// The software keyboard. A title starts it with a configuration block and a memory block for the text; the
// front end shows `apt.keyboard` to the user and calls `keyboard_applet_answer`.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/kernel/object.h"

namespace core {

struct System;

/// A shorter configuration block is filled up with zeros.
inline constexpr size_t min_keyboard_config_size = 332;

/// Which texts the title accepts.
enum class ValidInput : u8 { Anything, NotEmpty, NotEmptyNotBlank, NotBlank, FixedLength };

/// What the user is asked.
struct KeyboardRequest {
    /// Shown while the field is empty.
    std::string hint;
    std::string text;
    /// In UTF-16 units.
    u64 max_length = 0;
    /// One to three labels, left to right.
    std::vector<std::string> buttons;
    ValidInput valid = ValidInput::Anything;
    /// All that can be typed, such as a number pad's digits; empty for any text.
    std::u16string keys;

    bool operator==(const KeyboardRequest&) const = default;
};

/// Whether the title would take the text with its last button. The other buttons take any.
bool keyboard_text_acceptable(const KeyboardRequest& request, std::string_view text);

struct KeyboardSession {
    KeyboardRequest request;
    /// The title's block, which goes back to it with the answer written in.
    std::vector<u8> config;
    std::optional<ObjectId> text_memory;
};

/// The request's `keys`. Saved states don't hold them, as the configuration does.
std::u16string read_keys(const std::vector<u8>& config);

/// Replaces a request that still waits.
void keyboard_applet_start(System& system, std::vector<u8> config, std::optional<ObjectId> text_memory);

/// Closes the keyboard with the text and the button at that position. Does nothing when no request waits.
void keyboard_applet_answer(System& system, std::string_view text, size_t button);

} // namespace core
