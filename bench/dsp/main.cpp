// What an audio frame with 24 busy voices costs, as a share of the time for which it plays.
#include <algorithm>
#include <chrono>
#include <random>

#include <fmt/format.h>

#include "support/sound_memory.h"

using namespace core;

namespace {

constexpr u32 buffer_length = 14 * 2000;
constexpr int frames = 4000;

/// Starts voices of every format, at rates that need interpolation.
void start_voices(SoundMemory& sound) {
    constexpr u16 formats[] = {SoundMemory::adpcm, SoundMemory::pcm16 | SoundMemory::stereo,
                               SoundMemory::pcm8};
    std::vector<u32> noise(buffer_length);
    std::ranges::generate(noise, std::mt19937());
    for (u32 voice = 0; voice < dsp_voice_count; ++voice) {
        sound.start(voice, formats[voice % std::size(formats)]);
        sound.set<f32>(voice, 18, 52, {0.61f + 0.07f * static_cast<f32>(voice)});
        sound.queue(voice, 1, sound.upload(noise), buffer_length, true);
    }
}

/// Turns on both filters, and gives all twelve channels new gains.
void add_everything(SoundMemory& sound, f32 gain) {
    for (u32 voice = 0; voice < dsp_voice_count; ++voice) {
        sound.set<u16>(voice, 22, 58, {3});
        for (u32 bus = 0; bus < dsp_bus_count; ++bus)
            sound.set<f32>(voice, 25 + bus, 4 + 16 * bus, {gain, gain, gain, gain});
    }
    sound.set_mixer(24, 8, 1.0f);
    sound.set_mixer(25, 12, 1.0f);
    sound.set_mixer<u16>(8, 40, 1);
    sound.set_mixer<u16>(9, 42, 1);
}

f64 share_of_one_core(bool everything) {
    SoundMemory sound;
    start_voices(sound);
    std::chrono::duration<f64> spent{};
    for (int frame = 0; frame < frames; ++frame) {
        if (everything) add_everything(sound, frame % 2 ? 0.01f : 0.02f);
        const auto start = std::chrono::steady_clock::now();
        sound.frame();
        spent += std::chrono::steady_clock::now() - start;
    }
    return spent.count() / (frames * dsp_frame_length / dsp_sample_rate);
}

} // namespace

int main() {
    fmt::print("24 voices, resampled, in stereo:             {:.1f} % of one core\n",
               100 * share_of_one_core(false));
    fmt::print("the same with both filters, 12 gliding gains: {:.1f} % of one core\n",
               100 * share_of_one_core(true));
}
