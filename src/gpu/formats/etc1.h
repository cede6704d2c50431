// The ETC1 block compression: 4 by 4 texels in 64 bits.
#pragma once

#include <array>

#include "base/types.h"

namespace gpu {

/// The block's opaque texels, column by column. The bits of `block` are numbered as in the published format.
std::array<u32, 16> decode_etc1_block(u64 block);

} // namespace gpu
