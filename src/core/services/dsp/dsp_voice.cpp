#include "core/services/dsp/dsp_voice.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/log/log.h"
#include "base/sat.h"
#include "memory/memory.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::dsp_voices"};

void decode_current_buffer(DspVoice& voice, const memory::PhysicalMemory& physical) {
    const QueuedBuffer& buffer = *voice.current;
    if (buffer.format == SampleFormat::Adpcm) {
        const u64 size = adpcm_size(buffer.length);
        if (const u8* encoded = physical.host_pointer(buffer.data_address(), size)) {
            decode_adpcm({encoded, size}, buffer.length, voice.adpcm_coefficients, voice.adpcm_history,
                         voice.decoded, voice.adpcm_cache);
            return;
        }
        logger.debug("dsp: an ADPCM buffer at 0x{:08x} is not in memory", buffer.address);
    }
    voice.decoded.clear();
    voice.adpcm_cache.reset();
}

} // namespace

bool take_next_buffer(DspVoice& voice, const memory::PhysicalMemory& physical) {
    const auto next = std::ranges::min_element(voice.queue, {}, &QueuedBuffer::buffer_id);
    if (next == voice.queue.end()) return false;
    // A loop that began each round at its first sample would play flat.
    const bool repeats = next->played && next->length > 0 && voice.current && voice.current->looping &&
                         voice.current->buffer_id == next->buffer_id &&
                         std::isfinite(voice.position_fraction);
    const f64 overshoot = repeats ? std::fmod(voice.position_fraction, next->length) : 0;

    const QueuedBuffer& buffer = voice.current.emplace(*next);
    if (buffer.looping) {
        next->played = true;
    } else {
        voice.queue.erase(next);
    }

    const u32 start =
        buffer.played ? base::sat<u32>(overshoot) : std::min(buffer.start_position, buffer.length);
    voice.buffer_length = buffer.length;
    voice.samples_left = buffer.length - start;
    voice.play_position = start;
    voice.position_fraction = overshoot - std::floor(overshoot);
    voice.current_buffer_id = buffer.buffer_id;
    voice.previous_buffer_id = 0;
    voice.buffer_changed = buffer.from_queue && !buffer.played;
    voice.adpcm_history = buffer.adpcm_history.value_or(voice.adpcm_history);
    decode_current_buffer(voice, physical);
    return true;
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
