// The sound processor's binary pipe, through which titles have AAC decoded. There is no decoder yet: every
// request to decode is answered as for a stream that held no frame, and the title's output buffers stay as
// they are.
#pragma once

#include <array>
#include <span>

#include "base/types.h"

namespace core {

/// The reply to a request of up to 32 bytes.
std::array<u8, 32> decode_aac_frame(std::span<const u8> request);

} // namespace core
