// Angles, vectors and rotations. A rotation is a unit quaternion; angles are in turns.
#pragma once

#include "gpu.h"

float sine(float turns);
float cosine(float turns);
float square_root(float value);

static inline float clamp(float value, float low, float high) {
    return value < low ? low : value > high ? high : value;
}

/// 0 up to `from`, 1 from `to` on, and a gentle curve between them.
float smooth_step(float from, float to, float value);

/// The colour 0xRRGGBB as a vector.
Vec4 color_vector(u32 color, float alpha);

Vec4 normalized(Vec4 vector);

/// The rotation about an axis of length 1.
Vec4 rotation(float x, float y, float z, float turns);

/// The rotation that does `first` and then `second`.
Vec4 combined(Vec4 second, Vec4 first);

Vec4 rotated(Vec4 by, Vec4 point);
