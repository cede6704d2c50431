#include <doctest/doctest.h>

#include "support/sounds.h"
#include "support/titles.h"

using namespace core;

TEST_CASE("three queued notes sound one after the other, and the title hears of each") {
    const auto system = boot_title("tone");
    REQUIRE(run_frames(*system, 120) == StepOutcome::exited);
    CHECK(printed_text(*system) == expected_text("tone"));

    const std::span<const StereoSample> heard = system->dsp.host_samples;
    keep_sound("tone", heard, dsp_sample_rate);

    // Each note begins on a zero.
    constexpr size_t note_length = 8182;
    const size_t start =
        std::ranges::find_if(heard, [](StereoSample s) { return s.left != 0; }) - heard.begin() - 1;
    REQUIRE(start + 3 * note_length <= heard.size());
    for (size_t note = 0; note < 3; ++note) {
        const auto samples = heard.subspan(start + note * note_length, note_length);
        const f64 hertz = 440 + 220.0 * note;
        CHECK(strongest_frequency(samples, dsp_sample_rate) == hertz);
        CHECK(amplitude_at(samples, dsp_sample_rate, hertz) == doctest::Approx(10000).epsilon(0.001));
        CHECK(std::ranges::all_of(samples, [](StereoSample s) { return s.right == s.left / 2; }));
    }
}

TEST_CASE("a tone has no gap while other threads draw and load under its lock") {
    const auto system = boot_title("band");
    REQUIRE(run_frames(*system, 300) == StepOutcome::running);
    const std::span<const StereoSample> heard = system->dsp.host_samples;
    keep_sound("band", heard, dsp_sample_rate);
    REQUIRE(heard.size() == 32768);

    constexpr size_t period = 80;
    for (size_t start = 0; start + period <= heard.size(); start += period) {
        const auto loudest = std::ranges::max(heard.subspan(start, period), {}, &StereoSample::left);
        REQUIRE(loudest.left == doctest::Approx(10000).epsilon(0.01));
    }
}
