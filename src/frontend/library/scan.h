// Reads a games folder: tells games, their extras and unplayable files apart. It touches nothing of `App`,
// and runs on a thread of its own.
#pragma once

#include <stop_token>

#include "frontend/library/state.h"

namespace frontend {

/// Sub-folders are not entered, and a folder that cannot be listed has a `problem`. No file ends the scan,
/// whatever it holds. `data_dir` is where mods are looked for.
ScanResult library_scan(const std::filesystem::path& folder,
                        const std::optional<std::filesystem::path>& data_dir, std::stop_token stop = {});

} // namespace frontend
