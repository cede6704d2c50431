// Shows pictures in which every turn, mirroring and mix-up of the eyes can be seen, and prints the input
// whenever it changes. Start ends it.
#include "gsp.h"
#include "input.h"

enum { CORNER_SIZE = 24, PATTERN_SIZE = 32, DOT_SIZE = 20, LETTER_WIDTH = 4, LETTER_HEIGHT = 5 };
enum { WHITE = 0xFFFFFF, BLACK = 0 };

/// Four dots a row, the top row first.
enum { LETTER_L = 0x8888F, LETTER_R = 0xE9EA9, LETTER_P = 0xE9E88 };

/// Red and green at the top, blue and yellow at the bottom.
static const u32 corner_colors[2][2] = {{0xFF0000, 0x00FF00}, {0x0000FF, 0xFFFF00}};

typedef struct {
    u32 width, background, letter;
} Picture;

static u32 color_at(Picture picture, u32 x, u32 y) {
    const bool right = x >= picture.width - CORNER_SIZE, low = y >= SCREEN_HEIGHT - CORNER_SIZE;
    if ((x < CORNER_SIZE || right) && (y < CORNER_SIZE || low)) return corner_colors[low][right];
    // Single pixels, for the filters.
    if (x - 2 * CORNER_SIZE < PATTERN_SIZE && y < PATTERN_SIZE) return (x + y) % 2 ? WHITE : BLACK;

    const u32 column = (x - (picture.width - LETTER_WIDTH * DOT_SIZE) / 2) / DOT_SIZE;
    const u32 row = (y - (SCREEN_HEIGHT - LETTER_HEIGHT * DOT_SIZE) / 2) / DOT_SIZE;
    if (column >= LETTER_WIDTH || row >= LETTER_HEIGHT) return picture.background;
    const u32 dot = (LETTER_HEIGHT - row) * LETTER_WIDTH - 1 - column;
    return picture.letter >> dot & 1 ? WHITE : picture.background;
}

static const u32* paint(Picture picture) {
    u32* const pixels = allocate_linear(picture.width * SCREEN_HEIGHT * sizeof(u32));
    for (u32 x = 0; x < picture.width; ++x)
        for (u32 y = 0; y < SCREEN_HEIGHT; ++y)
            pixels[x * SCREEN_HEIGHT + SCREEN_HEIGHT - 1 - y] = color_at(picture, x, y) << 8 | 0xFF;
    return pixels;
}

static void print_changes(Input before, Input now) {
    // The bits above are the Circle Pad's directions.
    const u32 buttons = 0xFFFF;
    if ((now.held ^ before.held) & buttons) print("buttons %X", now.held & buttons);
    if (now.circle_x != before.circle_x || now.circle_y != before.circle_y)
        print("circle %d %d", now.circle_x, now.circle_y);
    if (now.touching && (!before.touching || now.touch_x != before.touch_x || now.touch_y != before.touch_y))
        print("touch %u %u", now.touch_x, now.touch_y);
    if (before.touching && !now.touching) print("lifted");
    if (memcmp(now.gravity, before.gravity, sizeof now.gravity) != 0)
        print("gravity %d %d %d", now.gravity[0], now.gravity[1], now.gravity[2]);
}

int main(void) {
    gsp_start();
    open_input();
    gsp_show_3d(paint((Picture){TOP_SCREEN_WIDTH, 0x304070, LETTER_L}),
                paint((Picture){TOP_SCREEN_WIDTH, 0x704030, LETTER_R}), PIXELS_RGBA8);
    gsp_show(SCREEN_BOTTOM, paint((Picture){BOTTOM_SCREEN_WIDTH, 0x306040, LETTER_P}), PIXELS_RGBA8);
    gsp_wait_vblank();

    Input before = read_input();
    print("ready");
    while (!(before.held & BUTTON_START)) {
        gsp_wait_vblank();
        const Input now = read_input();
        print_changes(before, now);
        before = now;
    }
    return 0;
}
