// How a state compresses its parts: the number of bytes as a u32, then those bytes as one LZ4 block.
#pragma once

#include <span>
#include <vector>

#include "base/result.h"
#include "base/zeroed_memory.h"

namespace core {

/// Compresses on all cores; the result does not depend on how many there are. `bytes` is shorter than 2 GiB.
void append_packed_block(std::vector<u8>& output, std::span<const u8> bytes);

/// The size that the block states. Fails if that is more than the block could hold.
base::Result<size_t> unpacked_size(std::span<const u8> block);

/// A block that states more than `max_size` counts as damaged.
base::Result<base::ZeroedArray<u8>> unpack_block(std::span<const u8> block, size_t max_size);

} // namespace core
