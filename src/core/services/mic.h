// The microphone, "mic:u". As emulated time passes it writes what the installed `MicrophoneSource` hears, or
// silence, into a buffer in the title's own memory block. The block's last word says how far it has come.
#pragma once

#include <optional>

#include "core/ipc/ipc.h"

namespace core {

struct MicSampling {
    /// Bit 0 asks for 16 bits rather than 8, and bit 1 for signed samples.
    u8 encoding = 0;
    /// A sample is due every 8192 times (`rate` + 1) cycles.
    u8 rate = 0;
    /// The buffer within the block, in bytes.
    u32 offset = 0, size = 0;
    /// Whether a full buffer is filled again from its start. If not, sampling stops.
    bool looped = false;
    /// Where the next byte goes, counted from the buffer's start.
    u32 position = 0;
    /// When the next sample is due, in cycles.
    u64 next_sample = 0;
};

struct MicState {
    /// The service holds a reference to this block, and one to the event.
    std::optional<ObjectId> shared_memory;
    /// How large the title said the block is.
    u32 shared_memory_size = 0;
    std::optional<MicSampling> sampling;

    // These five are only stored, and change no sample.
    u8 gain = 0;
    bool power = false;
    bool clamp = false;
    bool allowed_with_shell_closed = false;
    u32 client_version = 0;

    std::optional<ObjectId> buffer_full_event;
};

bool mic_service(System& system, CommandBuffer request, u32 header);

/// Every service period: writes the samples that have become due.
void mic_sample_tick(System& system);

} // namespace core
