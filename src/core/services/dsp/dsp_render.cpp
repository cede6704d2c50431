#include "core/services/dsp/dsp_render.h"

#include <algorithm>
#include <utility>

#include "base/sat.h"
#include "core/services/dsp/dsp_reader.h"
#include "memory/memory.h"

namespace core {

namespace {

/// What a voice plays after its current buffer's last sample: that sample again, when no buffer follows.
StereoSample sample_after(DspVoice& voice, const SampleReader& end, StereoSample last) {
    const QueuedBuffer* next = next_buffer(voice);
    if (!next || next->first_sample() == next->length) return last;
    SampleReader reader{end.physical, end.coefficients, *next, 0, next->adpcm_history.value_or(end.history)};
    reader.skip(next->first_sample());
    reader.read({&last, 1});
    return last;
}

/// Moves the cursor on by `distance`, and reads `samples` from where it stood. There may be more of them than
/// the cursor passes, and one more than the buffer has left.
void read_along(DspVoice& voice, const memory::PhysicalMemory& physical, u32 distance,
                std::span<StereoSample> samples) {
    const bool leaves_buffer = samples.size() > voice.samples_left;
    SampleReader reader = reader_of(voice, physical);
    reader.read(samples.first(distance));
    voice.adpcm_history = reader.history;
    voice.samples_left -= distance;

    reader.read(samples.subspan(distance, samples.size() - distance - leaves_buffer));
    if (leaves_buffer) samples.back() = sample_after(voice, reader, samples.end()[-2]);
}

/// When the last step was longer than the samples that were there, takes the rest of the step.
void finish_step(DspVoice& voice, const memory::PhysicalMemory& physical) {
    if (voice.samples_left == 0 || voice.position_fraction < 1) return;
    const u32 step = std::min(base::sat<u32>(voice.position_fraction), voice.samples_left);
    skip_samples(voice, physical, step);
    voice.position_fraction -= step;
}

/// The fraction lies below 1, so the result lies between the two samples.
i16 between(i16 from, i16 to, f64 fraction) {
    return static_cast<i16>(from + (to - from) * fraction);
}

/// Plays the current buffer into `output` until either of them ends, or until some hundred samples of the
/// buffer have been played. Gives the number of samples written.
size_t play_buffer(DspVoice& voice, const memory::PhysicalMemory& physical, std::span<StereoSample> output) {
    constexpr u32 max_reach = 512;
    const u32 reach = std::min(voice.samples_left, max_reach);
    const auto position_of = [start = voice.position_fraction, rate = voice.rate](size_t index) {
        return start + rate * static_cast<f64>(index);
    };
    const u32 passed = std::min(base::sat<u32>(position_of(output.size())), reach);
    std::array<StereoSample, max_reach + 1> samples;
    read_along(voice, physical, passed, std::span(samples).first(std::min(passed + 2, reach + 1)));

    const bool interpolates = voice.interpolation != VoiceInterpolation::Off;
    size_t count = 0;
    f64 position = position_of(0);
    for (; count < output.size() && position < reach; position = position_of(++count)) {
        const auto whole = static_cast<u32>(position);
        const StereoSample sample = samples[whole], next = samples[whole + 1];
        const f64 fraction = interpolates ? position - whole : 0;
        output[count] = {between(sample.left, next.left, fraction),
                         between(sample.right, next.right, fraction)};
    }
    voice.position_fraction = position - passed;
    finish_step(voice, physical);
    return count;
}

/// Goes on to the next buffer when one has ended. An empty buffer that loops would keep this busy for ever,
/// so it counts as no data.
bool find_samples(DspVoice& voice, const memory::PhysicalMemory& physical) {
    finish_step(voice, physical);
    while (voice.samples_left == 0) {
        if (!take_next_buffer(voice, physical)) return false;
        if (voice.current->looping && voice.buffer_length == 0) return false;
        finish_step(voice, physical);
        voice.play_position = voice.samples_played();
    }
    return true;
}

/// Fills the voice's output and gives the number of samples that are not padding.
size_t render_voice(DspVoice& voice, const memory::PhysicalMemory& physical) {
    voice.frame_output = {};
    const bool seamless = std::exchange(voice.ended_at_frame_end, false) && !voice.queue.empty();
    if (voice.samples_left == 0 && !seamless) {
        // A voice that starts, or ran dry, spends this frame on fetching its buffer.
        voice.position_fraction = 0;
        if (!take_next_buffer(voice, physical)) stop_voice_for_lack_of_data(voice);
        return 0;
    }

    voice.play_position = voice.samples_played();
    size_t count = 0;
    while (count < dsp_frame_length && find_samples(voice, physical))
        count += play_buffer(voice, physical, std::span(voice.frame_output).subspan(count));
    voice.ended_at_frame_end = voice.samples_left == 0 && count == dsp_frame_length;
    return count;
}

/// The filters add in 32 bits, which wrap.
i16 filter_result(i64 sum, int fraction_bits) {
    return base::sat<i16>(static_cast<i32>(sum) >> fraction_bits);
}

i16 filter_sample(SimpleFilter& filter, size_t side, i16 input) {
    const i16 output = filter_result(i64{filter.b0} * input + i64{filter.a1} * filter.last_output[side], 15);
    filter.last_output[side] = output;
    return output;
}

i16 filter_sample(BiquadFilter& filter, size_t side, i16 input) {
    auto& [x1, x2] = filter.inputs;
    auto& [y1, y2] = filter.outputs;
    const i16 output =
        filter_result(i64{filter.b0} * input + i64{filter.b1} * x1[side] + i64{filter.b2} * x2[side] +
                          i64{filter.a[0]} * y1[side] + i64{filter.a[1]} * y2[side],
                      14);
    x2[side] = std::exchange(x1[side], input);
    y2[side] = std::exchange(y1[side], output);
    return output;
}

template <class Filter> void run_filter(Filter& filter, std::span<StereoSample> samples) {
    if (!filter.on) return;
    for (StereoSample& sample : samples)
        sample = {filter_sample(filter, 0, sample.left), filter_sample(filter, 1, sample.right)};
}

void filter_voice(DspVoice& voice, size_t rendered) {
    const auto samples = std::span(voice.frame_output).first(rendered);
    run_filter(voice.simple_filter, samples);
    run_filter(voice.biquad_filter, samples);
}

using Signal = std::array<f32, dsp_frame_length>;

/// From 0 at a frame's first sample to exactly 1 at its last.
constexpr Signal ramp = [] {
    Signal factors{};
    for (size_t n = 0; n < factors.size(); ++n) factors[n] = static_cast<f32>(n) / (dsp_frame_length - 1);
    return factors;
}();

void mix_channel(DspChannel& channel, const Signal& signal, f32 from, f32 to) {
    if (from == 0 && to == 0) return;
    for (size_t n = 0; n < dsp_frame_length; ++n) {
        const f32 gain = from == to ? to : ramp[n] * (to - from) + from;
        channel[n] = static_cast<i32>(i64{channel[n]} + base::sat<i32>(gain * signal[n]));
    }
}

void mix_voice(DspVoice& voice, DspMixes& mixes) {
    const auto previous_gains = std::exchange(voice.previous_gains, {});
    if (!voice.enabled) return;

    Signal left, right;
    std::ranges::transform(voice.frame_output, left.begin(), &StereoSample::left);
    std::ranges::transform(voice.frame_output, right.begin(), &StereoSample::right);
    for (size_t bus = 0; bus < dsp_bus_count; ++bus) {
        const BusGains& to = voice.gains[bus];
        const BusGains from = previous_gains[bus].value_or(to);
        for (size_t channel = 0; channel < dsp_bus_channels; ++channel)
            mix_channel(mixes[bus][channel], channel % 2 == 0 ? left : right, from[channel], to[channel]);
    }
}

} // namespace

DspMixes process_dsp_voices(std::span<DspVoice> voices, memory::Memory& memory, DspRegion region) {
    DspMixes mixes{};
    for (u32 index = 0; index < std::min(voices.size(), dsp_voice_count); ++index) {
        DspVoice& voice = voices[index];
        apply_voice_config(voice, memory, region, index);
        if (voice.enabled) filter_voice(voice, render_voice(voice, memory.physical));
        mix_voice(voice, mixes);
        write_voice_status(voice, memory, region.other().voice_status(index));
    }
    return mixes;
}

} // namespace core
