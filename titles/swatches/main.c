// Shows a texture of each of the 14 formats on the top screen: 16 by 8 texels, three pixels a texel, in rows
// of seven from the top left corner. Format n shows the bytes from 512 * n on of one stretch of noise.
#include "gpu.h"
#include "gpu_shader.h"

enum { FORMATS = 14, PER_ROW = 7, WIDTH = 16, HEIGHT = 8, ZOOM = 3, STRIDE = 4 * WIDTH * HEIGHT };
enum {
    REG_TEXTURES_ON = 0x080,
    REG_TEXTURE_SIZE = 0x082,
    REG_TEXTURE_ADDRESS = 0x085,
    REG_TEXTURE_FORMAT = 0x08E,
};

typedef struct {
    Vec4 position, texture_coordinates;
} Vertex;

// The last row of the matrix also makes the vertex opaque.
static const u32 words[] = {TRANSFORM(OUTPUT(0), 0, INPUT(0)), MOVE(OUTPUT(1), INPUT(1), TO_ALL),
                            MOVE(OUTPUT(2), UNIFORM(3), TO_ALL), END};
static const u32 descriptors[] = {COMMON_DESCRIPTORS};
static const u32 outputs[] = {OUTPUT_POSITION, OUTPUT_TEXTURE_COORDINATES, OUTPUT_COLOR};
static const GpuProgram program = {words,   descriptors,      COUNT_OF(words), COUNT_OF(descriptors),
                                   outputs, COUNT_OF(outputs)};

#define CORNER(x, y)                                                                                         \
    {                                                                                                        \
        {x, y, 0, 1}, {                                                                                      \
            x, 1 - y, 0, 0                                                                                   \
        }                                                                                                    \
    }
static const Vertex corners[] = {CORNER(0, 0), CORNER(1, 0), CORNER(1, 1),
                                 CORNER(0, 0), CORNER(1, 1), CORNER(0, 1)};

static void draw_swatch(const Vertex* vertices, u32 format, const u8* texels) {
    const float down = -2.0f * ZOOM * HEIGHT / SCREEN_HEIGHT,
                across = -2.0f * ZOOM * WIDTH / TOP_SCREEN_WIDTH;
    const Vec4 placement[] = {{0, down, 0, 1 + format / PER_ROW * down},
                              {across, 0, 0, 1 + format % PER_ROW * across},
                              {0, 0, 0, -0.5f},
                              {0, 0, 0, 1}};
    gpu_set_uniforms(0, placement, COUNT_OF(placement));
    gpu_write(REG_TEXTURE_ADDRESS, physical_address(texels) / 8);
    gpu_write(REG_TEXTURE_FORMAT, format);
    gpu_draw_triangles(vertices, sizeof(Vertex) / sizeof(Vec4), NULL, COUNT_OF(corners));
}

static const u8* create_noise(void) {
    u8* const bytes = allocate_linear(FORMATS * STRIDE);
    u32 state = 1;
    for (u32 i = 0; i < FORMATS * STRIDE; ++i) bytes[i] = (state = state * 1664525 + 1013904223) >> 24;
    return bytes;
}

int main(void) {
    gsp_start();
    RenderTarget top = create_render_target(SCREEN_TOP);
    const u8* const textures = create_noise();
    const Vertex* const vertices = memcpy(allocate_linear(sizeof corners), corners, sizeof corners);
    gpu_set_program(&program);
    gpu_set_combiners(&(CombinerStage){.operation = COMBINE_TAKE, .a = SOURCE_TEXTURE0}, 1);
    gpu_set_depth_test(false);
    gpu_write(REG_TEXTURES_ON, 1);
    gpu_write(REG_TEXTURE_SIZE, WIDTH << 16 | HEIGHT);

    for (;;) {
        gpu_begin(&top);
        for (u32 format = 0; format < FORMATS; ++format)
            draw_swatch(vertices, format, textures + format * STRIDE);
        gpu_present(&top);
        gsp_wait_vblank();
    }
}
