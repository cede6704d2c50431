#include "shapes.h"

#include "geometry.h"
#include "gpu_shader.h"

typedef struct ShapeVertex {
    Vec4 position, color;
} Vertex;

enum { CIRCLE_STEPS = 32, DISC_STEPS = 16, GLOW_RINGS = 6 };

static const u32 words[] = {TRANSFORM(OUTPUT(0), 0, INPUT(0)), MOVE(OUTPUT(1), INPUT(1), TO_ALL), END};
static const u32 descriptors[] = {COMMON_DESCRIPTORS};
static const u32 outputs[] = {OUTPUT_POSITION, OUTPUT_COLOR};
static const GpuProgram program = {words,   descriptors,      COUNT_OF(words), COUNT_OF(descriptors),
                                   outputs, COUNT_OF(outputs)};

Shapes create_shapes(u32 triangles) {
    return (Shapes){.vertices = allocate_linear(3 * triangles * sizeof(Vertex)), .capacity = 3 * triangles};
}

static Vertex vertex(Point at, Vec4 color) {
    return (Vertex){{at.x, at.y, 0, 1}, color};
}

static void add_triangle(Shapes* shapes, Vertex a, Vertex b, Vertex c) {
    if (shapes->count == shapes->capacity) return;
    shapes->vertices[shapes->count++] = a;
    shapes->vertices[shapes->count++] = b;
    shapes->vertices[shapes->count++] = c;
}

/// Fills the area between the edges a-b and c-d, each of which has one colour.
static void add_band(Shapes* shapes, Point a, Point b, Vec4 first, Point c, Point d, Vec4 second) {
    add_triangle(shapes, vertex(a, first), vertex(b, first), vertex(d, second));
    add_triangle(shapes, vertex(a, first), vertex(d, second), vertex(c, second));
}

static Point on_ellipse(Point center, Point radii, float scale, float turns) {
    return (Point){center.x + scale * radii.x * cosine(turns), center.y - scale * radii.y * sine(turns)};
}

static Point on_circle(Point center, float radius, float turns) {
    return on_ellipse(center, (Point){1, 1}, radius, turns);
}

void add_gradient(Shapes* shapes, float top, float bottom, Vec4 top_color, Vec4 bottom_color) {
    add_band(shapes, (Point){0, top}, (Point){TOP_SCREEN_WIDTH, top}, top_color, (Point){0, bottom},
             (Point){TOP_SCREEN_WIDTH, bottom}, bottom_color);
}

void add_disc(Shapes* shapes, Point center, float radius, Vec4 color) {
    Point last = on_circle(center, radius, 0);
    for (u32 step = 1; step <= DISC_STEPS; ++step) {
        const Point next = on_circle(center, radius, (float)step / DISC_STEPS);
        add_triangle(shapes, vertex(center, color), vertex(last, color), vertex(next, color));
        last = next;
    }
}

static Vec4 faded(Vec4 color, float distance) {
    color.w *= (1 - distance * distance) * (1 - smooth_step(0, 1, distance));
    return color;
}

void add_glow(Shapes* shapes, Point center, Point radii, Vec4 color) {
    for (u32 ring = 0; ring < GLOW_RINGS; ++ring) {
        const float inner = (float)ring / GLOW_RINGS, outer = (float)(ring + 1) / GLOW_RINGS;
        for (u32 step = 0; step < CIRCLE_STEPS; ++step) {
            const float from = (float)step / CIRCLE_STEPS, to = (float)(step + 1) / CIRCLE_STEPS;
            add_band(shapes, on_ellipse(center, radii, inner, from), on_ellipse(center, radii, inner, to),
                     faded(color, inner), on_ellipse(center, radii, outer, from),
                     on_ellipse(center, radii, outer, to), faded(color, outer));
        }
    }
}

void add_line(Shapes* shapes, Point from, Point to, float width, Vec4 color) {
    const Vec4 across = normalized((Vec4){from.y - to.y, to.x - from.x, 0, 0});
    const float x = across.x * width / 2, y = across.y * width / 2;
    add_band(shapes, (Point){from.x - x, from.y - y}, (Point){from.x + x, from.y + y}, color,
             (Point){to.x - x, to.y - y}, (Point){to.x + x, to.y + y}, color);
    add_disc(shapes, from, width / 2, color);
    add_disc(shapes, to, width / 2, color);
}

void add_arc(Shapes* shapes, Point center, float radius, float from, float to, float width, Vec4 color) {
    const float inner = radius - width / 2, outer = radius + width / 2;
    const u32 steps = 1 + (u32)((to - from) * CIRCLE_STEPS);
    for (u32 step = 0; step < steps; ++step) {
        const float a = from + (to - from) * step / steps, b = from + (to - from) * (step + 1) / steps;
        add_band(shapes, on_circle(center, inner, a), on_circle(center, outer, a), color,
                 on_circle(center, inner, b), on_circle(center, outer, b), color);
    }
    add_disc(shapes, on_circle(center, radius, from), width / 2, color);
    add_disc(shapes, on_circle(center, radius, to), width / 2, color);
}

void draw_shapes(const Shapes* shapes, const RenderTarget* target) {
    const float width = target->screen == SCREEN_TOP ? TOP_SCREEN_WIDTH : BOTTOM_SCREEN_WIDTH;
    const Vec4 to_clip_space[] = {
        {0, -2.0f / SCREEN_HEIGHT, 0, 1}, {-2 / width, 0, 0, 1}, {0, 0, 0, -0.5f}, {0, 0, 0, 1}};
    gpu_set_program(&program);
    gpu_set_uniforms(0, to_clip_space, COUNT_OF(to_clip_space));
    gpu_set_texture(0, NULL, 0);
    gpu_set_texture(1, NULL, 0);
    gpu_set_combiners(NULL, 0);
    gpu_set_culling(CULL_NOTHING);
    gpu_set_depth_test(false);
    gpu_draw_triangles(shapes->vertices, sizeof(Vertex) / sizeof(Vec4), NULL, shapes->count);
}
