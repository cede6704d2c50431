/*
 * Moves a voice from one queued buffer to the next and reports its progress to the title. Starting
 * a buffer copies it into `current`, sets the cursor to its beginning and then skips to its first
 * sample, which also brings the ADPCM history to that place. Changes are only noted in the voice,
 * and `write_voice_status` later passes them on.
 */
#include "core/services/dsp/dsp_voice.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/log/log.h"
#include "core/services/dsp/dsp_reader.h"
#include "memory/memory.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::dsp_voices"};

void log_missing_data(const QueuedBuffer& buffer, const memory::PhysicalMemory& physical) {
    const u64 frames = align_up(buffer.length, adpcm_frame_samples) / adpcm_frame_samples;
    if (buffer.format == SampleFormat::Adpcm &&
        !physical.host_pointer(buffer.data_address(), frames * adpcm_frame_size))
        logger.debug("dsp: an ADPCM buffer at 0x{:08x} is not in memory", buffer.address);
}

} // namespace

// The pointer leads into the queue, so adding or erasing a buffer makes it invalid.
QueuedBuffer* next_buffer(DspVoice& voice) {
    if (voice.queue.empty()) return nullptr;
    // Ids go round in a circle: 1 follows 65535.
    const auto distance = [first = voice.queue.front().buffer_id](const QueuedBuffer& buffer) {
        // The signed 16-bit difference orders ids across the wrap: with 65535 in front, id 1 lies
        // 2 ahead and 65534 lies at -1, so 65534 is first. Among equal ids the earliest arrival
        // wins.
        return static_cast<i16>(buffer.buffer_id - first);
    };
    return &*std::ranges::min_element(voice.queue, {}, distance);
}

bool take_next_buffer(DspVoice& voice, const memory::PhysicalMemory& physical) {
    QueuedBuffer* const next = next_buffer(voice);
    if (!next) return false;
    const QueuedBuffer& buffer = voice.current.emplace(*next);
    if (buffer.looping) {
        // The copy in `current` was made before this mark, so the first round still begins at
        // `start_position`; later rounds begin at sample 0 and are not reported as a change.
        next->played = true;
        // Whole rounds of a loop end where they began.
        if (buffer.length > 0) voice.position_fraction = std::fmod(voice.position_fraction, buffer.length);
    } else {
        voice.queue.erase(voice.queue.begin() + (next - voice.queue.data()));
    }

    voice.buffer_length = voice.samples_left = buffer.length;
    voice.adpcm_history = buffer.adpcm_history.value_or(voice.adpcm_history);
    // This updates the history and `samples_left`, so both are set beforehand. A length of 1000
    // with a start of 200 leaves 800 samples and a `play_position` of 200.
    skip_samples(voice, physical, buffer.first_sample());
    voice.play_position = voice.samples_played();
    voice.current_buffer_id = buffer.buffer_id;
    voice.previous_buffer_id = 0;
    voice.buffer_changed = buffer.from_queue && !buffer.played;
    log_missing_data(buffer, physical);
    return true;
}

// `count` must not exceed `samples_left`, which is unsigned and would wrap round.
void skip_samples(DspVoice& voice, const memory::PhysicalMemory& physical, u32 count) {
    SampleReader reader = reader_of(voice, physical);
    reader.skip(count);
    voice.adpcm_history = reader.history;
    voice.samples_left -= count;
}

void stop_voice_for_lack_of_data(DspVoice& voice) {
    voice.enabled = false;
    voice.buffer_changed = true;
    voice.previous_buffer_id = std::exchange(voice.current_buffer_id, 0);
    voice.play_position = 0;
}

void write_voice_status(DspVoice& voice, memory::Memory& memory, u32 address) {
    bus_write8(memory, address + 0, voice.enabled);
    bus_write8(memory, address + 1, std::exchange(voice.buffer_changed, false));
    bus_write16(memory, address + 2, voice.sync);
    write_dsp_u32(memory, address + 4, voice.play_position);
    bus_write16(memory, address + 8, voice.current_buffer_id);
    bus_write16(memory, address + 10, voice.previous_buffer_id);
}

} // namespace core
