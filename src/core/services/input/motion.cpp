#include "core/services/input/motion.h"

#include <cmath>

namespace core {

namespace {

constexpr f32 one_g = 512;

/// From a quaternion's change in one frame to degrees a second: 2 * 60 * 180 / pi. Recordings depend on this
/// very float, which is not the one nearest to the quotient.
constexpr f32 change_to_degrees_per_second = 6875.4931640625f;

Quaternion multiply(const Quaternion& a, const Quaternion& b) {
    return {a[0] * b[0] - a[1] * b[1] - a[2] * b[2] - a[3] * b[3],
            a[0] * b[1] + a[1] * b[0] + a[2] * b[3] - a[3] * b[2],
            a[0] * b[2] - a[1] * b[3] + a[2] * b[0] + a[3] * b[1],
            a[0] * b[3] + a[1] * b[2] - a[2] * b[1] + a[3] * b[0]};
}

Quaternion conjugate(const Quaternion& q) {
    return {q[0], -q[1], -q[2], -q[3]};
}

Vector3 scaled_vector_part(const Quaternion& q, f32 factor) {
    return {q[1] * factor, q[2] * factor, q[3] * factor};
}

} // namespace

f32 vector_length(f32 x, f32 y) {
    return static_cast<f32>(std::sqrt(f64{x} * x + f64{y} * y));
}

Quaternion orientation_of_tilt(f32 x, f32 y) {
    const f32 angle = vector_length(x, y);
    if (!(angle > 0)) return {1, 0, 0, 0};
    const auto sine = static_cast<f32>(std::sin(angle / 2.0)),
               cosine = static_cast<f32>(std::cos(angle / 2.0));
    return {cosine, -sine * y / angle, 0, sine * x / angle};
}

Vector3 accelerometer_reading(const Quaternion& orientation) {
    // A tilt never turns the console about its y axis.
    const f32 w = orientation[0], x = orientation[1], z = orientation[3];
    return {one_g * (-2 * w * z), one_g * (x * x + z * z - w * w), one_g * (2 * w * x)};
}

Vector3 gyroscope_reading(const Quaternion& before, const Quaternion& now) {
    const Quaternion change = {now[0] - before[0], now[1] - before[1], now[2] - before[2],
                               now[3] - before[3]};
    const auto [x, y, z] = scaled_vector_part(multiply(change, conjugate(now)), change_to_degrees_per_second);
    const Quaternion in_own_axes = multiply(multiply(conjugate(now), {0, x, y, z}), now);
    return scaled_vector_part(in_own_axes, gyroscope_steps_per_degree);
}

} // namespace core
