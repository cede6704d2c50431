// Floats: 4x4 matrices, points through them, and a little in double precision. This processor's Thumb has no
// float instructions, so that variant exercises the compiler's software floats.
#include "workloads.h"

typedef struct {
    float x, y, z, w;
} Vector;

typedef struct {
    Vector rows[4];
} Matrix;

static Vector points[32];

static float random_float(u32* seed) {
    return (float)((i32)next_random(seed) >> 16) / 32768;
}

static Vector random_vector(u32* seed) {
    Vector v;
    v.x = random_float(seed);
    v.y = random_float(seed);
    v.z = random_float(seed);
    v.w = random_float(seed);
    return v;
}

static float dot(const Vector* a, const Vector* b) {
    return a->x * b->x + a->y * b->y + a->z * b->z + a->w * b->w;
}

static NOINLINE void transform(Vector* to, const Matrix* m, const Vector* from, u32 count) {
    for (; count > 0; --count, ++from)
        *to++ = (Vector){dot(&m->rows[0], from), dot(&m->rows[1], from), dot(&m->rows[2], from),
                         dot(&m->rows[3], from)};
}

static NOINLINE u32 project(const Vector* point) {
    const float depth = point->w < 0 ? 1 - point->w : 1 + point->w;
    const float x = point->x / depth;
    return x > -100 && x < 100 ? (u32)(i32)(x * 1000 + (double)point->y * 0.1) : 0;
}

u32 OWN(transforms)(u32 seed) {
    Matrix view, turn;
    for (u32 row = 0; row < 4; ++row) {
        view.rows[row] = random_vector(&seed);
        turn.rows[row] = random_vector(&seed);
    }
    for (u32 i = 0; i < COUNT_OF(points); ++i) points[i] = random_vector(&seed);
    for (u32 step = 0; step < 3; ++step) {
        transform(view.rows, &turn, view.rows, 4);
        transform(points, &view, points, COUNT_OF(points));
    }
    u32 sum = 0;
    for (u32 i = 0; i < COUNT_OF(points); ++i) sum = mix(sum, project(&points[i]));
    return sum;
}
