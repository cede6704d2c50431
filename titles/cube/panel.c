#include "panel.h"

#include "cube.h"
#include "geometry.h"
#include "shapes.h"

/// Part of a letter, in pixels from its left end on the base line, upwards. A line joins (a, b) and (c, d);
/// an arc goes round (a, b) from the angle c to d.
typedef struct {
    enum { M, O, R, V, E, K } letter;
    float radius; ///< 0 for a line
    float a, b, c, d;
} Stroke;

// clang-format off
static const Stroke strokes[] = {
    {M,  0,  0,  0,  0, 20}, {M, 10, 10, 20, 0, 0.5f}, {M, 0, 20, 0, 20, 20},
    {M, 10, 30, 20,  0, 0.5f}, {M, 0, 40, 0, 40, 20},
    {O, 15, 15, 15,  0, 1},
    {R,  0,  0,  0,  0, 15}, {R, 15, 15, 15, 0.22f, 0.5f},
    {V,  0,  0, 30, 13, 0}, {V, 0, 13, 0, 26, 30},
    {E, 15, 15, 15,  0, 0.87f}, {E, 0, 0, 15, 30, 15},
    {K,  0,  0,  0,  0, 45}, {K, 0, 0, 11, 20, 30}, {K, 0, 7, 17.5f, 22, 0},
};
// clang-format on

static const float letter_starts[] = {48, 99, 140, 169, 204, 246};
static const float base_line = 118, stroke_width = 5.5f;
static const float lamp_row = 164, lamp_spacing = 30;

static Shapes lettering, lamps;

static void add_stroke(const Stroke* stroke, Vec4 color) {
    const float left = letter_starts[stroke->letter];
    const Point first = {left + stroke->a, base_line - stroke->b};
    if (stroke->radius != 0)
        add_arc(&lettering, first, stroke->radius, stroke->c, stroke->d, stroke_width, color);
    else
        add_line(&lettering, first, (Point){left + stroke->c, base_line - stroke->d}, stroke_width, color);
}

void create_panel(RenderTarget* target) {
    lettering = create_shapes(1024);
    lamps = create_shapes(128);
    add_gradient(&lettering, 0, SCREEN_HEIGHT, color_vector(0x1B1F42, 1), color_vector(0x0D0F24, 1));
    for (u32 i = 0; i < COUNT_OF(strokes); ++i) add_stroke(&strokes[i], color_vector(0xFFF6E4, 1));
    gpu_begin(target);
    draw_shapes(&lettering, target);
    gpu_keep_as_background(target);
}

void draw_panel(const RenderTarget* target, Vec4 attitude) {
    lamps.count = 0;
    for (u32 face = 0; face < FACE_COUNT; ++face) {
        const float shown = smooth_step(-0.1f, 0.8f, face_towards_eye(face, attitude));
        const Point center = {BOTTOM_SCREEN_WIDTH / 2 + lamp_spacing * (face - (FACE_COUNT - 1) / 2.0f),
                              lamp_row};
        add_disc(&lamps, center, 4 + 5 * shown, color_vector(face_colors[face], 0.55f + 0.45f * shown));
    }
    draw_shapes(&lamps, target);
}
