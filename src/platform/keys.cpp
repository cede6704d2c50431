/*
 * Translates between enumerators and their names through tables made from the same lists as the
 * enums, so a name's index is its enumerator's value.
 */
#include "platform/keys.h"

#include <algorithm>
#include <span>

namespace platform {
namespace {

#define NAME(name) #name,
// This holds only while no enumerator in the lists is given a value of its own.
constexpr std::string_view key_names[] = {PLATFORM_KEYS(NAME)};
constexpr std::string_view button_names[] = {PLATFORM_GAMEPAD_BUTTONS(NAME)};
#undef NAME

template <class Code>
std::optional<Code> code_of(std::span<const std::string_view> names, std::string_view name) {
    const auto found = std::ranges::find(names, name);
    if (found == names.end()) return std::nullopt;
    // For example, "C" is at index 3 of `button_names`, and `GamepadButton::C` is 3.
    return static_cast<Code>(found - names.begin());
}

} // namespace

std::string_view name_of(Key key) {
    return key_names[static_cast<size_t>(key)];
}

std::string_view name_of(GamepadButton button) {
    return button_names[static_cast<size_t>(button)];
}

std::optional<Key> key_named(std::string_view name) {
    return code_of<Key>(key_names, name);
}

std::optional<GamepadButton> gamepad_button_named(std::string_view name) {
    return code_of<GamepadButton>(button_names, name);
}

} // namespace platform
