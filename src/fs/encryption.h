// Whether a partition is still encrypted. A decrypted dump may go on naming the method that it once had, and
// the oldest method has the number of none at all, so the contents decide.
#pragma once

#include <span>

#include "fs/headers.h"

namespace fs {

/// `partition` begins with `header`. A part that its file lacks doesn't count, for that is another problem.
bool is_encrypted(std::span<const u8> partition, const NcchHeader& header);

} // namespace fs
