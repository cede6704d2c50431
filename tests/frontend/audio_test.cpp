/*
 * Plays the audio output without a sound card: the test pushes a sine as the console would, reads
 * frames as the device would, and measures what comes out. Pushed sound goes through the time
 * stretcher into a locked queue, from which the reading side takes it. How fast sound is pushed
 * against how fast it is read sets the console's speed, so slowness, hitches and a backlog can be
 * made at will and without real time passing.
 */
#include <doctest/doctest.h>

#include <algorithm>
#include <numbers>

#include "base/sat.h"
#include "frontend/audio/output.h"
#include "support/sounds.h"

using namespace core;
using namespace frontend;

namespace {

constexpr u32 device_rate = 48000, samples_a_frame = 547;
constexpr f64 pitch = 440, amplitude = 16000;

/// An output whose device is the test.
struct Speaker {
    // The phase goes on from `pushed`, so one push joins the next without a step. The right side
    // is a constant 1024, which is 1/32 of full scale and makes volumes and fades easy to check.
    void push_sine(u32 count) {
        std::vector<StereoSample> samples;
        while (count-- > 0) {
            const f64 angle = 2 * std::numbers::pi * pitch * pushed++ / console_sample_rate;
            samples.push_back({static_cast<i16>(amplitude * std::sin(angle)), 1024});
        }
        audio_push_samples(output, samples);
    }

    std::vector<f32> play(size_t frames, u32 channels = 2) {
        // Filled with 9, far outside the range of sound, so that a sample left unwritten would
        // stand out.
        std::vector<f32> samples(frames * channels, 9);
        output.queue->with([&](AudioQueue& locked) {
            read_frames(locked, {device_rate, channels, extra_delay}, samples);
        });
        return samples;
    }

    /// What the device plays in so many seconds of a console at that speed.
    std::vector<StereoSample> listen(f64 speed, u32 seconds = 8) {
        constexpr size_t buffer = 1024;
        std::vector<StereoSample> heard;
        const u32 ahead = pushed;
        while (heard.size() < seconds * device_rate) {
            // Pushes whole frames until the console's time has caught up with the device's. At
            // speed 0.7, 48000 frames heard call for 0.7 seconds of sound. What was pushed earlier
            // is not counted, so it remains a backlog.
            while ((pushed - ahead) / console_sample_rate < speed * heard.size() / device_rate)
                push_sine(samples_a_frame);
            const auto samples = play(buffer);
            for (size_t i = 0; i < buffer; ++i) heard.push_back({base::sat<i16>(samples[2 * i] * 32768)});
        }
        return heard;
    }

    // A copy made under the lock, to be read at leisure.
    AudioQueue queue() const { return output.queue->with(std::identity{}); }

    AudioOutput output;
    f32 extra_delay = 0;
    u32 pushed = 0;
};

} // namespace

TEST_CASE("a slow console sounds clean, at its own pitch, and so does sound that catches up") {
    struct Case {
        f64 speed;
        u32 ahead = 0;
        f32 extra_delay = 0;
        size_t most_left = 5200;
    };
    for (const Case& each :
         {Case{1}, {0.95}, {0.8}, {0.7}, {0.7, 0, 0.064f}, {1, 12000}, {1, 12000, 0.064f, 3100}}) {
        CAPTURE(each.speed);
        CAPTURE(each.extra_delay);
        Speaker speaker;
        speaker.extra_delay = each.extra_delay;
        speaker.push_sine(each.ahead);
        const auto all = speaker.listen(each.speed);
        keep_sound(fmt::format("sine_at_{}_{}_ahead", each.speed, each.ahead), all, device_rate);
        CHECK(audio_take_underruns(speaker.output) == 0);
        // A backlog of 12000 has to be worked off to fewer than this.
        CHECK(speaker.queue().size() < each.most_left);
        CHECK(speaker.output.stretcher.input.size() < 2000);

        // The first quarter of a second is left out, as the sound waits and fades in there.
        const auto heard = std::span(all).subspan(device_rate / 4);
        // A quarter of a second tells frequencies apart by about 4 Hz, hence the tolerance.
        CHECK(std::abs(strongest_frequency(heard.last(device_rate / 4), device_rate) - pitch) <= 4);

        // A gap would be a period without its peak, a click a step that the sine cannot make.
        constexpr size_t period = device_rate / 400;
        // The windows are 48000 / 400 = 120 frames long and a wave at 440 Hz takes about 109, so
        // each window must hold a peak.
        int lowest_peak = amplitude, largest_step = 0;
        for (size_t i = 0; i + period < heard.size(); i += period)
            lowest_peak = std::min<int>(
                lowest_peak, std::ranges::max(heard.subspan(i, period), {}, &StereoSample::left).left);
        for (size_t i = 1; i < heard.size(); ++i)
            largest_step = std::max(largest_step, std::abs(heard[i].left - heard[i - 1].left));
        CHECK(lowest_peak > 0.98 * amplitude);
        // The steepest step of the sine is 16000 * 2 * pi * 440 / 48000, about 921. With the 2%
        // allowed, the limit is about 940.
        CHECK(largest_step < 1.02 * amplitude * 2 * std::numbers::pi * pitch / device_rate);
    }
}

