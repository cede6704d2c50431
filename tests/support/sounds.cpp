/*
 * Measures how strong single frequencies are in a sound, and writes sounds out as WAV files. The
 * search for a peak runs the full measurement once per step.
 */
#include "support/sounds.h"

#include <complex>
#include <numbers>

#include <fmt/format.h>

#include "base/bytes.h"
#include "support/pictures.h"

using namespace core;

f64 amplitude_at(std::span<const StereoSample> samples, f64 sample_rate, f64 hertz) {
    const auto turn = std::polar(1.0, 2 * std::numbers::pi * hertz / sample_rate);
    std::complex<f64> sum;
    // Horner's rule: the running sum turns by one step per sample, so no sine is computed in the
    // loop.
    for (const StereoSample& sample : samples) sum = sum * turn + static_cast<f64>(sample.left);
    // A sine of amplitude A sums to about A * n / 2, hence the 2.
    return 2 * std::abs(sum) / static_cast<f64>(samples.size());
}

f64 strongest_frequency(std::span<const StereoSample> samples, f64 sample_rate) {
    // Equal amplitudes leave the higher frequency, so silence gives 2000.
    std::pair<f64, f64> peak;
    for (int hertz = 4; hertz <= 2000; hertz += 4)
        peak = std::max<std::pair<f64, f64>>(peak, {amplitude_at(samples, sample_rate, hertz), hertz});
    return peak.second;
}

void keep_sound(std::string_view name, std::span<const StereoSample> samples, f64 sample_rate) {
    keep_file(fmt::format("{}.wav", name), [&] {
        const auto rate = static_cast<u32>(sample_rate), size = static_cast<u32>(samples.size_bytes());
        std::vector<u8> wav;
        const auto tag = [&](std::string_view text) { wav.insert(wav.end(), text.begin(), text.end()); };
        tag("RIFF");
        // Counts the bytes after this field: 4 + 24 + 8 of headers, then the samples.
        base::append(wav, 36 + size);
        tag("WAVEfmt ");
        base::append(wav,
                     std::array<u32, 5>{16, 0x00020001, rate, 4 * rate, 0x00100004}); // PCM, 2 times 16 bits
        tag("data");
        base::append(wav, size);
        for (const StereoSample& sample : samples) base::append(wav, sample);
        return wav;
    });
}
