// The sound processor's last stage: the three buses become one stereo frame. While an auxiliary bus is on,
// its samples go out to the title for effects of its own, and what the title handed back is played instead.
#pragma once

#include "core/services/dsp/dsp_memory.h"

namespace core {

enum class DspOutput : u8 { Mono, Stereo };

struct DspMixer {
    /// The volume of the main bus, then those of the auxiliary ones.
    std::array<f32, dsp_bus_count> volumes{};
    std::array<bool, dsp_bus_count - 1> aux_enabled{};
    DspOutput output = DspOutput::Stereo;
    /// The buses as they were last played.
    DspMixes mix{};
};

/// Reads settings and processed buses from `region`; writes the fresh buses and the frame to the other one.
DspFrame mix_dsp_output(DspMixer& mixer, memory::Memory& memory, DspRegion region, const DspMixes& voices);

} // namespace core
