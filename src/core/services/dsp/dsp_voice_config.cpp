// How a voice takes the changes that the title announces in its configuration record.
#include "core/services/dsp/dsp_voice.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include <fmt/ranges.h>

#include "base/log/log.h"
#include "memory/memory.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::dsp_voices"};

/// The bits of the record's first word.
enum class Changed : u32 {
    format = 0,
    channels = 1,
    coefficients = 2,
    inline_length = 3,
    queue_reset = 4,
    enable = 16,
    interpolation = 17,
    rate = 18,
    queue = 19,
    play_position = 21,
    filter_switches = 22,
    simple_filter = 23,
    biquad_filter = 24,
    first_bus_gains = 25,
    sync = 28,
    reset = 29,
    inline_buffer = 30,
};

/// Offsets in the record.
namespace field {
constexpr u32 gains = 4, rate = 52, interpolation = 56, filter_switches = 58;
constexpr u32 simple_b0 = 60, simple_a1 = 62;
constexpr u32 biquad_a2 = 64, biquad_a1 = 66, biquad_b2 = 68, biquad_b1 = 70, biquad_b0 = 72;
constexpr u32 queue_mask = 74, queue = 76, enable = 160, sync = 162, play_position = 164;
constexpr u32 address = 172, length = 176, format = 180, history = 184, flags = 188, buffer_id = 190;
} // namespace field

/// Offsets in one of its queue entries.
namespace entry {
constexpr u32 address = 0, length = 4, history = 10, history_valid = 14, looping = 15, buffer_id = 16;
constexpr u32 size = 20, count = 4;
} // namespace entry

// A view of one voice's record in the title's memory. `changes` is a copy of the first word, while
// the other values are read from memory when they are asked for.
struct VoiceConfig {
    memory::Memory& memory;
    u32 start;
    u32 changes;

    // `above` reaches the neighbours of a bit where one change exists for several buses:
    // `first_bus_gains` with 2 above tests bit 27.
    bool has(Changed change, u32 above = 0) const { return bit(changes, static_cast<u32>(change) + above); }

    u8 byte(u32 offset) const { return bus_read8(memory, start + offset); }
    u16 half(u32 offset) const { return bus_read16(memory, start + offset); }
    i16 signed_half(u32 offset) const { return static_cast<i16>(half(offset)); }
    u32 word(u32 offset) const { return read_dsp_u32(memory, start + offset); }

    // The two samples are signed and lie next to each other. Nothing is read unless the title
    // marked them valid, and the voice then keeps the history it has.
    std::optional<AdpcmHistory> history(u32 offset, bool valid) const {
        if (!valid) return std::nullopt;
        return AdpcmHistory{signed_half(offset), signed_half(offset + 2)};
    }
};

/// With a queue reset alone, the current buffer plays to its end. With a new buffer too, the title starts
/// another sound.
void drop_current_buffer(DspVoice& voice) {
    voice.current.reset();
    // Both must change together, as their difference is what `samples_played()` returns; it is 0
    // after this.
    voice.buffer_length = voice.samples_left = 0;
    voice.current_buffer_id = 0;
    voice.play_position = 0;
}

void take_playback(DspVoice& voice, const VoiceConfig& config) {
    // The fresh voice is off, has an empty queue and a rate of 1. The bits handled below then
    // apply to it, so one record can reset a voice and switch it on again.
    if (config.has(Changed::reset)) voice = {};
    // `current` is a copy outside the queue, so clearing the queue does not stop what is playing.
    if (config.has(Changed::queue_reset)) voice.queue.clear();
    if (config.has(Changed::queue_reset) && config.has(Changed::inline_buffer)) drop_current_buffer(voice);
    if (config.has(Changed::enable)) voice.enabled = config.byte(field::enable) != 0;
    // After a new queue or a switch, the next buffer no longer counts as following the last one
    // without a gap.
    if (config.has(Changed::queue_reset) || config.has(Changed::enable)) voice.ended_at_frame_end = false;
    if (config.has(Changed::sync)) voice.sync = config.half(field::sync);
    if (config.has(Changed::rate)) {
        // The rate is stored as the bits of a float. Zero, negative numbers, infinities and NaN
        // all become 1, so the cursor is never asked to stand still or run backwards.
        const auto rate = std::bit_cast<f32>(bus_read32(config.memory, config.start + field::rate));
        voice.rate = std::isfinite(rate) && rate > 0 ? rate : 1;
    }
    if (config.has(Changed::interpolation)) {
        // The byte may hold any value from 0 to 255. The enum has a fixed underlying type, so the
        // conversion is valid even for an unnamed value, and the next line turns everything above
        // 2 into `Polyphase`.
        const auto mode = VoiceInterpolation{config.byte(field::interpolation)};
        voice.interpolation = mode <= VoiceInterpolation::Off ? mode : VoiceInterpolation::Polyphase;
    }
}

