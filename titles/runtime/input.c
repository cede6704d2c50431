/*
 * Takes snapshots of the player's input from a memory block that the input service shares and
 * keeps writing to. open_input gets handles to the block and to an event, and maps the block
 * read-only at a fixed address. From then on read_input needs no request: it copies the newest
 * entry of each ring into an Input. Neither read_input nor wait_for_input, which sleeps on the
 * event, may be called before open_input or after close_input.
 */
#include "input.h"

enum { GET_HANDLES = 0x0A, ENABLE_ACCELEROMETER = 0x11, ENABLE_GYROSCOPE = 0x13 };

typedef struct {
    u32 ticks[4];
    u32 newest, unused;
} RingHeader;

typedef struct {
    RingHeader pad_ring;
    u32 current[4];
    struct {
        u32 held, pressed, released;
        i16 x, y;
    } pad[8];

    RingHeader touch_ring;
    u32 raw_touch[2];
    struct {
        u16 x, y;
        u32 touching;
    } touch[8];

    RingHeader accelerometer_ring;
    i16 current_gravity[4], gravity[8][3];
    RingHeader gyroscope_ring;
    i16 current_rotation[4], rotation[32][3];
} InputBlock;
/* The last field's offset depends on the size of every field before it, so this one check covers
   them. */
_Static_assert(offsetof(InputBlock, rotation) == 0x178, "the service's layout");

/* Volatile because the service changes the block while the title runs, const because the mapping
   allows reads only. */
static const volatile InputBlock* const block = (const volatile InputBlock*)0x10101000;
static Handle hid, input_block, pad_event;

void open_input(void) {
    hid = open_service("hid:USER");
    const u32* reply = REQUEST(hid, ipc_header(GET_HANDLES, 0, 0));
    /* Both handles are taken out at once, since the next request overwrites the command buffer
       that holds this reply. */
    input_block = reply[3];
    pad_event = reply[4];
    must(svc_map_memory_block(input_block, (u32)block, PERMIT_READ), "mapping the input block");
    REQUEST(hid, ipc_header(ENABLE_ACCELEROMETER, 0, 0));
    REQUEST(hid, ipc_header(ENABLE_GYROSCOPE, 0, 0));
}

void close_input(void) {
    must(svc_unmap_memory_block(input_block, (u32)block), "unmapping the input block");
    must(svc_close_handle(input_block), "closing the input block");
    must(svc_close_handle(pad_event), "closing the input event");
    must(svc_close_handle(hid), "closing the input service");
}

void wait_for_input(void) {
    must(svc_wait_synchronization(pad_event, FOREVER), "waiting for input");
}

Input read_input(void) {
    /* Each index is read once, so that buttons and circle pad come from the same entry even when
       the service moves on meanwhile. */
    const u32 pad = block->pad_ring.newest, touch = block->touch_ring.newest;
    Input input = {
        .held = block->pad[pad].held,
        .pressed = block->pad[pad].pressed,
        .released = block->pad[pad].released,
        .circle_x = block->pad[pad].x,
        .circle_y = block->pad[pad].y,
        .touch_x = block->touch[touch].x,
        .touch_y = block->touch[touch].y,
        .touching = block->touch[touch].touching,
    };
    for (int axis = 0; axis < 3; ++axis) {
        input.gravity[axis] = block->gravity[block->accelerometer_ring.newest][axis];
        input.rotation[axis] = block->rotation[block->gyroscope_ring.newest][axis];
    }
    return input;
}
