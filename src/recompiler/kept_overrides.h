// The hand-written C of an installed library stands in a folder beside that, so that the game can be
// recompiled again by somebody who does not name it. With it stands the code that each override took the
// place of: an update may have something else there.
#pragma once

#include <filesystem>
#include <span>

#include "base/result.h"
#include "recompiler/image/guest_image.h"
#include "recompiler/overrides.h"

namespace recompiler {

/// "000400000077A100.overrides". It need not exist.
std::filesystem::path kept_overrides(const std::filesystem::path& library);

/// Takes the place of what was kept for the installed library, also when there are no files. `built` is the
/// same library where no program can have an older one loaded.
base::Result<void> keep_overrides(const std::filesystem::path& installed, const std::filesystem::path& built,
                                  std::span<const OverrideFile> files);

/// Whether the title still has the code that the kept overrides took the place of.
bool overrides_still_fit(const std::filesystem::path& folder, const GuestImage& image);

} // namespace recompiler
