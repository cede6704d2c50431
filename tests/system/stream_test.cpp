#include <doctest/doctest.h>

#include "core/console.h"
#include "support/sounds.h"
#include "support/titles.h"

using namespace core;

TEST_CASE("a tone that a title streams in small buffers sounds like one piece") {
    const auto system = boot_title("stream");
    std::vector<StereoSample> heard;
    StepOutcome outcome = StepOutcome::running;
    for (int frame = 0; frame < 1000 && outcome == StepOutcome::running; ++frame) {
        outcome = run_frame(*system);
        std::ranges::copy(take_samples(*system), std::back_inserter(heard));
    }
    REQUIRE(outcome == StepOutcome::exited);
    keep_sound("stream", heard, dsp_sample_rate);

    // Each tone lies between two silent frames.
    std::vector<std::span<const StereoSample>> tones;
    const std::vector<StereoSample> pause(dsp_frame_length);
    for (std::span<const StereoSample> rest = heard; !rest.empty();) {
        const auto start = std::ranges::find_if(rest, [](StereoSample sample) { return sample.left != 0; });
        rest = rest.subspan(start - rest.begin());
        const auto end = std::ranges::search(rest, pause).begin();
        if (!rest.empty()) tones.push_back(rest.first(end - rest.begin()));
        rest = rest.subspan(end - rest.begin());
    }
    REQUIRE(tones.size() == 18);
    for (size_t i = 0; i < tones.size(); i += 2) {
        const f64 hertz = std::array{32000, 22050, 44100}[i / 6] / 32.0;
        CHECK(amplitude_at(tones[i], dsp_sample_rate, hertz) == doctest::Approx(16000).epsilon(0.01));
        CHECK(std::ranges::equal(tones[i], tones[i + 1]));
    }
}
