// Reads the samples of one buffer in their order, from memory as it is at this moment: titles fill their
// buffers while these play. What is not in memory is silence.
#pragma once

#include <span>

#include "core/services/dsp/dsp_voice.h"

namespace core {

struct SampleReader {
    const memory::PhysicalMemory& physical;
    const AdpcmCoefficients& coefficients;
    const QueuedBuffer& buffer;
    /// The place of the next sample. Callers see to it that the buffer is that long.
    u64 position = 0;
    /// What the next sample continues if it is ADPCM.
    AdpcmHistory history{};

    void read(std::span<StereoSample> samples);
    void skip(u32 count);
};

/// A reader that starts at the voice's cursor.
SampleReader reader_of(const DspVoice& voice, const memory::PhysicalMemory& physical);

} // namespace core
