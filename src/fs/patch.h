// The two patch formats that mods use for a title's code and files. A failure leaves no partial result.
#pragma once

#include <span>
#include <vector>

#include "base/bytes.h"
#include "fs/error.h"

namespace fs {

/// BPS carries checksums: a patch for another version of the file, or a damaged one, is recognised.
FsResult<std::vector<u8>> apply_bps(std::span<const u8> patch, std::span<const u8> source);

/// IPS, with 24-bit or 32-bit offsets, applies to whatever it is given.
FsResult<std::vector<u8>> apply_ips(std::span<const u8> patch, std::span<const u8> source);

/// Either of the two.
using ApplyPatch = decltype(&apply_ips);

FsResult<u64> read_bps_varint(base::ByteReader& reader);

} // namespace fs
