// A texture pack is a folder of PNG pictures that a hardware renderer draws in place of a title's textures.
// This is its index, made once at the boot without opening a picture. It never changes, so any thread may
// look into it.
#pragma once

#include <unordered_map>

#include "gpu/pack/entry.h"
#include "gpu/pack/hash.h"

namespace gpu {

struct TexturePack {
    /// By texture hash.
    std::unordered_map<u64, std::shared_ptr<PackEntry>> pictures;
    /// Which kind of hash the pack says that it uses.
    HashMode hash_mode = HashMode::upload;
};

/// Null when there is no such folder, or no picture in it has a hash. Logs what it found.
std::shared_ptr<const TexturePack> load_texture_pack(const std::filesystem::path& folder);

/// Looks for the pack's own kind of hash first, and then for the other. Null when the pack has no picture for
/// the texture.
std::shared_ptr<PackEntry> find_pack_picture(const TexturePack& pack, const GuestTexture& texture,
                                             std::vector<u8>& scratch);

} // namespace gpu
