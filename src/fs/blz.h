// The backward LZ77 ("BLZ") in which a title's code is stored: an uncompressed start, a compressed stream
// that is read from its end, and an 8-byte footer that says by how much the whole grows.
#pragma once

#include <span>
#include <vector>

#include "fs/error.h"

namespace fs {

enum class BlzFault : u8 {
    shorter_than_footer,
    footer_points_outside, ///< Or asks for far more growth than the stream could fill.
    reference_truncated,
    run_underflows_output,
    run_reads_past_output,
};

/// For callers that word the failure themselves.
base::Result<std::vector<u8>, BlzFault> blz_decode(std::span<const u8> packed);

FsResult<std::vector<u8>> blz_decompress(std::span<const u8> packed);

} // namespace fs
