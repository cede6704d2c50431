// Reads a PNG file of a texture pack into the form that a renderer takes. This takes long; any thread may do
// it.
#pragma once

#include <filesystem>
#include <vector>

#include "base/result.h"

namespace gpu {

struct PictureLevel {
    u64 offset = 0; ///< in bytes
    u32 width = 0, height = 0;
};

struct PackPicture {
    /// RGBA8 without padding, each level directly after the one before.
    std::vector<u8> pixels;
    /// Each level is half as large as the one before, down to 1 by 1.
    std::vector<PictureLevel> levels;

    u32 width() const { return levels.front().width; }
    u32 height() const { return levels.front().height; }
};

/// The picture is halved until no side is longer than `max_side`. The error is only the reason, without the
/// path.
base::Result<PackPicture> read_pack_png(const std::filesystem::path& path, bool bottom_up, u32 max_side);

/// Appends the level that is half as large. Colors are weighted by their alpha, so that transparent pixels
/// don't tint the others.
PictureLevel downscale_2x2(std::vector<u8>& pixels, PictureLevel level);

} // namespace gpu
