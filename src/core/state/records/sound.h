// The saved records of the sound processor and of the microphone.
#pragma once

#include "core/services/dsp/dsp_service.h"
#include "core/services/mic.h"
#include "core/state/records/terms.h"

namespace core {

namespace saved {
inline constexpr auto samples = base::as::array(base::as::z16);
inline constexpr auto sums = base::as::array(base::as::z32);
/// The format has no place for the pipe: an event stands there as often as its pipe's number says.
inline constexpr auto listeners = []<class A>(A& a, auto& all) {
    std::vector<ObjectId> events;
    for (const DspListener& listener : all) events.insert(events.end(), listener.pipe, listener.event);
    a.seq(events, base::as::u32);
    if constexpr (A::reads) {
        for (const ObjectId event : events) {
            if (all.empty() || all.back().event != event) all.push_back({event, 0});
            ++all.back().pipe;
        }
    }
};
/// One that is off has no place.
inline constexpr auto filter = [](auto& a, auto& value) {
    a.flag(value.on);
    if (value.on) fields(a, value);
};
} // namespace saved

template <class A, Like<SimpleFilter> T> void fields(A& a, T& filter) {
    a.z32(filter.b0);
    a.z32(filter.a1);
    saved::sums(a, filter.last_output);
}

template <class A, Like<BiquadFilter> T> void fields(A& a, T& filter) {
    saved::all(a, base::as::z32, filter.b0, filter.b1, filter.b2);
    saved::sums(a, filter.a);
    a.array(filter.inputs, saved::sums);
    a.array(filter.outputs, saved::sums);
}

template <class A, Like<QueuedBuffer> T> void fields(A& a, T& buffer) {
    a.u32(buffer.address);
    a.u32(buffer.length);
    a.tag(buffer.format, SampleFormat::Adpcm);
    a.flag(buffer.stereo);
    a.flag(buffer.looping);
    a.u16(buffer.buffer_id);
    a.opt(buffer.adpcm_history, saved::samples);
    a.flag(buffer.from_queue);
    a.u32(buffer.start_position);
    a.flag(buffer.played);
}

/// Earlier programs decoded an ADPCM buffer whole when it started, and saved that with the voice.
struct SavedAdpcm {
    struct Source {
        std::vector<u8> encoded;
        u64 sample_count = 0;
        AdpcmCoefficients coefficients{};
        AdpcmHistory history_before{}, history_after{};
    };

    std::vector<i16> decoded;
    std::optional<Source> source;

    /// The history after so many samples.
    AdpcmHistory history_at(size_t position) const {
        const auto sample = [&](size_t ago) {
            return position >= ago ? decoded[position - ago] : source->history_before[ago - position - 1];
        };
        return {sample(1), sample(2)};
    }
};

template <class A, Like<SavedAdpcm::Source> T> void fields(A& a, T& source) {
    a.bytes(source.encoded);
    a.u64(source.sample_count);
    saved::all(a, saved::samples, source.coefficients, source.history_before, source.history_after);
}

template <class A, Like<SavedAdpcm> T> void fields(A& a, T& adpcm) {
    a.seq(adpcm.decoded, base::as::z16);
    a.opt(adpcm.source);
}

template <class A, Like<StereoSample> T> void fields(A& a, T& sample) {
    a.z16(sample.left);
    a.z16(sample.right);
}

template <class A, Like<DspVoice> T> void fields(A& a, T& voice) {
    a.flag(voice.enabled);
    a.u16(voice.sync);
    a.f64(voice.rate);
    a.tag(voice.format, SampleFormat::Adpcm);
    a.flag(voice.stereo);
    a.tag(voice.interpolation, VoiceInterpolation::Off);
    saved::all(a, saved::filter, voice.simple_filter, voice.biquad_filter);
    a.array(voice.gains, saved::floats);
    a.array(voice.previous_gains, base::as::opt(saved::floats));
    saved::all(a, saved::samples, voice.adpcm_coefficients, voice.adpcm_history);

    a.seq(voice.queue);
    a.opt(voice.current);
    SavedAdpcm adpcm;
    fields(a, adpcm);
    a.u32(voice.samples_left);
    a.u32(voice.buffer_length);
    a.f64(voice.position_fraction);

    a.u16(voice.current_buffer_id);
    a.u16(voice.previous_buffer_id);
    a.flag(voice.buffer_changed);
    a.u32(voice.play_position);
    a.seq(voice.frame_output);
    a.flag(voice.ended_at_frame_end);

    if constexpr (A::reads) {
        const size_t played = voice.samples_played();
        if (adpcm.source && played <= adpcm.decoded.size()) voice.adpcm_history = adpcm.history_at(played);
    }
}

template <class A, Like<DspMixer> T> void fields(A& a, T& mixer) {
    using AllSamples = std::array<i32, dsp_bus_count * dsp_bus_channels * dsp_frame_length>;
    saved::floats(a, mixer.volumes);
    a.array(mixer.aux_enabled, base::as::flag);
    a.tag(mixer.output, DspOutput::Stereo);
    saved::recast<AllSamples>(base::as::seq(base::as::z32))(a, mixer.mix);
}

template <class A, Like<DspState> T> void fields(A& a, T& dsp) {
    a.flag(dsp.component_loaded);
    a.flag(dsp.running);
    a.opt(dsp.semaphore_event, base::as::u32);
    saved::listeners(a, dsp.listeners);
    a.u32(dsp.semaphore_mask);
    a.u32(dsp.semaphore_value);
    a.array(dsp.pipes, base::as::bytes);
    a.seq(dsp.voices);
    fields(a, dsp.mixer);
}

template <class A, Like<MicSampling> T> void fields(A& a, T& sampling) {
    a.byte(sampling.encoding);
    a.byte(sampling.rate);
    a.u32(sampling.offset);
    a.u32(sampling.size);
    a.flag(sampling.looped);
    a.u32(sampling.position);
    a.u64(sampling.next_sample);
}

template <class A, Like<MicState> T> void fields(A& a, T& mic) {
    a.opt(mic.shared_memory, base::as::u32);
    a.u32(mic.shared_memory_size);
    a.opt(mic.sampling);
    a.byte(mic.gain);
    saved::all(a, base::as::flag, mic.power, mic.clamp, mic.allowed_with_shell_closed);
    a.u32(mic.client_version);
    a.opt(mic.buffer_full_event, base::as::u32);
}

} // namespace core
