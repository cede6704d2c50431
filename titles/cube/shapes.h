// Flat shapes in a screen's own pixels, from its top left corner. They are collected into a list, which can
// be drawn any number of times; colours come from `color_vector`.
#pragma once

#include "gpu.h"

typedef struct {
    float x, y;
} Point;

typedef struct {
    struct ShapeVertex* vertices;
    u32 count, capacity; ///< set `count` to 0 to start afresh
} Shapes;

/// Has room for that many triangles, and leaves out what is added beyond them.
Shapes create_shapes(u32 triangles);

/// Over the whole width, from one colour at `top` to another at `bottom`.
void add_gradient(Shapes* shapes, float top, float bottom, Vec4 top_color, Vec4 bottom_color);

void add_disc(Shapes* shapes, Point center, float radius, Vec4 color);

/// An ellipse that fades away towards its rim.
void add_glow(Shapes* shapes, Point center, Point radii, Vec4 color);

/// Strokes with round ends. Angles are in turns, anticlockwise from the right.
void add_line(Shapes* shapes, Point from, Point to, float width, Vec4 color);
void add_arc(Shapes* shapes, Point center, float radius, float from, float to, float width, Vec4 color);

void draw_shapes(const Shapes* shapes, const RenderTarget* target);
