// Draws 30 pictures a second: a white square, 32 pixels wide, whose left edge is at x = 100 and x = 140 in
// turn, above a blue one that stands still.
#include "gpu.h"
#include "gpu_shader.h"

enum { SIDE = 32 };
// The placement takes uniforms 0 to 3, one for each row of a matrix, so the color follows at 4, as
// in draw_square's list.
enum { PLACEMENT = 0, COLOR = 4 };

static const u32 words[] = {TRANSFORM(OUTPUT(0), PLACEMENT, INPUT(0)),
                            MOVE(OUTPUT(1), UNIFORM(COLOR), TO_ALL), END};
static const u32 descriptors[] = {COMMON_DESCRIPTORS};
static const u32 outputs[] = {OUTPUT_POSITION, OUTPUT_COLOR};
static const GpuProgram program = {words,   descriptors,      COUNT_OF(words), COUNT_OF(descriptors),
                                   outputs, COUNT_OF(outputs)};

static const Vec4 corners[] = {{0, 0, 0, 1}, {SIDE, 0, 0, 1},    {SIDE, SIDE, 0, 1},
                               {0, 0, 0, 1}, {SIDE, SIDE, 0, 1}, {0, SIDE, 0, 1}};

static void draw_square(const Vec4* vertices, float x, float y, Vec4 color) {
    // The screen's memory lies on its side, so the first row makes clip x from a corner's y and
    // the second makes clip y from its x. With a width of 400, a left edge at x = 100 comes to 1 -
    // 200 / 400 = 0.5.
    const float down = -2.0f / SCREEN_HEIGHT, across = -2.0f / TOP_SCREEN_WIDTH;
    const Vec4 uniforms[] = {
        {0, down, 0, 1 + y * down}, {across, 0, 0, 1 + x * across}, {0, 0, 0, -0.5f}, {0, 0, 0, 1}, color};
    gpu_set_uniforms(PLACEMENT, uniforms, COUNT_OF(uniforms));
    gpu_draw_triangles(vertices, 1, NULL, COUNT_OF(corners));
}

int main(void) {
    gsp_start();
    RenderTarget top = create_render_target(SCREEN_TOP);
    // The GPU reads vertices from linear memory, so the constant corners are copied there once.
    const Vec4* const vertices = memcpy(allocate_linear(sizeof corners), corners, sizeof corners);
    gpu_set_program(&program);
    gpu_set_combiners(NULL, 0);
    gpu_set_depth_test(false);

    for (u32 picture = 0;; ++picture) {
        gpu_begin(&top);
        draw_square(vertices, picture % 2 ? 140 : 100, 80, (Vec4){1, 1, 1, 1});
        draw_square(vertices, 120, 140, (Vec4){0, 0, 1, 1});
        gpu_present(&top);
        // Each picture stays for two of the 60 refreshes a second.
        gsp_wait_vblank();
        gsp_wait_vblank();
    }
}
