#include "geometry.h"

float sine(float turns) {
    // Fold the angle into the quarter turn either side of 0, where four terms of the series are enough.
    float part = turns - (float)(i32)(turns + (turns < 0 ? -0.5f : 0.5f));
    if (part > 0.25f) part = 0.5f - part;
    if (part < -0.25f) part = -0.5f - part;
    const float x = part * 6.2831853f, square = x * x;
    return x * (1 - square / 6 * (1 - square / 20 * (1 - square / 42)));
}

float cosine(float turns) {
    return sine(turns + 0.25f);
}

float square_root(float value) {
    __asm__("vsqrt.f32 %0, %0" : "+t"(value));
    return value;
}

float smooth_step(float from, float to, float value) {
    const float t = clamp((value - from) / (to - from), 0, 1);
    return t * t * (3 - 2 * t);
}

Vec4 color_vector(u32 color, float alpha) {
    return (Vec4){(color >> 16) / 255.0f, (color >> 8 & 0xFF) / 255.0f, (color & 0xFF) / 255.0f, alpha};
}

Vec4 normalized(Vec4 v) {
    const float scale = 1 / square_root(v.x * v.x + v.y * v.y + v.z * v.z + v.w * v.w);
    return (Vec4){v.x * scale, v.y * scale, v.z * scale, v.w * scale};
}

Vec4 rotation(float x, float y, float z, float turns) {
    const float scale = sine(turns / 2);
    return normalized((Vec4){x * scale, y * scale, z * scale, cosine(turns / 2)});
}

Vec4 combined(Vec4 a, Vec4 b) {
    return (Vec4){
        a.w * b.x + a.x * b.w + a.y * b.z - a.z * b.y,
        a.w * b.y - a.x * b.z + a.y * b.w + a.z * b.x,
        a.w * b.z + a.x * b.y - a.y * b.x + a.z * b.w,
        a.w * b.w - a.x * b.x - a.y * b.y - a.z * b.z,
    };
}

Vec4 rotated(Vec4 by, Vec4 point) {
    const Vec4 turned =
        combined(combined(by, (Vec4){point.x, point.y, point.z, 0}), (Vec4){-by.x, -by.y, -by.z, by.w});
    return (Vec4){turned.x, turned.y, turned.z, point.w};
}
