// Lays a title's executable and the modules in its RomFS out as a `GuestImage`, and seeds each with the
// addresses that its own and the other modules' tables point at.
#pragma once

#include <optional>
#include <span>

#include "base/result.h"
#include "recompiler/image/guest_image.h"
#include "recompiler/image/module_files.h"
#include "recompiler/image/rom.h"

namespace recompiler {

/// What an update or a mod puts in place of the image's own. The caller owns the bytes.
struct Replacements {
    /// The executable's code, decompressed.
    std::optional<std::span<const u8>> code;
    /// Lays out `code`; ignored without it, and when it is shorter than an extended header.
    std::optional<std::span<const u8>> exheader;
    ReplacementFile replacement_file;
};

/// Only reading the executable's code can fail: a module that cannot be read is left out.
base::Result<GuestImage> load_modules(const TitleImage& title, const Replacements& replacements = {});

} // namespace recompiler