TEST_CASE_FIXTURE(Speaker, "behind a sound server only the first of several hitches breaks the sound") {
    extra_delay = 0.064f;
    for (int hitch = 0; hitch < 6; ++hitch) {
        listen(1, 2);
        constexpr u32 late_frames = 5;
        // The device plays 5 * 48000 / 60 = 4000 frames while nothing is pushed. The five late
        // console frames then come at once.
        play(late_frames * device_rate / 60);
        for (u32 frame = 0; frame < late_frames; ++frame) push_sine(samples_a_frame);
    }
    // After the first underrun the output must hold enough in store for the other five hitches.
    CHECK(audio_take_underruns(output) == 1);
}

TEST_CASE("without stretching the sound passes unchanged, after it has faded in") {
    TimeStretcher stretcher;
    std::vector<StereoFrame> input, output;
    for (u32 i = 0; i < 3000; ++i) {
        // Values that jump about, so that a shift by a single frame would be seen as an error.
        input.push_back({static_cast<f32>(i * 7919 % 101) / 101, -0.5f});
        stretcher.input.push_back(input.back());
        if (i % samples_a_frame == 0) stretch(stretcher, output);
    }
    // The last call comes at i = 2735 with 2736 frames put in. Nine blocks of 256 come out, 2304
    // frames, and the rest stays behind.
    REQUIRE(output.size() == 9 * 256);
    CHECK(output[0].right == 0);
    f32 error = 0;
    // The first block is skipped because it is the fade-in.
    for (size_t i = 256; i < output.size(); ++i)
        error = std::max(error, std::abs(output[i].left - input[i].left));
    CHECK(error < 1e-6f);

    // An empty store sets the strongest stretch at once. At half of 4096 the ratio must come back
    // to exactly 1, not just near it.
    steer_ratio(stretcher, 0, 4096);
    CHECK(stretcher.ratio == 1.2);
    for (int i = 0; i < 24; ++i) steer_ratio(stretcher, 2048, 4096);
    CHECK(stretcher.ratio == 1);
}

TEST_CASE_FIXTURE(Speaker, "the device waits for enough sound, and fades out when there is none") {
    output.volume = 0.5f;
    push_sine(1100);
    // 1100 samples are too few to start with; the 600 that follow are enough.
    CHECK(play(1) == std::vector<f32>{0, 0});
    push_sine(600);
    play(1500);
    const auto surround = play(1, 6), mono = play(1, 1);
    // 1024 / 32768 is 1/32, and the volume halves it.
    CHECK(surround[1] == doctest::Approx(1.0 / 64));
    CHECK(std::ranges::count(surround, 0) == 4);
    CHECK(mono[0] == 0.5f * (queue().last.left + queue().last.right));

    const auto dry = play(2500);
    // The right side is compared with its value one frame before: once dry, the sound shrinks by
    // 0.5% a frame and does not drop to 0.
    CHECK(dry.back() == dry[dry.size() - 3] * 0.995f);
    CHECK(dry.back() > 0);
    CHECK(audio_take_underruns(output) == 1);
    // Taking the count also resets it.
    CHECK(audio_take_underruns(output) == 0);

    audio_clear(output);
    // 1700 samples were enough at the start, but after an underrun even 3000 are not.
    push_sine(3000);
    play(1);
    CHECK(queue().waiting);
    push_sine(2000);
    play(1);
    CHECK_FALSE(queue().waiting);

    // Sound that comes back in the middle of a wave rises from nothing, too.
    const auto back = play(400);
    // The first frame is measured against silence.
    f32 largest_step = std::abs(back[0]);
    for (size_t i = 2; i < back.size(); i += 2)
        largest_step = std::max(largest_step, std::abs(back[i] - back[i - 2]));
    CHECK(largest_step < 0.02f);

    push_sine(20000);
    // The queue is capped, so a flood of sound cannot add endless delay.
    CHECK(queue().size() == 4096);
}
