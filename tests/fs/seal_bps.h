#pragma once

#include <zlib.h>

#include "base/bytes.h"

/// Puts the magic and the three checksums around a BPS patch's sizes and actions, whatever those say.
inline std::vector<u8> seal_bps(std::span<const u8> body, std::span<const u8> source,
                                std::span<const u8> target) {
    std::vector<u8> patch{'B', 'P', 'S', '1'};
    patch.insert(patch.end(), body.begin(), body.end());
    base::append<u32>(patch, crc32_z(0, source.data(), source.size()));
    base::append<u32>(patch, crc32_z(0, target.data(), target.size()));
    base::append<u32>(patch, crc32_z(0, patch.data(), patch.size()));
    return patch;
}
