// The hand-written C of an installed library is kept in a folder beside the library, so that the game can be
// recompiled later without naming that C again. The folder also has digests of the code that each override
// replaces, since an update may bring other code.
#pragma once

#include <filesystem>
#include <span>

#include "base/result.h"
#include "recompiler/image/guest_image.h"
#include "recompiler/overrides.h"

namespace recompiler {

/// The folder for a library, such as "000400000FACE000.overrides". It need not exist.
std::filesystem::path kept_overrides(const std::filesystem::path& library);

/// Replaces all that was kept for the installed library, also when `files` is empty. `built` is the same
/// library in its build folder: no program can have an older one loaded from there.
base::Result<void> keep_overrides(const std::filesystem::path& installed, const std::filesystem::path& built,
                                  std::span<const OverrideFile> files);

/// Whether the title still has the code that the kept overrides took the place of.
bool overrides_still_fit(const std::filesystem::path& folder, const GuestImage& image);

} // namespace recompiler
