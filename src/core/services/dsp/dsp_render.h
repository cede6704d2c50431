// From sample buffers to the three buses: each audio frame, every voice is resampled, filtered and mixed.
#pragma once

#include <span>

#include "core/services/dsp/dsp_voice.h"

namespace core {

/// One frame of all voices: their settings are read from `region`, their statuses written to the other one.
DspMixes process_dsp_voices(std::span<DspVoice> voices, memory::Memory& memory, DspRegion region);

} // namespace core
