// What a player keeps for a title (saves, mods, cheats) is named after an id.
#pragma once

#include <filesystem>
#include <string_view>

#include "base/types.h"

namespace core {

/// The id's digits in upper case; in lower case where only that is there, as on a system that does not mind.
std::filesystem::path path_of_id(const std::filesystem::path& folder, u64 id,
                                 std::string_view extension = "");

} // namespace core
