// The sample title: a cube turns on the top screen, and the bottom screen shows which faces are in view.
// A face chimes as it comes to the front; play.h says what the player can do.
#include "chimes.h"
#include "cube.h"
#include "geometry.h"
#include "panel.h"
#include "play.h"
#include "shapes.h"

enum { FRAMES_PER_TURN = 600 };

static void create_backdrop(RenderTarget* target) {
    Shapes backdrop = create_shapes(1024);
    add_gradient(&backdrop, 0, SCREEN_HEIGHT, color_vector(0x0D0F24, 1), color_vector(0x1B1F42, 1));
    add_glow(&backdrop, (Point){200, 110}, (Point){260, 190}, color_vector(0x4A55B0, 0.6f));
    add_glow(&backdrop, (Point){200, 196}, (Point){190, 34}, color_vector(0x8C96F0, 0.3f));
    gpu_begin(target);
    draw_shapes(&backdrop, target);
    gpu_keep_as_background(target);
}

static Vec4 attitude_at(float turns) {
    const Vec4 spin = rotation(0, 1, 0, turns), tumble = rotation(1, 0, 0, 0.055f + 0.03f * sine(2 * turns));
    return combined(rotation(0, 0, 1, 0.03f * cosine(turns)), combined(tumble, spin));
}

static void chime_for_front_face(Vec4 attitude) {
    static u32 front = FACE_COUNT;
    for (u32 face = 0; face < FACE_COUNT; ++face) {
        if (face == front || face_towards_eye(face, attitude) < 0.8f) continue;
        front = face;
        ring_chime(face, 0.55f);
    }
}

int main(void) {
    gsp_start();
    open_input();
    create_chimes();
    RenderTarget top = create_render_target(SCREEN_TOP), bottom = create_render_target(SCREEN_BOTTOM);
    create_backdrop(&top);
    create_cube();
    create_panel(&bottom);

    Play play = UNTOUCHED;
    for (u32 frame = 0;; frame = (frame + 1) % FRAMES_PER_TURN) {
        const float turns = (float)frame / FRAMES_PER_TURN;
        play_frame(&play, read_input());
        const Vec4 attitude = combined(play.lean, combined(play.turn, attitude_at(turns)));
        chime_for_front_face(attitude);

        gpu_begin(&top);
        draw_cube(attitude, 0.1f + 0.06f * sine(3 * turns) + play.height);
        gpu_present(&top);

        gpu_begin(&bottom);
        draw_panel(&bottom, attitude);
        gpu_present(&bottom);

        gsp_wait_vblank();
    }
}
