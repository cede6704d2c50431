// Drawing with the GPU. These calls add register writes to one command list, and `gpu_submit` runs it; what
// they set holds until it is set again. Needs `gsp_start`.
#pragma once

#include "gsp.h"

typedef struct {
    float x, y, z, w;
} Vec4;

void gpu_write(u32 id, u32 value);
void gpu_submit(void);

/// What one screen is drawn into: twice its size both ways, for smooth edges, and two framebuffers to show in
/// turn. Clip space is the framebuffer's: x runs up the screen, y to the left, and z from -w (near) to 0.
typedef struct {
    Screen screen;
    u32 width, height;
    void *color, *depth;
    void* background; ///< null: black
    void* framebuffers[2];
    u32 frames;
} RenderTarget;

RenderTarget create_render_target(Screen screen);

/// Clears the target to its background and makes it the one that is drawn into.
void gpu_begin(const RenderTarget* target);

/// Submits, and makes the result the target's background: what never changes need not be drawn again.
void gpu_keep_as_background(RenderTarget* target);

/// Submits, and shows the result from the next vertical blank on.
void gpu_present(RenderTarget* target);

/// A vertex program; gpu_shader.h helps to write one.
typedef struct {
    const u32 *words, *descriptors;
    u32 word_count, descriptor_count;

    /// What each output register from o0 on carries.
    const u32* outputs;
    u32 output_count;
} GpuProgram;

enum {
    OUTPUT_POSITION = 0x03020100,
    OUTPUT_QUATERNION = 0x07060504,
    OUTPUT_COLOR = 0x0B0A0908,
    OUTPUT_TEXTURE_COORDINATES = 0x0F0E0D0C, ///< x and y for unit 0, z and w for unit 1
    OUTPUT_VIEW = 0x1F141312,
};

void gpu_set_program(const GpuProgram* program);
void gpu_set_uniforms(u32 first, const Vec4* values, u32 count);

/// A vertex is `attributes` vectors, for v0 and those after it. With `indices`, which lie behind the vertices
/// in the same memory, `count` is theirs.
void gpu_draw_triangles(const void* vertices, u32 attributes, const u16* indices, u32 count);

typedef enum { CULL_NOTHING, CULL_ANTICLOCKWISE, CULL_CLOCKWISE } Culling;

void gpu_set_culling(Culling culling);
void gpu_set_depth_test(bool on);

/// Square, with tiled 0xRRGGBBAA texels. It is filtered and repeats; null switches unit 0 or 1 off.
void gpu_set_texture(u32 unit, const void* texels, u32 size);

typedef enum {
    SOURCE_VERTEX,
    SOURCE_DIFFUSE,
    SOURCE_SPECULAR,
    SOURCE_TEXTURE0,
    SOURCE_TEXTURE1,
    SOURCE_PREVIOUS = 15,
} CombinerSource;

/// a; a * b; a * c + b * (1 - c), with c's alpha; a * b + c.
typedef enum { COMBINE_TAKE, COMBINE_MULTIPLY, COMBINE_MIX = 4, COMBINE_MULTIPLY_ADD = 8 } CombinerOperation;

typedef struct {
    CombinerOperation operation;
    CombinerSource a, b, c;
} CombinerStage;

/// Up to six stages make a fragment's colour. Its alpha is the vertex's, and blends it into the target.
void gpu_set_combiners(const CombinerStage* stages, u32 count);

/// Colours are 0xRRGGBB; the direction leads towards the light, in the eye's space.
typedef struct {
    Vec4 direction;
    u32 diffuse, specular;
} Light;

/// Texture unit 1 tilts the surface, as a normal map.
void gpu_set_lights(const Light* lights, u32 count, u32 ambient);

/// The cosine between the normal and the half-way vector is squared so many times.
void gpu_set_highlight(u32 squarings);
