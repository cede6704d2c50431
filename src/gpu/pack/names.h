// How a texture pack says which texture a picture replaces: in the picture's file name, or in its pack.json.
#pragma once

#include <filesystem>
#include <map>
#include <string_view>

#include "gpu/pack/hash.h"

namespace gpu {

/// What pack.json says. The defaults hold for a pack without that file.
struct PackJson {
    /// Texture hashes by a picture's file name, without its folder.
    std::map<std::string, std::vector<u64>> textures;
    HashMode hash_mode = HashMode::upload;
    /// False when the pictures have a texture's first row at the bottom.
    bool flip_png_files = true;
};

/// Comments are allowed. A file that is broken is logged and counts as missing.
PackJson parse_pack_json(const std::filesystem::path& path);

/// Reads the hash from a name that begins with "tex1_<width>x<height>_<hash>_<format>".
std::optional<u64> hash_in_picture_name(std::string_view name);

/// Makes a name that `hash_in_picture_name` can read.
std::string picture_name(const GuestTexture& texture, u64 hash);

} // namespace gpu
