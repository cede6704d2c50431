#include "core/saves/disk_name.h"

#include <algorithm>

#include "base/files.h"
#include "base/text.h"

namespace core {

namespace {

using Path = std::filesystem::path;

/// Whether every disk takes the name.
bool is_common(std::string_view name) {
    constexpr size_t max_length = 64;
    return name.size() <= max_length && !name.ends_with('.') && std::ranges::all_of(name, [](char character) {
               return character == '.' || base::is_ascii_name_character(static_cast<u8>(character));
           });
}

} // namespace

base::Result<void> require_name(const Path& save, std::string_view name) {
    if (is_common(name)) return {};
    // The save's folder itself may be a link to another disk.
    std::error_code missing;
    const Path folder = std::filesystem::canonical(save, missing);
    const Path place = Path(missing ? save : folder) += ".names";
    // If there is no place to try the name, it may well be fine.
    if (!base::create_folders(place)) return {};
    const auto tried = base::write_file(place / base::text_to_path(name), "");
    std::ignore = base::remove_tree(place);
    return tried;
}

} // namespace core
