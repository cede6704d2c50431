// Shows a folder to the user in the system's file manager.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace frontend {

/// Returns as soon as the file manager is started. When it cannot be, the answer tells the user where to
/// look.
[[nodiscard]] std::optional<std::string> open_in_explorer(const std::filesystem::path& folder);

} // namespace frontend
