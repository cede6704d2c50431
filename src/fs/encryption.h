// Whether a partition is still encrypted. The header cannot tell: a decrypted dump may still name its former
// method, and the oldest method has the same number as no encryption. So the contents decide.
#pragma once

#include <span>

#include "fs/headers.h"

namespace fs {

/// `partition` begins with `header`. A part that is missing from the file does not count as encrypted.
bool is_encrypted(std::span<const u8> partition, const NcchHeader& header);

} // namespace fs
