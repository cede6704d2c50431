// Listening, for tests and for people.
#pragma once

#include <span>
#include <string_view>

#include "core/stereo_sample.h"

/// The amplitude of the sine of that frequency in the left channel.
f64 amplitude_at(std::span<const core::StereoSample> samples, f64 sample_rate, f64 hertz);

/// The peak of the left channel's spectrum, searched up to 2,000 Hz in steps of 4.
f64 strongest_frequency(std::span<const core::StereoSample> samples, f64 sample_rate);

/// Keeps the sound as "<name>.wav", where `keep_file` puts it.
void keep_sound(std::string_view name, std::span<const core::StereoSample> samples, f64 sample_rate);
