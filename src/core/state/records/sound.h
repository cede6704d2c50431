// The saved records of the sound processor and of the microphone.
#pragma once

#include "core/services/dsp/dsp_service.h"
#include "core/services/mic.h"
#include "core/state/records/terms.h"

namespace core {

namespace saved {
// Saves and loads the voices, the mixer and the microphone. These two terms are for arrays of
// signed 16-bit and 32-bit values. They can be called on a member directly, as `saved::sums(a,
// last_output)`, or handed to another term, as for `adpcm_history`.
inline constexpr auto samples = base::as::array(base::as::z16);
inline constexpr auto sums = base::as::array(base::as::z32);
} // namespace saved

template <class A, Like<SimpleFilter> T> void fields(A& a, T& filter) {
    auto& [on, b0, a1, last_output] = filter;
    a.flag(on);
    // Works in both directions because the flag comes first: a load has just read `on` when it is
    // tested here. For a filter that is off the record ends after the flag. Its two coefficients
    // are in the named fact "idle filters", but its last output is not saved.
    if (!on) return;
    a.z32(b0);
    a.z32(a1);
    saved::sums(a, last_output);
}

template <class A, Like<BiquadFilter> T> void fields(A& a, T& filter) {
    auto& [on, b0, b1, b2, a1_a2, inputs, outputs] = filter;
    a.flag(on);
    // As with the simple filter, a filter that is off ends here. The fact "idle filters" has its
    // five coefficients, where `a1_a2` appears as `a[0]` and `a[1]`. The past inputs and outputs
    // are saved only for a filter that is on.
    if (!on) return;
    saved::all(a, base::as::z32, b0, b1, b2);
    saved::sums(a, a1_a2);
    a.array(inputs, saved::sums);
    a.array(outputs, saved::sums);
}

template <class A, Like<QueuedBuffer> T> void fields(A& a, T& buffer) {
    auto& [address, length, format, stereo, looping, buffer_id, adpcm_history, from_queue, start_position,
           played] = buffer;
    a.u32(address);
    a.u32(length);
    a.tag(format, SampleFormat::Adpcm);
    a.flag(stereo);
    a.flag(looping);
    a.u16(buffer_id);
    // Optional, so that a buffer without a history of its own differs from one whose history is
    // all zeros.
    a.opt(adpcm_history, saved::samples);
    a.flag(from_queue);
    a.u32(start_position);
    a.flag(played);
}

template <class A, Like<StereoSample> T> void fields(A& a, T& sample) {
    auto& [left, right] = sample;
    a.z16(left);
    a.z16(right);
}

template <class A, Like<DspVoice> T> void fields(A& a, T& voice) {
    auto& [enabled, sync, rate, format, stereo, interpolation, simple_filter, biquad_filter, gains,
           previous_gains, adpcm_coefficients, adpcm_history, queue, current, samples_left, buffer_length,
           position_fraction, current_buffer_id, previous_buffer_id, buffer_changed, play_position,
           frame_output, ended_at_frame_end] = voice;
    a.flag(enabled);
    a.u16(sync);
    a.f64(rate);
    a.tag(format, SampleFormat::Adpcm);
    a.flag(stereo);
    a.tag(interpolation, VoiceInterpolation::Off);
    saved::all(a, base::as::record, simple_filter, biquad_filter);
    a.array(gains, saved::floats);
    // Each set of previous gains is optional by itself, so some may be missing while others are
    // there.
    a.array(previous_gains, base::as::opt(saved::floats));
    saved::all(a, saved::samples, adpcm_coefficients, adpcm_history);

    a.seq(queue);
    a.opt(current);
    // ADPCM that was decoded ahead, and what it was decoded from: here it is decoded as it plays.
    saved::nothing(a);
    // Each of the two calls writes a single zero byte. A load refuses any other count, because the
    // voice has no member that could take the values. Without these calls all later fields would
    // be read from the wrong place.
    saved::nothing(a);
    a.u32(samples_left);
    a.u32(buffer_length);
    a.f64(position_fraction);

    a.u16(current_buffer_id);
    a.u16(previous_buffer_id);
    a.flag(buffer_changed);
    a.u32(play_position);
    a.seq(frame_output);
    a.flag(ended_at_frame_end);
}

template <class A, Like<DspMixer> T> void fields(A& a, T& mixer) {
    auto& [volumes, aux_enabled, output, mix] = mixer;
    using AllSamples = std::array<i32, dsp_bus_count * dsp_bus_channels * dsp_frame_length>;
    saved::floats(a, volumes);
    a.array(aux_enabled, base::as::flag);
    a.tag(output, DspOutput::Stereo);
    // The format has the mix as one flat list, not as lists within lists, so the nested array is
    // viewed as a plain array of the same size. The samples follow each other as they lie in
    // memory. A change to the number of buses or channels or to the frame length changes the
    // list's length.
    saved::recast<AllSamples>(base::as::seq(base::as::z32))(a, mix);
}

template <class A, Like<DspState> T> void fields(A& a, T& dsp) {
    auto& [component_loaded, running, semaphore_event, listeners, semaphore_mask, semaphore_value, pipes,
           voices, mixer, unsaved_aac, unsaved_host_samples] = dsp;
    a.flag(component_loaded);
    a.flag(running);
    a.opt(semaphore_event, base::as::u32);
    a.seq(listeners, [](auto& each, auto& listener) {
        // Only the event is in the format. The fact "pipes" later goes through the same listeners
        // in the same order and adds the pipe of each, so it relies on the length read here.
        auto& [event, pipe_saved_apart] = listener;
        each.u32(event);
    });
    a.u32(semaphore_mask);
    a.u32(semaphore_value);
    a.array(pipes, base::as::bytes);
    // The voices must be read before the named facts: "idle filters" looks at each voice's `on`
    // flags to know which coefficients follow.
    a.seq(voices);
    fields(a, mixer);
}

template <class A, Like<MicSampling> T> void fields(A& a, T& sampling) {
    auto& [encoding, rate, offset, size, looped, position, next_sample] = sampling;
    a.byte(encoding);
    a.byte(rate);
    a.u32(offset);
    a.u32(size);
    a.flag(looped);
    a.u32(position);
    a.u64(next_sample);
}

template <class A, Like<MicState> T> void fields(A& a, T& mic) {
    auto& [shared_memory, shared_memory_size, sampling, gain, power, clamp, allowed_with_shell_closed,
           client_version, buffer_full_event] = mic;
    // Saved as the plain number, not through `saved::handle`, so no named fact has to correct it
    // after a load.
    a.opt(shared_memory, base::as::u32);
    a.u32(shared_memory_size);
    a.opt(sampling);
    a.byte(gain);
    saved::all(a, base::as::flag, power, clamp, allowed_with_shell_closed);
    a.u32(client_version);
    a.opt(buffer_full_event, base::as::u32);
}

} // namespace core
