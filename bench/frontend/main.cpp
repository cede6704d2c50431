// What the front end takes of a frame's time by itself: the driver, and the sound of a title that is slow.
#include <cmath>

#include "support/playing.h"

using namespace frontend;

namespace {

void report(std::string_view name, u32 frames, const std::function<void()>& frame) {
    const auto start = std::chrono::steady_clock::now();
    for (u32 i = 0; i < frames; ++i) frame();
    const std::chrono::duration<f64, std::micro> each = (std::chrono::steady_clock::now() - start) / frames;
    fmt::print("{}: {:.1f} microseconds, {:.3f} % of a frame\n", name, each.count(),
               100 * each / frame_period);
}

void measure_driver() {
    Playing playing;
    playing.app.hooks = std::make_unique<AppHooks>();
    playing.app.audio.emplace();
    playing.boot("marks");
    playing.run_frames(10);
    report("a frame of a waiting title", 20000, [&] { playing.run_frames(1); });
    playing.open_window({800, 960});
    report("the same with both screens converted", 2000, [&] { playing.run_frames(1); });
}

void measure_sound(f64 speed) {
    constexpr platform::SoundFormat device{48000, 2};
    std::vector<core::StereoSample> samples(547);
    for (size_t i = 0; i < samples.size(); ++i) samples[i].left = static_cast<i16>(9000 * std::sin(0.08 * i));
    std::vector<f32> played(device.channels *
                            static_cast<size_t>(samples.size() / console_sample_rate / speed * device.rate));

    AudioOutput output;
    report(fmt::format("sound at {:.0f} % speed", 100 * speed), 5000, [&] {
        audio_push_samples(output, samples);
        output.queue->with([&](AudioQueue& queue) { read_frames(queue, device, played); });
    });
}

} // namespace

int main() {
    measure_driver();
    measure_sound(1);
    measure_sound(0.8);
}