void take_coefficients(DspVoice& voice, memory::Memory& memory, u32 address) {
    for (u32 i = 0; i < voice.adpcm_coefficients.size(); ++i)
        voice.adpcm_coefficients[i] = static_cast<i16>(bus_read16(memory, address + 2 * i));
}

void take_gains(DspVoice& voice, const VoiceConfig& config) {
    for (u32 bus = 0; bus < dsp_bus_count; ++bus) {
        if (!config.has(Changed::first_bus_gains, bus)) continue;
        // The old gains are saved before they are overwritten, as the glide needs both ends. A bus
        // without its bit keeps its gains and gets no new glide.
        voice.previous_gains[bus] = voice.gains[bus];
        // Each bus takes four words' room, one for each channel: channel 2 of bus 1 is at offset 4
        // + 16 + 8 = 28.
        for (u32 channel = 0; channel < dsp_bus_channels; ++channel)
            voice.gains[bus][channel] =
                read_dsp_gain(config.memory, config.start + field::gains + 16 * bus + 4 * channel);
    }
}

void take_filters(DspVoice& voice, const VoiceConfig& config) {
    SimpleFilter& simple = voice.simple_filter;
    BiquadFilter& biquad = voice.biquad_filter;
    if (config.has(Changed::filter_switches)) {
        const u16 switches = config.half(field::filter_switches);
        simple.on = bit(switches, 0);
        biquad.on = bit(switches, 1);
        // Switching off clears the remembered signal, so a filter that is switched on later does
        // not start from old sound. Switching on clears nothing, and a filter that was already on
        // runs through undisturbed.
        if (!simple.on) simple.last_output = {};
        if (!biquad.on) biquad.inputs = biquad.outputs = {};
    }
    // New coefficients leave the remembered signal alone, so they can change while the filter
    // runs. Being signed halves they reach at most 32767, just under the initial `b0` of 32768,
    // which only a reset brings back.
    if (config.has(Changed::simple_filter)) {
        simple.b0 = config.signed_half(field::simple_b0);
        simple.a1 = config.signed_half(field::simple_a1);
    }
    if (config.has(Changed::biquad_filter)) {
        biquad.b0 = config.signed_half(field::biquad_b0);
        biquad.b1 = config.signed_half(field::biquad_b1);
        biquad.b2 = config.signed_half(field::biquad_b2);
        // The record stores a2 before a1, but the voice holds them as a1, a2.
        biquad.a = {config.signed_half(field::biquad_a1), config.signed_half(field::biquad_a2)};
    }
}

void take_format(DspVoice& voice, const VoiceConfig& config) {
    // Indexed by a two-bit number, so all four values need an entry; the last one, 3, plays as
    // `Pcm16`.
    constexpr SampleFormat formats[] = {SampleFormat::Pcm8, SampleFormat::Pcm16, SampleFormat::Adpcm,
                                        SampleFormat::Pcm16};
    const u16 word = config.half(field::format);
    const bool new_buffer = config.has(Changed::inline_buffer);
    // A new inline buffer takes format and channels from the word even if their own bits are not
    // set. The word 0x0A, binary 1010, gives 2 in the upper pair and 2 in the lower: ADPCM,
    // stereo.
    if (new_buffer || config.has(Changed::format)) voice.format = formats[bits(word, 2, 2)];
    if (new_buffer || config.has(Changed::channels)) voice.stereo = bits(word, 0, 2) == 2;
}

/// Changes the length of the buffer that the configuration itself describes, whether that waits, plays or
/// loops.
void resize_inline_buffer(DspVoice& voice, u32 length) {
    // The search runs backwards, so the inline buffer that arrived last is the one resized.
    const auto waiting = std::find_if(voice.queue.rbegin(), voice.queue.rend(),
                                      [](const QueuedBuffer& buffer) { return !buffer.from_queue; });
    if (waiting != voice.queue.rend()) {
        waiting->length = length;
        // One that has not started is separate from whatever plays now, so the work is done. One
        // that has started is a loop waiting for its next round, and its running copy in `current`
        // must be resized too.
        if (!waiting->played) return;
    }
    if (!voice.current || voice.current->from_queue) return;
    // What has been played cannot be cut off.
    const u32 played = voice.samples_played();
    // With 500 samples played, a new length of 800 leaves 300, while a length of 300 is raised to
    // 500 and leaves none. Without the limit the unsigned subtraction below would wrap round.
    voice.buffer_length = std::max(length, played);
    voice.samples_left = voice.buffer_length - played;
    voice.current->length = voice.buffer_length;
}

