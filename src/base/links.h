// Where a path ends up once every link in it is followed.
#pragma once

#include <filesystem>
#include <optional>

namespace base {

/// The path from `folder` to what `path` leads to, once links are followed. Nothing if that lies outside the
/// folder, or if a link leads nowhere.
std::optional<std::filesystem::path> place_in(const std::filesystem::path& folder,
                                              const std::filesystem::path& path);

} // namespace base
