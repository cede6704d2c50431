// A game that stands still until it is played. Each press of A earns a coin, and the GPU draws the purse as a
// row of yellow squares on the top screen: 32 pixels wide, 40 apart, from (4, 4) on.
#include "gpu.h"
#include "gpu_shader.h"
#include "input.h"

enum { SIDE = 32, PITCH = 40, MAX_SHOWN = 10 };
enum { PLACEMENT = 0, COLOR = 4 };

/// The recipe puts it at 0x00200000, where cheats find it whatever the compiler does.
volatile u32 coins = 1;

static const u32 words[] = {TRANSFORM(OUTPUT(0), PLACEMENT, INPUT(0)),
                            MOVE(OUTPUT(1), UNIFORM(COLOR), TO_ALL), END};
static const u32 descriptors[] = {COMMON_DESCRIPTORS};
static const u32 outputs[] = {OUTPUT_POSITION, OUTPUT_COLOR};
static const GpuProgram program = {words,   descriptors,      COUNT_OF(words), COUNT_OF(descriptors),
                                   outputs, COUNT_OF(outputs)};

static const Vec4 corners[] = {{0, 0, 0, 1}, {SIDE, 0, 0, 1},    {SIDE, SIDE, 0, 1},
                               {0, 0, 0, 1}, {SIDE, SIDE, 0, 1}, {0, SIDE, 0, 1}};

static void draw_coin(const Vec4* vertices, u32 place) {
    const float down = -2.0f / SCREEN_HEIGHT, across = -2.0f / TOP_SCREEN_WIDTH;
    const Vec4 uniforms[] = {{0, down, 0, 1 + 4 * down},
                             {across, 0, 0, 1 + (4 + place * PITCH) * across},
                             {0, 0, 0, -0.5f},
                             {0, 0, 0, 1},
                             {1, 1, 0, 1}};
    gpu_set_uniforms(PLACEMENT, uniforms, COUNT_OF(uniforms));
    gpu_draw_triangles(vertices, 1, NULL, COUNT_OF(corners));
}

int main(void) {
    gsp_start();
    open_input();
    RenderTarget top = create_render_target(SCREEN_TOP);
    const Vec4* const vertices = memcpy(allocate_linear(sizeof corners), corners, sizeof corners);
    gpu_set_program(&program);
    gpu_set_combiners(NULL, 0);
    gpu_set_depth_test(false);

    for (bool was_held = false;; gsp_wait_vblank()) {
        const bool held = read_input().held & BUTTON_A;
        if (held && !was_held) ++coins;
        if (!held && was_held) print("%u coins\n", coins);
        was_held = held;

        gpu_begin(&top);
        for (u32 place = 0; place < coins && place < MAX_SHOWN; ++place) draw_coin(vertices, place);
        gpu_present(&top);
    }
}
