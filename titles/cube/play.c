#include "play.h"

#include "chimes.h"
#include "cube.h"
#include "geometry.h"

static const float full_stick = 156, one_g = 512;

/// In the order of the faces.
static const u32 chime_buttons[FACE_COUNT] = {BUTTON_A, BUTTON_B, BUTTON_X, BUTTON_Y, BUTTON_L, BUTTON_R};

static float pad_axis(u32 held, u32 positive, u32 negative) {
    return (held & positive ? 1 : 0) - (held & negative ? 1 : 0);
}

static void spin(Play* play, Input input) {
    const float push = 0.0008f, friction = 0.94f, turns_per_pixel = 0.0022f;
    if (input.touching) {
        const bool dragged = play->before.touching;
        play->spin_right = dragged ? turns_per_pixel * (input.touch_x - play->before.touch_x) : 0;
        play->spin_down = dragged ? turns_per_pixel * (input.touch_y - play->before.touch_y) : 0;
    } else {
        const float right = input.circle_x / full_stick + pad_axis(input.held, BUTTON_RIGHT, BUTTON_LEFT);
        const float up = input.circle_y / full_stick + pad_axis(input.held, BUTTON_UP, BUTTON_DOWN);
        play->spin_right = friction * play->spin_right + push * right;
        play->spin_down = friction * play->spin_down - push * up;
    }
    const Vec4 step = combined(rotation(1, 0, 0, play->spin_down), rotation(0, 1, 0, play->spin_right));
    play->turn = normalized(combined(step, play->turn));
}

static void lean(Play* play, Input input) {
    const float turns_per_g = 0.15f;
    play->lean = combined(rotation(0, 0, 1, turns_per_g * input.gravity[0] / one_g),
                          rotation(1, 0, 0, turns_per_g * input.gravity[2] / one_g));
}

static void hop(Play* play, Input input) {
    const float jump = 0.04f, gravity = 0.004f, highest = 0.3f;
    for (u32 face = 0; face < FACE_COUNT; ++face) {
        if (!(input.held & ~play->before.held & chime_buttons[face])) continue;
        play->rising = jump;
        ring_chime(face, 1);
    }
    play->height = clamp(play->height + play->rising, 0, highest);
    play->rising = play->height > 0 ? play->rising - gravity : 0;
}

void play_frame(Play* play, Input input) {
    spin(play, input);
    lean(play, input);
    hop(play, input);
    play->before = input;
}
