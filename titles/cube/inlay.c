#include "inlay.h"

#include "geometry.h"

enum { CELLS = 4, CELL_SIZE = 26, MARGIN = (INLAY_SIZE - CELLS * CELL_SIZE) / 2 };
enum { TEXTURE_BYTES = 4 * INLAY_SIZE * INLAY_SIZE };

/// A bit for each cell: which pair of opposite corners its two arcs go round.
static const u16 cell_turns = 0x5CA6;

static const u32 band_color = 0xFFF6E4;
static const float band_radius = 3.6f;

typedef struct {
    float x, y;
} Offset;

/// From the nearest point on a band's middle line to the texel at (x, y).
static Offset offset_from_band(float x, float y) {
    // Just inside the cells, and so never on the corner that an arc goes round.
    const float first = 0.001f, last = CELLS * CELL_SIZE - first, radius = CELL_SIZE / 2.0f;
    const float inside_x = clamp(x - MARGIN, first, last), inside_y = clamp(y - MARGIN, first, last);
    const u32 column = (u32)inside_x / CELL_SIZE, row = (u32)inside_y / CELL_SIZE;
    const float u = inside_x - column * CELL_SIZE, v = inside_y - row * CELL_SIZE;

    const bool turned = cell_turns >> (row * CELLS + column) & 1;
    const bool right = turned ? u > v : u + v > CELL_SIZE;
    const float from_x = u - (right ? CELL_SIZE : 0), from_y = v - (right != turned ? CELL_SIZE : 0);
    const float beyond = 1 - radius / square_root(from_x * from_x + from_y * from_y);

    // Outside the cells, the distance from them is added, which rounds the ends of the bands off.
    return (Offset){from_x * beyond + x - MARGIN - inside_x, from_y * beyond + y - MARGIN - inside_y};
}

static u32 channel(float value) {
    return (u32)(255 * clamp(value, 0, 1) + 0.5f);
}

static void paint_texel(u32 x, u32 y, u32* color, u32* normal) {
    const Offset offset = offset_from_band(x + 0.5f, y + 0.5f);
    const float distance = square_root(offset.x * offset.x + offset.y * offset.y);
    const float cover = 1 - smooth_step(band_radius - 0.8f, band_radius + 0.8f, distance);
    *color = band_color << 8 | channel(cover);

    // A band is round like a cord. Rows run down the texture, and its second coordinate up.
    const float slope = 0.75f / band_radius * (1 - smooth_step(band_radius, band_radius + 1.5f, distance));
    *normal =
        channel(0.5f + slope * offset.x / 2) << 24 | channel(0.5f - slope * offset.y / 2) << 16 | 0xFFFF;
}

static const void* upload(const u32* rows) {
    void* const texture = allocate_vram(TEXTURE_BYTES);
    gsp_display_transfer(texture, rows, INLAY_SIZE, INLAY_SIZE, TRANSFER_TO_TILES);
    return texture;
}

Inlay create_inlay(void) {
    u32* const colors = allocate_linear(TEXTURE_BYTES);
    u32* const normals = allocate_linear(TEXTURE_BYTES);
    for (u32 i = 0; i < INLAY_SIZE * INLAY_SIZE; ++i)
        paint_texel(i % INLAY_SIZE, i / INLAY_SIZE, &colors[i], &normals[i]);
    return (Inlay){upload(colors), upload(normals)};
}
