// The sound processor's binary pipe, through which titles have AAC decoded: a request names frames with ADTS
// headers in FCRAM, and two buffers there for the samples. A stream may be spread over many requests. Only a
// wrong codec is reported to the title; a request that gives no samples is answered as if it had.
#pragma once

#include <array>
#include <span>

#include "base/types.h"

namespace core {

struct System;

/// The reply to a request of up to 32 bytes.
std::array<u8, 32> decode_aac_frame(System& system, std::span<const u8> request);

} // namespace core
