// The sound processor as the title commands it, "dsp::DSP". No firmware runs: the service answers in its
// place, and while it is started the run loop has it make one audio frame every service period.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "core/ipc/ipc.h"
#include "core/services/dsp/aac_decoder.h"
#include "core/services/dsp/dsp_mixer.h"
#include "core/services/dsp/dsp_voice.h"

namespace core {

/// 160 samples every service period.
inline constexpr f64 dsp_sample_rate = 32728.498046875;

/// The pipes that interrupt the title. Who listens to `any_pipe` hears both.
inline constexpr u32 any_pipe = 1, audio_pipe = 2, binary_pipe = 3;

/// An event, and the pipe whose interrupts signal it.
struct DspListener {
    ObjectId event = 0;
    u32 pipe = any_pipe;
};

struct DspState {
    bool component_loaded = false;
    bool running = false;
    std::optional<ObjectId> semaphore_event;
    /// One for each event, to which it holds a reference.
    std::vector<DspListener> listeners;
    u32 semaphore_mask = 0;
    /// The mask as it was at the last interrupt.
    u32 semaphore_value = 0;
    /// What the title has not read yet from each pipe.
    std::array<std::vector<u8>, 8> pipes;
    std::vector<DspVoice> voices = std::vector<DspVoice>(dsp_voice_count);
    DspMixer mixer;

    /// For the stream that the binary pipe decoded last. A saved state does not hold it.
    std::optional<AacDecoder> aac;
    HostSampleBuffer host_samples;
};

bool dsp_service(System& system, CommandBuffer request, u32 header);

/// One audio frame; nothing while the processor is stopped.
void dsp_frame_tick(DspState& dsp, memory::Memory& memory);

/// Signals the title's events for the pipe. Called after each message to it, and after each audio frame for
/// the audio pipe.
void raise_dsp_interrupt(System& system, u32 pipe);

} // namespace core
