// Every decoded texture passes here, to be looked up in the title's pack. For the authors of packs, it is
// also listed in the file that MORVEK_TEXTURE_HASHES names and dumped into the folder that
// MORVEK_DUMP_TEXTURES names, enlarged MORVEK_DUMP_SCALE times. Each texture is dumped once in a process,
// under a name that works in a pack. Any thread may call.
#pragma once

#include "gpu/pack/pack.h"

namespace gpu {

/// `texels` are the texture's, decoded, row by row. `pack` may be null. Gives null when the pack has no
/// picture for the texture.
std::shared_ptr<PackEntry> texture_pack_hook(const TexturePack* pack, const GuestTexture& texture,
                                             std::span<const u32> texels, std::vector<u8>& scratch);

} // namespace gpu
