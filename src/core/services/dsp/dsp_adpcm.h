// The sound processor's 4-bit ADPCM: frames of 8 bytes, each a header and 14 samples. A buffer is decoded
// whole when it starts, and not again while it loops unchanged.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "base/types.h"

namespace core {

/// Eight pairs; a frame's header chooses one.
using AdpcmCoefficients = std::array<i16, 16>;
/// The last decoded sample, then the one before it.
using AdpcmHistory = std::array<i16, 2>;

/// What the decoded samples were made from.
struct AdpcmCache {
    std::vector<u8> encoded;
    u64 sample_count = 0;
    AdpcmCoefficients coefficients{};
    AdpcmHistory history_before{};
    AdpcmHistory history_after{};
};

/// The bytes that hold so many samples.
u64 adpcm_size(u32 sample_count);

/// Leaves the samples of `encoded`, which is `adpcm_size` long, in `decoded` and moves `history` past them.
/// `cache` tells what `decoded` holds, before and after.
void decode_adpcm(std::span<const u8> encoded, u32 sample_count, const AdpcmCoefficients& coefficients,
                  AdpcmHistory& history, std::vector<i16>& decoded, std::optional<AdpcmCache>& cache);

} // namespace core
