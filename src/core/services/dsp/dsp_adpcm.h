// The sound processor's 4-bit ADPCM: frames of 8 bytes, each a header and 14 samples.
#pragma once

#include <array>
#include <span>

#include "core/stereo_sample.h"

namespace core {

/// Eight pairs; a frame's header chooses one.
using AdpcmCoefficients = std::array<i16, 16>;
/// The last decoded sample, then the one before it.
using AdpcmHistory = std::array<i16, 2>;

inline constexpr u32 adpcm_frame_size = 8, adpcm_frame_samples = 14;

/// Decodes samples of a frame from number `first` on, the same for both sides, and moves `history` past them.
void decode_adpcm(const u8* frame, u32 first, const AdpcmCoefficients& coefficients, AdpcmHistory& history,
                  std::span<StereoSample> samples);

} // namespace core