void enqueue(DspVoice& voice, QueuedBuffer buffer) {
    // Neither caller sets the format, so each buffer gets the voice's present one here and keeps
    // it when the voice's format changes later.
    buffer.format = voice.format;
    buffer.stereo = voice.stereo;
    if (voice.queue.size() >= max_voice_queue_length) {
        // A full queue gives up its oldest buffer that has not started, which spares a loop in
        // progress. If every buffer has been played, the front one goes. One leaves for the one
        // that is added, so the limit holds.
        const auto unplayed = std::ranges::find(voice.queue, false, &QueuedBuffer::played);
        voice.queue.erase(unplayed != voice.queue.end() ? unplayed : voice.queue.begin());
    } else if (voice.queue.size() + 1 == max_voice_queue_length) {
        // Given when the buffer added below fills the queue. While it stays full the branch above
        // is taken instead, so the warning is not repeated for each further buffer.
        logger.warn("dsp: a voice has {} buffers queued; from now on the oldest give way",
                    max_voice_queue_length);
    }
    voice.queue.push_back(buffer);
}

void take_inline_buffer(DspVoice& voice, const VoiceConfig& config) {
    // Bit 0 says that the ADPCM history is valid, bit 1 that the buffer loops. `from_queue` stays
    // false, which is how `resize_inline_buffer` recognises this buffer later.
    const u16 flags = config.half(field::flags);
    enqueue(voice,
            {.address = config.word(field::address),
             .length = config.word(field::length),
             .looping = bit(flags, 1),
             .buffer_id = config.half(field::buffer_id),
             .adpcm_history = config.history(field::history, bit(flags, 0)),
             .start_position = config.has(Changed::play_position) ? config.word(field::play_position) : 0});
}

void take_queue(DspVoice& voice, const VoiceConfig& config) {
    const u16 mask = config.half(field::queue_mask);
    for (u32 i = 0; i < entry::count; ++i) {
        // Entry 3 begins at 76 + 3 * 20 = 136 and ends before `enable` at 160.
        const u32 at = field::queue + i * entry::size;
        // An entry counts only if its mask bit is set and it has samples. An empty one is dropped
        // here.
        if (!bit(mask, i) || config.word(at + entry::length) == 0) continue;
        const bool history_valid = config.byte(at + entry::history_valid) != 0;
        enqueue(voice, {.address = config.word(at + entry::address),
                        .length = config.word(at + entry::length),
                        .looping = config.byte(at + entry::looping) != 0,
                        .buffer_id = config.half(at + entry::buffer_id),
                        .adpcm_history = config.history(at + entry::history, history_valid),
                        .from_queue = true});
    }
    // Clears the whole mask, skipped entries included, so that the next announcement does not
    // queue the same buffers again.
    bus_write16(config.memory, config.start + field::queue_mask, 0);
}

void log_voice(const DspVoice& voice, u32 index) {
    // Checked first to spare building the list of buffers when nobody will see it.
    if (!logger.enabled(base::LogLevel::debug)) return;
    constexpr std::string_view formats[] = {"Pcm8", "Pcm16", "Adpcm"};
    constexpr std::string_view interpolations[] = {"Polyphase", "Linear", "None"};
    std::vector<std::tuple<u16, u32, bool>> queued;
    for (const auto& buffer : voice.queue)
        queued.emplace_back(buffer.buffer_id, buffer.length, buffer.looping);
    logger.debug(
        "dsp: voice {} {} with {} queued (ids {}), rate {}, playing {} with {} left, {} {} {}, gains {}",
        index, voice.enabled ? "on" : "off", queued.size(), queued, voice.rate, voice.current_buffer_id,
        voice.samples_left, formats[static_cast<size_t>(voice.format)], voice.stereo ? "stereo" : "mono",
        interpolations[static_cast<size_t>(voice.interpolation)], voice.gains);
}

} // namespace

void apply_voice_config(DspVoice& voice, memory::Memory& memory, DspRegion region, u32 index) {
    const u32 start = region.voice_config(index);
    const VoiceConfig config{memory, start, bus_read32(memory, start)};
    if (config.changes == 0) return;
    // Kept from before the changes, so that the end of the function can tell whether the voice was
    // switched or its queue grew.
    const bool was_enabled = voice.enabled;
    const size_t was_queued = voice.queue.size();

    // The order matters: a reset comes first, and buffers take the format that is announced with them.
    take_playback(voice, config);
    if (config.has(Changed::coefficients)) take_coefficients(voice, memory, region.coefficients(index));
    take_gains(voice, config);
    take_filters(voice, config);
    take_format(voice, config);
    // A new inline buffer brings its own length, so a separate change of length is heeded only
    // without one.
    if (config.has(Changed::inline_buffer))
        take_inline_buffer(voice, config);
    else if (config.has(Changed::inline_length))
        resize_inline_buffer(voice, config.word(field::length));
    if (config.has(Changed::queue)) take_queue(voice, config);
    // Cleared last, once everything has been taken, so the same changes are not applied again on
    // the next call.
    bus_write32(memory, start, 0);

    if (voice.enabled != was_enabled || voice.queue.size() > was_queued) log_voice(voice, index);
}

} // namespace core
