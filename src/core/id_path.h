// What a player keeps for a title (saves, mods, cheats) is named after an id.
#pragma once

#include <filesystem>
#include <string_view>

#include "base/types.h"

namespace core {

/// The path whose name is the id in upper-case digits; in lower-case ones if only that path exists.
std::filesystem::path path_of_id(const std::filesystem::path& folder, u64 id,
                                 std::string_view extension = "");

} // namespace core
