#include "core/services/dsp/dsp_render.h"

#include <algorithm>
#include <utility>

#include "base/bytes.h"
#include "base/sat.h"
#include "memory/memory.h"

namespace core {

namespace {

/// The samples of a voice's current buffer. What is not in memory is silence.
class SampleSource {
public:
    SampleSource(const DspVoice& voice, const memory::PhysicalMemory& memory)
        : buffer(voice.current.value_or(QueuedBuffer{})), decoded(voice.decoded), physical(memory),
          width(buffer.format == SampleFormat::Pcm16 ? 2 : 1), stride(buffer.stereo ? 2 * width : width),
          last(std::max(buffer.length, 1u) - 1),
          whole(physical.host_pointer(buffer.data_address(), (last + 1) * stride)) {}

    /// Past its end a buffer repeats its last sample.
    StereoSample operator[](u64 position) const {
        const u64 index = std::min(position, last);
        if (buffer.format == SampleFormat::Adpcm)
            return index < decoded.size() ? StereoSample{decoded[index], decoded[index]} : StereoSample{};
        const u8* bytes = whole ? whole + index * stride : find_alone(index);
        return bytes ? StereoSample{pcm_at(bytes), pcm_at(bytes + stride - width)} : StereoSample{};
    }

private:
    const u8* find_alone(u64 index) const {
        const u64 address = buffer.data_address() + index * stride;
        return address <= UINT32_MAX ? physical.host_pointer(static_cast<u32>(address), stride) : nullptr;
    }

    i16 pcm_at(const u8* bytes) const {
        return width == 2 ? base::load<i16>(bytes) : static_cast<i16>(*bytes << 8);
    }

    const QueuedBuffer buffer;
    const std::span<const i16> decoded;
    const memory::PhysicalMemory& physical;
    const u32 width, stride;
    const u64 last;
    const u8* const whole;
};

i16 between(i16 from, i16 to, f64 fraction) {
    return base::sat<i16>(from + (to - from) * fraction);
}

/// Plays the current buffer into `output` until one of the two ends; gives the number of samples written.
size_t play_buffer(DspVoice& voice, const memory::PhysicalMemory& physical, std::span<StereoSample> output) {
    const SampleSource source(voice, physical);
    const bool interpolates = voice.interpolation != VoiceInterpolation::Off;
    f64 fraction = voice.position_fraction;
    size_t count = 0;
    for (; count < output.size() && voice.samples_left > 0; ++count) {
        const u64 position = voice.samples_played();
        StereoSample sample = source[position];
        if (interpolates && fraction != 0) {
            const StereoSample next = source[position + 1];
            sample = {between(sample.left, next.left, fraction), between(sample.right, next.right, fraction)};
        }
        output[count] = sample;

        const f64 advance = fraction + voice.rate;
        const u32 step = std::min(base::sat<u32>(advance), voice.samples_left);
        // In this order a NaN, which only a saved state can bring, becomes 0 and the voice moves on.
        fraction = std::max(0.0, advance - step);
        voice.samples_left -= step;
    }
    voice.position_fraction = fraction;
    return count;
}

/// Skips buffers with nothing to play. An empty loop would be taken for ever, so it counts as no data.
bool find_samples(DspVoice& voice, const memory::PhysicalMemory& physical) {
    while (voice.samples_left == 0) {
        if (!take_next_buffer(voice, physical)) return false;
        if (voice.current->looping && voice.buffer_length == 0) return false;
    }
    return true;
}

/// Fills the voice's output and gives the number of samples that are not padding.
size_t render_voice(DspVoice& voice, const memory::PhysicalMemory& physical) {
    voice.frame_output = {};
    const bool seamless = std::exchange(voice.ended_at_frame_end, false) && !voice.queue.empty();
    if (voice.samples_left == 0 && !seamless) {
        // A voice that starts, or ran dry, spends this frame on fetching its buffer.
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
