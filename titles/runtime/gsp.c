#include "gsp.h"

#include "ipc.h"

enum {
    TRIGGER_QUEUE = 0x000C,
    REGISTER_RELAY_QUEUE = 0x0013,
    UNREGISTER_RELAY_QUEUE,
    ACQUIRE_RIGHTS = 0x0016,
    RELEASE_RIGHTS,
};
enum { COMMAND_DMA, COMMAND_LIST, COMMAND_FILL, COMMAND_DISPLAY_TRANSFER };
typedef enum {
    FILL0_DONE,
    FILL1_DONE,
    TOP_VBLANK,
    BOTTOM_VBLANK,
    TRANSFER_DONE,
    LIST_DONE,
    DMA_DONE
} Interrupt;

enum { SHARED_PAGE_ADDRESS = 0x10100000 };
enum { VRAM = 0x1F000000, VRAM_PHYSICAL = 0x18000000, VRAM_SIZE = 0x600000 };
enum { OLD_LINEAR_HEAP = 0x14000000, NEW_LINEAR_HEAP = 0x30000000, FCRAM_PHYSICAL = 0x20000000 };

typedef struct {
    u8 oldest, count, missed, unused[9];
    u8 ring[52];
} InterruptQueue;

typedef struct {
    u32 buffer, left, right, stride, format, unused[2];
} FramebufferEntry;

typedef struct {
    u8 index, is_new, status[2];
    FramebufferEntry entries[2];
    u32 unused;
} FramebufferInfo;

typedef struct {
    u32 id, parameters[7];
} Command;

typedef struct {
    u8 next, count, unused[30];
    Command ring[15];
} CommandQueue;

/// Each of the three parts has a place for every slot.
typedef struct {
    InterruptQueue interrupts[8];
    FramebufferInfo framebuffers[12][2];
    CommandQueue commands[4];
} SharedPage;

_Static_assert(sizeof(SharedPage) == 0x1000 && offsetof(SharedPage, commands) == 0x800, "the page's layout");

static volatile SharedPage* const shared = (SharedPage*)SHARED_PAGE_ADDRESS;
static Handle session, interrupt_event, page_block;
static u32 slot;

/// A bit for each interrupt that has come and was not yet waited for.
static u32 arrived;

void gsp_start(void) {
    session = open_service("gsp::Gpu");
    must(svc_create_event(&interrupt_event, RESET_ONE_SHOT), "the GPU's event");
    gsp_take_back_rights();

    const u32* reply =
        REQUEST(session, ipc_header(REGISTER_RELAY_QUEUE, 1, 2), 1, IPC_COPIED_HANDLE, interrupt_event);
    must(reply[1], "registering with the GPU");
    slot = reply[2];
    page_block = reply[4];
    must(svc_map_memory_block(page_block, SHARED_PAGE_ADDRESS, PERMIT_READ_WRITE), "mapping the GPU's page");
}

void gsp_stop(void) {
    REQUEST(session, ipc_header(UNREGISTER_RELAY_QUEUE, 0, 0));
    must(svc_unmap_memory_block(page_block, SHARED_PAGE_ADDRESS), "unmapping the GPU's page");
    gsp_give_up_rights();
    must(svc_close_handle(page_block), "closing the GPU's page");
    must(svc_close_handle(interrupt_event), "closing the GPU's event");
    must(svc_close_handle(session), "closing the GPU service");
}

void gsp_give_up_rights(void) {
    REQUEST(session, ipc_header(RELEASE_RIGHTS, 0, 0));
}

void gsp_take_back_rights(void) {
    REQUEST(session, ipc_header(ACQUIRE_RIGHTS, 1, 2), 0, IPC_COPIED_HANDLE, CURRENT_PROCESS);
}

void* allocate_vram(u32 size) {
    static u32 used;
    if (size > VRAM_SIZE - used) must(~0u, "allocating VRAM");
    void* const buffer = (void*)(VRAM + used);
    used += (size + 127) & ~127u;
    return buffer;
}

u32 physical_address(const void* buffer) {
    const u32 address = (u32)buffer;
    if (address - VRAM < VRAM_SIZE) return address - VRAM + VRAM_PHYSICAL;
    return address - (address >= NEW_LINEAR_HEAP ? NEW_LINEAR_HEAP : OLD_LINEAR_HEAP) + FCRAM_PHYSICAL;
}

static void collect_interrupts(void) {
    volatile InterruptQueue* const queue = &shared->interrupts[slot];
    for (; queue->count != 0; --queue->count) {
        arrived |= 1u << queue->ring[queue->oldest];
        queue->oldest = (queue->oldest + 1) % COUNT_OF(queue->ring);
    }
}

static void forget(Interrupt interrupt) {
    collect_interrupts();
    arrived &= ~(1u << interrupt);
}

static void wait_for(Interrupt interrupt) {
    while (!(arrived & 1u << interrupt)) {
        svc_wait_synchronization(interrupt_event, FOREVER);
        collect_interrupts();
    }
}

static void run(Command command, Interrupt done) {
    volatile CommandQueue* const queue = &shared->commands[slot];
    forget(done);
    queue->ring[(queue->next + queue->count) % COUNT_OF(queue->ring)] = command;
    ++queue->count;
    REQUEST(session, ipc_header(TRIGGER_QUEUE, 0, 0));
    wait_for(done);
}

void gsp_fill(void* buffer, u32 size, u32 word) {
    enum { FOUR_BYTE_VALUE = 0x200 };
    run((Command){COMMAND_FILL, {(u32)buffer, word, (u32)buffer + size, 0, 0, 0, FOUR_BYTE_VALUE}},
        FILL0_DONE);
}

void gsp_copy(void* to, const void* from, u32 size) {
    run((Command){COMMAND_DMA, {(u32)from, (u32)to, size}}, DMA_DONE);
}

void gsp_run_list(const u32* words, u32 size) {
    run((Command){COMMAND_LIST, {(u32)words, size}}, LIST_DONE);
}

void gsp_display_transfer(void* to, const void* from, u32 width, u32 height, u32 flags) {
    const u32 size = height << 16 | width;
    run((Command){COMMAND_DISPLAY_TRANSFER, {(u32)from, (u32)to, size, size, flags}}, TRANSFER_DONE);
}

static void post_framebuffers(Screen screen, const void* left, const void* right, PixelFormat format) {
    enum { TWO_EYES = 1 << 5, ONE_PICTURE = 1 << 6 };
    const u32 pixel_size = format == PIXELS_RGBA8 ? 4 : format == PIXELS_RGB8 ? 3 : 2;
    volatile FramebufferInfo* const info = &shared->framebuffers[slot][screen];
    const u8 index = !info->index;
    info->entries[index] = (FramebufferEntry){.buffer = index,
                                              .left = (u32)left,
                                              .right = (u32)right,
                                              .stride = SCREEN_HEIGHT * pixel_size,
                                              .format = format | (left != right ? TWO_EYES : ONE_PICTURE)};
    info->index = index;
    info->is_new = true;
}

void gsp_show(Screen screen, const void* framebuffer, PixelFormat format) {
    post_framebuffers(screen, framebuffer, framebuffer, format);
}

void gsp_show_3d(const void* left, const void* right, PixelFormat format) {
    post_framebuffers(SCREEN_TOP, left, right, format);
}

void gsp_wait_vblank(void) {
    forget(TOP_VBLANK);
    wait_for(TOP_VBLANK);
}
