// Shows what the camera sees on the top screen, through the colour converter, until that is more than
// darkness. Then it takes the photographs that the SD card's "/orders" ask for, and saves them in a row as
// "/photos".
#include "gsp.h"
#include "sd.h"
#include "y2r.h"

enum {
    START_CAPTURE = 0x01,
    STOP_CAPTURE = 0x02,
    SET_RECEIVING = 0x07,
    SET_TRIMMING = 0x0E,
    SET_TRIM = 0x10,
    ACTIVATE = 0x13,
    SET_FORMAT = 0x25,
    SET_FREE_PACKAGE = 0x35,
    INITIALIZE = 0x39,
    FINALIZE = 0x3A,
};
enum { FIRST_PORT = 1, FIRST_CAMERA = 1, FIRST_CONTEXT = 1 };
enum { SCREEN_PIXELS = TOP_SCREEN_WIDTH * SCREEN_HEIGHT, ROOM_FOR_PHOTOS = 8 << 20 };

typedef struct {
    /// The size of the picture's buffer, in bytes.
    u32 size;
    u16 width, height;
    u8 format, flip, effect, trimming;
    i16 trim[4];
} Order;

static Handle camera;

/// The camera is on only for this one picture, as in most titles.
static void take(Order order, void* buffer) {
    REQUEST(camera, ipc_header(SET_FREE_PACKAGE, 2, 0),
            FIRST_CAMERA | FIRST_CONTEXT << 8 | order.flip << 16 | order.effect << 24,
            order.width | order.height << 16);
    REQUEST(camera, ipc_header(SET_FORMAT, 3, 0), FIRST_CAMERA, order.format, FIRST_CONTEXT);
    REQUEST(camera, ipc_header(SET_TRIMMING, 2, 0), FIRST_PORT, order.trimming);
    REQUEST(camera, ipc_header(SET_TRIM, 5, 0), FIRST_PORT, order.trim[0], order.trim[1], order.trim[2],
            order.trim[3]);

    REQUEST(camera, ipc_header(START_CAPTURE, 1, 0), FIRST_PORT);
    const Handle received = REQUEST(camera, ipc_header(SET_RECEIVING, 4, 2), (u32)buffer, FIRST_PORT,
                                    order.size, 0, IPC_COPIED_HANDLE, CURRENT_PROCESS)[3];
    must(svc_wait_synchronization(received, FOREVER), "waiting for a picture");
    svc_close_handle(received);
    REQUEST(camera, ipc_header(STOP_CAPTURE, 1, 0), FIRST_PORT);
}

/// Says whether the middle of the picture has any light.
static bool show_one_picture(void) {
    static u8 yuyv[2 * SCREEN_PIXELS];
    static u32 rgb[SCREEN_PIXELS], *framebuffer;
    if (!framebuffer) framebuffer = allocate_linear(sizeof rgb);

    take((Order){.size = sizeof yuyv, .width = TOP_SCREEN_WIDTH, .height = SCREEN_HEIGHT}, yuyv);
    y2r_convert(&(Y2rJob){
        .input_format = Y2R_YUYV,
        .output_format = Y2R_RGB32,
        .width = TOP_SCREEN_WIDTH,
        .height = SCREEN_HEIGHT,
        .transfers = {[Y2R_INTERLEAVED] = {(u32)yuyv, 2 * TOP_SCREEN_WIDTH},
                      [Y2R_OUTPUT] = {(u32)rgb, 4 * TOP_SCREEN_WIDTH}},
    });
    for (u32 y = 0; y < SCREEN_HEIGHT; ++y)
        for (u32 x = 0; x < TOP_SCREEN_WIDTH; ++x)
            framebuffer[x * SCREEN_HEIGHT + SCREEN_HEIGHT - 1 - y] = rgb[y * TOP_SCREEN_WIDTH + x];
    gsp_show(SCREEN_TOP, framebuffer, PIXELS_RGBA8);
    gsp_wait_vblank();
    return yuyv[SCREEN_PIXELS + TOP_SCREEN_WIDTH] != 0;
}

int main(void) {
    gsp_start();
    camera = open_service("cam:u");
    REQUEST(camera, ipc_header(INITIALIZE, 0, 0));
    REQUEST(camera, ipc_header(ACTIVATE, 1, 0), FIRST_CAMERA);
    while (!show_one_picture()) {
    }

    u32 orders_size, used = 0;
    const Order* const orders = sd_load("/orders", &orders_size);
    u8* const photos = allocate_linear(ROOM_FOR_PHOTOS);
    for (u32 i = 0; i < orders_size / sizeof *orders; used += orders[i++].size)
        take(orders[i], photos + used);

    REQUEST(camera, ipc_header(FINALIZE, 0, 0));
    sd_save("/photos", photos, used);
    return 0;
}
