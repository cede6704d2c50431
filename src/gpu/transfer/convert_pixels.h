// The pixel work of a display transfer, on the host's bytes.
#pragma once

#include <set>

#include "gpu/formats/tiling.h"
#include "gpu/transfer/display_transfer.h"

namespace gpu {

inline u64 pixel_index(const TransferBuffer& buffer, u32 x, u32 y) {
    return buffer.tiled ? tiled_pixel_index(x, y, buffer.width) : u64{buffer.width} * y + x;
}

/// `input` is the start of the input buffer, `output` the part of the output buffer from byte `output_offset`
/// on. Pixels past the end of either are left out. Every colour written is added to `colors`, unless it is
/// null.
void convert_pixels(const DisplayTransfer&, std::span<const u8> input, std::span<u8> output,
                    u64 output_offset, std::set<u32>* colors);

} // namespace gpu
