// One of the sound processor's 24 voices: the settings that the title last gave it, its queue of sample
// buffers, and how far it has played. `DspVoice{}` is a voice just reset.
#pragma once

#include <algorithm>
#include <optional>
#include <vector>

#include "core/services/dsp/dsp_adpcm.h"
#include "core/services/dsp/dsp_memory.h"

namespace memory {
struct PhysicalMemory;
}

namespace core {

enum class SampleFormat : u8 { Pcm8, Pcm16, Adpcm };

/// `Polyphase` sounds as `Linear` does here.
enum class VoiceInterpolation : u8 { Polyphase, Linear, Off };

/// A filter that is off keeps its coefficients and forgets the signal. The initial coefficients change
/// nothing. They have 15 fraction bits. Pairs are left, right.
struct SimpleFilter {
    bool on = false;
    i32 b0 = 1 << 15;
    i32 a1 = 0;
    std::array<i32, 2> last_output{};
};

/// Coefficients have 14 fraction bits. The histories hold the last (left, right), then the one before.
struct BiquadFilter {
    bool on = false;
    i32 b0 = 1 << 14;
    i32 b1 = 0;
    i32 b2 = 0;
    std::array<i32, 2> a{};
    std::array<std::array<i32, 2>, 2> inputs{};
    std::array<std::array<i32, 2>, 2> outputs{};
};

struct QueuedBuffer {
    /// Physical; the two low bits do not count.
    u32 address = 0;
    /// In samples.
    u32 length = 0;
    SampleFormat format = SampleFormat::Pcm16;
    bool stereo = false;
    bool looping = false;
    u16 buffer_id = 0;
    /// Without one the voice's history carries on from the buffer before.
    std::optional<AdpcmHistory> adpcm_history;
    /// False for the buffer that the voice's configuration itself describes.
    bool from_queue = false;
    u32 start_position = 0;
    /// The buffer loops, and has started at least once.
    bool played = false;

    u32 data_address() const { return address & ~3u; }
    u32 first_sample() const { return played ? 0 : std::min(start_position, length); }
};

/// A title may go on announcing buffers to a voice that never plays them.
inline constexpr size_t max_voice_queue_length = 4096;

/// A voice's share in each channel of one bus.
using BusGains = std::array<f32, dsp_bus_channels>;

struct DspVoice {
    bool enabled = false;
    /// The title's own number, echoed in every status.
    u16 sync = 0;
    /// Source samples for each sample of output.
    f64 rate = 1;
    /// `format` and `stereo` apply to buffers that are queued from now on.
    SampleFormat format = SampleFormat::Pcm16;
    bool stereo = false;
    VoiceInterpolation interpolation = VoiceInterpolation::Polyphase;
    SimpleFilter simple_filter;
    BiquadFilter biquad_filter;
    std::array<BusGains, dsp_bus_count> gains{};
    /// Present for the one frame over which a bus's gains glide from these to the new ones.
    std::array<std::optional<BusGains>, dsp_bus_count> previous_gains;
    AdpcmCoefficients adpcm_coefficients{};
    /// What the next ADPCM sample at the cursor continues.
    AdpcmHistory adpcm_history{};

    /// In order of arrival. A looping buffer stays here while it plays.
    std::vector<QueuedBuffer> queue;
    std::optional<QueuedBuffer> current;
    /// The cursor stands `samples_left` samples before the current buffer's end, and `position_fraction` of a
    /// sample further on. A step past the end leaves a fraction of 1 or more: the cursor then goes on in the
    /// next buffer without a gap.
    u32 samples_left = 0;
    u32 buffer_length = 0;
    f64 position_fraction = 0;

    // What the next status tells the title.
    u16 current_buffer_id = 0;
    u16 previous_buffer_id = 0;
    bool buffer_changed = false;
    u32 play_position = 0;

    DspFrame frame_output{};
    /// The last frame used up its buffer with its very last sample, so the next buffer follows without a gap.
    bool ended_at_frame_end = false;

    u32 samples_played() const { return buffer_length - samples_left; }
};

/// Takes the changes that the title announced for voice `index` in a region, and clears the announcement.
void apply_voice_config(DspVoice& voice, memory::Memory& memory, DspRegion region, u32 index);

/// The queued buffer that comes first by its id; null without one.
QueuedBuffer* next_buffer(DspVoice& voice);

/// Starts the next buffer. False, and nothing changes, when there is none.
bool take_next_buffer(DspVoice& voice, const memory::PhysicalMemory& physical);

/// Moves the cursor on within the current buffer, without a sound.
void skip_samples(DspVoice& voice, const memory::PhysicalMemory& physical, u32 count);

void stop_voice_for_lack_of_data(DspVoice& voice);

/// Reports to the title; a change of buffer is told once.
void write_voice_status(DspVoice& voice, memory::Memory& memory, u32 address);

} // namespace core
