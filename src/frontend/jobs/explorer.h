// Shows a folder to the user in the system's file manager.
#pragma once

#include <filesystem>

namespace frontend {

/// Returns as soon as the file manager is started; when it cannot be, that is logged.
void open_in_explorer(const std::filesystem::path& folder);

} // namespace frontend
