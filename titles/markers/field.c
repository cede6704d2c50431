/*
 * Keeps one framebuffer for each screen, painting the board pixel by pixel and filling the panel
 * with a single colour. open_field has to run first, since it allocates both. Later changes go
 * straight into the pictures on show.
 */
#include "field.h"

#include "gsp.h"

enum { CELL = TOP_SCREEN_WIDTH / COLUMNS, RADIUS = 15 };

static const u32 node_colors[] = {0x1B1F42, 0xFF5050, 0x50C0FF, 0x60E070, 0xFFD040,
                                  0xC080FF, 0xFF9040, 0x40E0D0, 0xFFFFFF};
static const u32 line_color = 0x343A70;
static u32 *board, *panel;

static u32 pixel_of(u32 color) {
    return color << 8 | 0xFF;
}

void draw_marker(Place place, u32 node) {
    for (i32 x = 0; x < CELL; ++x) {
        /* A screen column lies in memory from the bottom up, so this is the cell's top pixel and
           -y leads down. For cell 0, 0 and x = 0 it is index 239. */
        u32* const column = board + (place.column * CELL + x + 1) * SCREEN_HEIGHT - 1 - place.row * CELL;
        for (i32 y = 0; y < CELL; ++y) {
            const i32 dx = x - CELL / 2, dy = y - CELL / 2;
            const bool inside = dx * dx + dy * dy < RADIUS * RADIUS;
            column[-y] = pixel_of(x == 0 || y == 0 ? line_color : node_colors[inside ? node : 0]);
        }
    }
}

void show_own_node(u32 node) {
    gsp_fill(panel, BOTTOM_SCREEN_WIDTH * SCREEN_HEIGHT * sizeof(u32), pixel_of(node_colors[node]));
}

void open_field(void) {
    gsp_start();
    board = allocate_linear(TOP_SCREEN_WIDTH * SCREEN_HEIGHT * sizeof(u32));
    panel = allocate_vram(BOTTOM_SCREEN_WIDTH * SCREEN_HEIGHT * sizeof(u32));
    for (u8 column = 0; column < COLUMNS; ++column)
        for (u8 row = 0; row < ROWS; ++row) draw_marker((Place){column, row}, 0);
    show_own_node(0);
    gsp_show(SCREEN_TOP, board, PIXELS_RGBA8);
    gsp_show(SCREEN_BOTTOM, panel, PIXELS_RGBA8);
}
