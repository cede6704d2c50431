// The user's folders, known once for the whole program. APPDATA and LOCALAPPDATA win on every system when
// they are set and not empty; without them Windows has no such folder and Linux takes the XDG one.
#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

#include "base/environment.h"

namespace base {

inline constexpr std::string_view library_extension = on_windows ? ".dll" : ".so";
inline constexpr std::string_view program_extension = on_windows ? ".exe" : "";

/// `name` below APPDATA, or below ~/.local/share: for what the user would miss. Nothing is created.
std::optional<std::filesystem::path> user_data_dir(std::string_view name);

/// `name` below LOCALAPPDATA, or below ~/.cache: for what can be made again.
std::optional<std::filesystem::path> user_cache_dir(std::string_view name);

/// The running program's file, and the folder that it is in.
std::optional<std::filesystem::path> program_file();
std::optional<std::filesystem::path> program_dir();

} // namespace base
