// Where a path ends up once every link in it is followed.
#pragma once

#include <filesystem>
#include <optional>

namespace base {

/// The way from `folder` to what is at `path`. Nothing for what lies outside, and for a link that leads
/// nowhere.
std::optional<std::filesystem::path> place_in(const std::filesystem::path& folder,
                                              const std::filesystem::path& path);

} // namespace base
