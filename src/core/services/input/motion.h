// What the console's motion sensors read when the player tilts it. Roots, sines and cosines are taken in
// double precision and then cut, so that computers with different C libraries agree on every bit.
#pragma once

#include <array>

#include "base/types.h"

namespace core {

using Vector3 = std::array<f32, 3>;
/// w, x, y, z.
using Quaternion = std::array<f32, 4>;

/// The gyroscope's reading for one degree a second.
inline constexpr f32 gyroscope_steps_per_degree = 14.375f;

f32 vector_length(f32 x, f32 y);

/// The tilt's length is an angle in radians, and its direction the way the console leans.
Quaternion orientation_of_tilt(f32 x, f32 y);

/// Gravity as the console feels it; 512 is one g.
Vector3 accelerometer_reading(const Quaternion& orientation);

/// How fast the console turned about its own axes from one frame to the next.
Vector3 gyroscope_reading(const Quaternion& before, const Quaternion& now);

} // namespace core
