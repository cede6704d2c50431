#include "core/host_name.h"

#include <algorithm>

#include "base/text.h"

namespace core {

namespace {

/// Windows finds its devices in every folder, and whatever extension follows.
bool is_device_name(std::string_view name) {
    constexpr std::string_view devices[] = {"con", "prn", "aux", "nul", "conin$", "conout$"};
    constexpr std::string_view port_numbers[] = {"0", "1", "2", "3", "4", "5", "6",
                                                 "7", "8", "9", "¹", "²", "³"};
    std::string stem = base::ascii_lower(name.substr(0, name.find('.')));
    stem.erase(stem.find_last_not_of(' ') + 1);
    if (stem.starts_with("com") || stem.starts_with("lpt"))
        return std::ranges::count(port_numbers, stem.substr(3)) != 0;
    return std::ranges::count(devices, stem) != 0;
}

bool is_special_on_windows(char character) {
    return static_cast<u8>(character) < ' ' ||
           std::string_view{":*?\"<>|"}.find(character) != std::string_view::npos;
}

} // namespace

bool is_plain_host_name(std::string_view name, bool on_windows) {
    constexpr std::string_view never_in_a_name{"/\\\0", 3};
    if (name.empty() || name == "." || name == ".." || name.find_first_of(never_in_a_name) != name.npos)
        return false;
    if (!on_windows) return true;
    return !name.ends_with('.') && !name.ends_with(' ') &&
           std::ranges::none_of(name, is_special_on_windows) && !is_device_name(name);
}

} // namespace core
