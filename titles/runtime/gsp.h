// The GPU service: fills, copies and command lists, and what the screens show. Each call returns when the GPU
// has reported its work done. Buffers lie in VRAM or in linear memory.
#pragma once

#include "svc.h"

typedef enum { SCREEN_TOP, SCREEN_BOTTOM } Screen;

/// A framebuffer holds its screen turned by a quarter: a row of 240 pixels for each column, bottom first.
enum { SCREEN_HEIGHT = 240, TOP_SCREEN_WIDTH = 400, BOTTOM_SCREEN_WIDTH = 320 };

typedef enum { PIXELS_RGBA8, PIXELS_RGB8, PIXELS_RGB565, PIXELS_RGB5A1, PIXELS_RGBA4 } PixelFormat;

/// Without any of these, a display transfer makes a linear buffer from a tiled one.
enum {
    TRANSFER_FLIP = 1,
    TRANSFER_TO_TILES = 2,
    TRANSFER_HALVE_BOTH_WAYS = 2 << 24,
};
#define TRANSFER_FORMATS(from, to) ((from) << 8 | (to) << 12)

/// To be called before anything else here.
void gsp_start(void);

/// The screens show nothing new until the next `gsp_start`.
void gsp_stop(void);

/// While an applet or the home menu is in front, it has the GPU.
void gsp_give_up_rights(void);
void gsp_take_back_rights(void);

/// Aligned to 128 bytes and never given back. Breaks when there is no room.
void* allocate_vram(u32 size);

/// Where the GPU finds a buffer.
u32 physical_address(const void* buffer);

void gsp_fill(void* buffer, u32 size, u32 word);
void gsp_copy(void* to, const void* from, u32 size);
void gsp_run_list(const u32* words, u32 size);

/// The size is that of the input.
void gsp_display_transfer(void* to, const void* from, u32 width, u32 height, u32 flags);

/// The screen shows this framebuffer from the next vertical blank on.
void gsp_show(Screen screen, const void* framebuffer, PixelFormat format);

/// The top screen shows a framebuffer for each eye from the next vertical blank on.
void gsp_show_3d(const void* left, const void* right, PixelFormat format);

void gsp_wait_vblank(void);
