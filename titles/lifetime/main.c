// Lives as titles with the usual library do. It takes all free memory, opens everything, steps aside for an
// applet, and closes everything; then it opens it all again, with another format. In between it shows a color
// and plays a note, and prints how that went.
#include "gsp.h"
#include "input.h"
#include "sound.h"

enum { APPLICATION = 0x300, MII_SELECTOR = 0x402 };
enum {
    APT_GET_LOCK = 0x01,
    APT_INITIALIZE = 0x02,
    APT_ENABLE = 0x03,
    APT_FINALIZE = 0x04,
    APT_SEND_PARAMETER = 0x0C,
    APT_RECEIVE_PARAMETER = 0x0D,
    APT_PREPARE_APPLET = 0x18,
    APT_START_APPLET = 0x1E,
};
enum { SRV_ENABLE_NOTIFICATION = 0x02 };
typedef enum { WAKE_UP = 1, ASK_FOR_CAPTURE_MEMORY = 2, CAPTURE_MEMORY = 3, WAKE_UP_BY_EXIT = 10 } Signal;

static Handle apt, applet_lock, applet_events[2], notifications;
static u8* unused_linear;

static void take_all_memory(void) {
    enum { HEAP = 0x08000000, MOST_LINEAR = 32 << 20, APPLICATION_REGION = 1 };
    const volatile u32* const region_size = (u32*)0x1FF80040;
    static const u32 memory = 1;
    Handle limits;
    u64 limit, used;
    must(svc_get_resource_limit(&limits, CURRENT_PROCESS), "asking for the limits");
    must(svc_get_resource_limit_limit_values(&limit, limits, &memory, 1), "asking for the memory");
    must(svc_get_resource_limit_current_values(&used, limits, &memory, 1), "asking what is in use");
    must(svc_close_handle(limits), "closing the limits");

    const u32 all = limit - used, half = all / 2 & ~0xFFFu, linear = half < MOST_LINEAR ? half : MOST_LINEAR;
    u32 address;
    must(svc_control_memory(&address, MEMORY_ALLOCATE, HEAP, 0, all - linear, PERMIT_READ_WRITE), "the heap");
    must(svc_control_memory(&address, MEMORY_ALLOCATE | MEMORY_LINEAR, 0, 0, linear, PERMIT_READ_WRITE),
         "linear memory");
    unused_linear = (u8*)address;
    svc_get_system_info(&used, 0, APPLICATION_REGION);
    print("took %u MiB, %u bytes are left\n", all >> 20, *region_size - (u32)used);
}

static void* take_linear(u32 size) {
    void* const taken = unused_linear;
    unused_linear += (size + 127) & ~127u;
    return taken;
}

static void expect(Signal signal) {
    must(svc_wait_synchronization(applet_events[1], FOREVER), "waiting for an applet");
    const u32* reply = REQUEST(apt, ipc_header(APT_RECEIVE_PARAMETER, 2, 0), APPLICATION, 0);
    must(reply[1], "receiving a parameter");
    if (reply[3] != signal) print("signal %u instead of %u\n", reply[3], signal);
    if (reply[6]) must(svc_close_handle(reply[6]), "closing what an applet sent");
}

static void open_applets(void) {
    apt = open_service("APT:U");
    applet_lock = REQUEST(apt, ipc_header(APT_GET_LOCK, 1, 0), 0)[5];
    must(svc_wait_synchronization(applet_lock, FOREVER), "taking the applet lock");
    const u32* reply = REQUEST(apt, ipc_header(APT_INITIALIZE, 2, 0), APPLICATION, 0);
    applet_events[0] = reply[3];
    applet_events[1] = reply[4];
    must(REQUEST(apt, ipc_header(APT_ENABLE, 1, 0), 0)[1], "enabling");
    must(svc_release_mutex(applet_lock), "releasing the applet lock");
    expect(WAKE_UP);
}

static void open_everything(void) {
    notifications = REQUEST(service_manager(), ipc_header(SRV_ENABLE_NOTIFICATION, 0, 0))[3];
    if (svc_wait_synchronization(notifications, 0) != RESULT_TIMED_OUT) print("no notifications\n");
    open_applets();
    gsp_start();
    open_input();
    open_sound();
}

static void close_everything(void) {
    close_sound();
    close_input();
    gsp_stop();
    REQUEST(apt, ipc_header(APT_FINALIZE, 1, 0), APPLICATION);
    const Handle left[] = {applet_events[0], applet_events[1], applet_lock, apt, notifications};
    for (u32 i = 0; i < COUNT_OF(left); ++i) must(svc_close_handle(left[i]), "closing the applet manager");
}

/// The applet may show the title's last picture behind itself, so the title first asks where to leave it.
static void visit_applet(u32 applet) {
    static u32 argument;
    REQUEST(apt, ipc_header(APT_PREPARE_APPLET, 1, 0), applet);
    REQUEST(apt, ipc_header(APT_SEND_PARAMETER, 4, 4), APPLICATION, applet, ASK_FOR_CAPTURE_MEMORY,
            sizeof argument, IPC_COPIED_HANDLE, 0, ipc_static_buffer(sizeof argument, 0), (u32)&argument);
    expect(CAPTURE_MEMORY);

    sleep_sound();
    gsp_give_up_rights();
    REQUEST(apt, ipc_header(APT_START_APPLET, 2, 4), applet, sizeof argument, IPC_COPIED_HANDLE, 0,
            ipc_static_buffer(sizeof argument, 0), (u32)&argument);
    expect(WAKE_UP_BY_EXIT);
    gsp_take_back_rights();
    wake_sound();
}

/// Every scene has a color and a note of its own.
static void play_scene(PixelFormat format) {
    enum { SOUND_FRAMES = 60, LENGTH = SOUND_FRAMES * SOUND_FRAME_LENGTH };
    enum { RGBA8_SIZE = TOP_SCREEN_WIDTH * SCREEN_HEIGHT * 4 };
    static const u32 colors[][2] = {{0xFF0000FF, 0xF800F800},
                                    {0x00FF00FF, 0x07E007E0},
                                    {0x0000FFFF, 0x001F001F},
                                    {0xFFFFFFFF, 0xFFFFFFFF}};
    static u32 scene;
    static void* framebuffer;
    static i16* samples;
    if (!framebuffer) {
        framebuffer = take_linear(RGBA8_SIZE);
        samples = take_linear(LENGTH * sizeof *samples);
    }
    gsp_fill(framebuffer, RGBA8_SIZE, colors[scene][format == PIXELS_RGB565]);
    gsp_show(SCREEN_TOP, framebuffer, format);
    gsp_wait_vblank();

    make_sine(samples, LENGTH, 100 + 50 * scene, 10000);
    start_voice(scene, 1, 0.5f, 0.5f);
    queue_buffer(scene, 1, samples, LENGTH, false);
    for (u32 frame = 0; frame < SOUND_FRAMES; ++frame) sound_frame();
    wait_for_input();
    print("scene %u\n", ++scene);
}

int main(void) {
    static const PixelFormat formats[] = {PIXELS_RGBA8, PIXELS_RGB565};
    take_all_memory();
    for (u32 i = 0; i < COUNT_OF(formats); ++i) {
        open_everything();
        play_scene(formats[i]);
        visit_applet(MII_SELECTOR);
        play_scene(formats[i]);
        close_everything();
    }
    return 0;
}
