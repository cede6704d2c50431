// Uploads a block that every draw needs, unless the draw before it in the batch had the same.
#pragma once

#include <cstring>

#include "display/hardware/draw/recorded_draw.h"

namespace display {

/// `Block` must have no padding, since blocks are compared by their bytes. It is built here and not in the
/// ring, which is slow to read.
template <class Block> class BlockCache {
public:
    /// Set all of it before each upload: it holds what an earlier draw left.
    Block& current() { return blocks[filling]; }

    base::Result<BufferRange> reserve_upload_space(Submissions& submissions, u64 alignment) {
        if (batch == submissions.serial() && std::memcmp(&blocks[0], &blocks[1], sizeof(Block)) == 0)
            return uploaded;

        const auto space = submissions.ring().reserve(sizeof(Block), alignment);
        TRY(space);
        std::memcpy(space->bytes.data(), &current(), sizeof(Block));
        filling ^= 1;
        batch = submissions.serial();
        return uploaded = range_of(*space);
    }

private:
    std::array<Block, 2> blocks{};
    size_t filling = 0; ///< the other one was uploaded last
    std::optional<u64> batch;
    BufferRange uploaded;
};

} // namespace display
