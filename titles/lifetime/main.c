// Lives as titles with the usual library do. It takes all free memory, opens everything, steps aside for an
// applet or the home menu, and closes everything; then it opens it all again, with another format. In between
// it shows a color and plays a note. At the end it restarts itself, once.
#include "fs.h"
#include "gsp.h"
#include "input.h"
#include "sound.h"

enum { HOME_MENU = 0x101, APPLICATION = 0x300, MII_SELECTOR = 0x402 };
enum {
    APT_GET_LOCK = 0x01,
    APT_INITIALIZE = 0x02,
    APT_ENABLE = 0x03,
    APT_FINALIZE = 0x04,
    APT_SEND_PARAMETER = 0x0C,
    APT_RECEIVE_PARAMETER = 0x0D,
    APT_PREPARE_APPLET = 0x18,
    APT_START_APPLET = 0x1E,
    APT_PREPARE_HOME_MENU = 0x2B,
    APT_JUMP_TO_HOME_MENU = 0x2C,
    APT_PREPARE_JUMP = 0x31,
    APT_JUMP = 0x32,
};
enum { SRV_ENABLE_NOTIFICATION = 0x02 };
typedef enum {
    WAKE_UP = 1,
    ASK_FOR_CAPTURE_MEMORY = 2,
    CAPTURE_MEMORY = 3,
    WAKE_UP_BY_EXIT = 10,
    WAKE_UP_BY_PAUSE
} Signal;

static Handle apt, applet_lock, applet_events[2], notifications;
// The first free byte of linear memory. It only moves forward, since nothing is given back: the
// framebuffer and the samples are taken once and outlast the closings.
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

    // Linear memory gets half of what is free, in whole pages of 4 KiB and at most 32 MiB, and the
    // heap gets the rest. With 40 MiB free each gets 20; with 96 MiB free linear memory gets 32
    // and the heap 64.
    const u32 all = limit - used, half = all / 2 & ~0xFFFu, linear = half < MOST_LINEAR ? half : MOST_LINEAR;
    u32 address;
    must(svc_control_memory(&address, MEMORY_ALLOCATE, HEAP, 0, all - linear, PERMIT_READ_WRITE), "the heap");
    must(svc_control_memory(&address, MEMORY_ALLOCATE | MEMORY_LINEAR, 0, 0, linear, PERMIT_READ_WRITE),
         "linear memory");
    unused_linear = (u8*)address;
    // From here on used holds what the whole region has in use, no longer the process's own share.
    svc_get_system_info(&used, 0, APPLICATION_REGION);
    print("took %u MiB, %u bytes are left\n", all >> 20, *region_size - (u32)used);
}

// Rounds the size up to a multiple of 128, so that the next block starts on such a boundary too: 1
// byte moves the pointer by 128, and 384000 bytes move it by exactly 384000.
static void* take_linear(u32 size) {
    void* const taken = unused_linear;
    unused_linear += (size + 127) & ~127u;
    return taken;
}

// Blocks until a parameter arrives and then fetches it. A signal other than the expected one is
// only reported, and the caller goes on.
static void expect(Signal signal) {
    must(svc_wait_synchronization(applet_events[1], FOREVER), "waiting for an applet");
    const u32* reply = REQUEST(apt, ipc_header(APT_RECEIVE_PARAMETER, 2, 0), APPLICATION, 0);
    must(reply[1], "receiving a parameter");
    if (reply[3] != signal) print("signal %u instead of %u\n", reply[3], signal);
    // A handle that came with the parameter now belongs to this process and would otherwise stay
    // open; 0 means that none came.
    if (reply[6]) must(svc_close_handle(reply[6]), "closing what an applet sent");
}

// The lock is held from before the registration until it is enabled, and is released before the
// wait for the first signal.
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
    // A timeout of 0 only polls. Running out of time is the wanted answer: the handle can be
    // waited on and nothing is pending.
    if (svc_wait_synchronization(notifications, 0) != RESULT_TIMED_OUT) print("no notifications\n");
    open_applets();
    gsp_start();
    open_input();
    open_sound();
}

// Undoes open_everything in reverse. APT_FINALIZE comes before the loop because it still needs the
// session in apt.
static void close_everything(void) {
    close_sound();
    close_input();
    gsp_stop();
    REQUEST(apt, ipc_header(APT_FINALIZE, 1, 0), APPLICATION);
    const Handle left[] = {applet_events[0], applet_events[1], applet_lock, apt, notifications};
    for (u32 i = 0; i < COUNT_OF(left); ++i) must(svc_close_handle(left[i]), "closing the applet manager");
}

/// The applet may show the title's last picture behind itself, so the title asks where to leave that.
static void step_aside(u32 applet) {
    static u32 size;
    REQUEST(apt, ipc_header(APT_SEND_PARAMETER, 4, 4), APPLICATION, applet, ASK_FOR_CAPTURE_MEMORY,
            sizeof size, IPC_COPIED_HANDLE, 0, ipc_static_buffer(sizeof size, 0), (u32)&size);
    // The answer has to be fetched here, or the expect in come_back would meet it in place of the
    // wake-up signal.
    expect(CAPTURE_MEMORY);
    sleep_sound();
    gsp_give_up_rights();
}

static void come_back(Signal signal) {
    expect(signal);
    gsp_take_back_rights();
    wake_sound();
}

// The applet is prepared first and started only when step_aside has put the sound to sleep and
// given up the graphics. visit_home_menu keeps the same order.
static void visit_applet(void) {
    static u32 argument;
    REQUEST(apt, ipc_header(APT_PREPARE_APPLET, 1, 0), MII_SELECTOR);
    step_aside(MII_SELECTOR);
    REQUEST(apt, ipc_header(APT_START_APPLET, 2, 4), MII_SELECTOR, sizeof argument, IPC_COPIED_HANDLE, 0,
            ipc_static_buffer(sizeof argument, 0), (u32)&argument);
    come_back(WAKE_UP_BY_EXIT);
}

static void visit_home_menu(void) {
    REQUEST(apt, ipc_header(APT_PREPARE_HOME_MENU, 0, 0));
    step_aside(HOME_MENU);
    REQUEST(apt, ipc_header(APT_JUMP_TO_HOME_MENU, 1, 4), 0, IPC_COPIED_HANDLE, 0, ipc_static_buffer(0, 0),
            0);
    come_back(WAKE_UP_BY_PAUSE);
}

static void show_color(u32 scene, PixelFormat format) {
    enum { RGBA8_SIZE = TOP_SCREEN_WIDTH * SCREEN_HEIGHT * 4 };
    // One row for each scene, so scene must stay below 4. The second column holds an RGB565 pixel
    // twice in a word: red is 0xF800, which gives 0xF800F800.
    static const u32 colors[][2] = {{0xFF0000FF, 0xF800F800},
                                    {0x00FF00FF, 0x07E007E0},
                                    {0x0000FFFF, 0x001F001F},
                                    {0xFFFFFFFF, 0xFFFFFFFF}};
    static void* framebuffer;
    // Taken once at four bytes a pixel, the larger of the two formats, so it serves RGB565 as
    // well.
    if (!framebuffer) framebuffer = take_linear(RGBA8_SIZE);
    gsp_fill(framebuffer, RGBA8_SIZE, colors[scene][format == PIXELS_RGB565]);
    gsp_show(SCREEN_TOP, framebuffer, format);
    gsp_wait_vblank();
}

/// Every scene has a color and a note of its own. While the note plays on, the graphics are closed and opened
/// ten times, with another format each time.
static void play_scene(PixelFormat format) {
    // The note is as long as the loop below: ten reopenings of six sound frames each make 60.
    enum { REOPENINGS = 10, SOUND_FRAMES = 60, LENGTH = SOUND_FRAMES * SOUND_FRAME_LENGTH };
    const PixelFormat other = format == PIXELS_RGBA8 ? PIXELS_RGB565 : PIXELS_RGBA8;
    static u32 scene;
    static i16* samples;
    if (!samples) samples = take_linear(LENGTH * sizeof *samples);
    show_color(scene, format);

    make_sine(samples, LENGTH, 100 + 50 * scene, 10000);
    start_voice(scene, 1, 0.5f, 0.5f);
    queue_buffer(scene, 1, samples, LENGTH, false);
    for (u32 opening = 1; opening <= REOPENINGS; ++opening) {
        gsp_stop();
        gsp_start();
        // Odd openings take the other format, so the tenth ends on the one that the scene began
        // with.
        show_color(scene, opening % 2 ? other : format);
        for (u32 frame = 0; frame < SOUND_FRAMES / REOPENINGS; ++frame) sound_frame();
    }
    wait_for_input();
    // The count rises here, so the lines say 1 to 4 while the colors and voices used 0 to 3.
    print("scene %u\n", ++scene);
    // The picture stays until the end of the frame in which the line is printed.
    gsp_wait_vblank();
}

/// A file on the SD card tells the second life from the first.
static void restart_once(void) {
    enum { ITSELF = 2 };
    static const char* const mark = "/second life";
    static u8 argument[0x300], digest[0x20];
    Archive sd;
    must(fs_open_archive(&sd, ARCHIVE_SD_CARD), "opening the SD card");
    // Deleting succeeds only if an earlier life left the mark. This is then the second one, which
    // ends here, and the next launch begins anew.
    if (fs_delete_file(sd, mark) == 0) return;
    must(fs_create_file(sd, mark, 1), "marking the SD card");

    // close_everything ended the earlier registration, and the jump needs a new one.
    open_applets();
    REQUEST(apt, ipc_header(APT_PREPARE_JUMP, 4, 0), ITSELF, 0, 0, 0);
    REQUEST(apt, ipc_header(APT_JUMP, 2, 4), sizeof argument, sizeof digest,
            ipc_static_buffer(sizeof argument, 0), (u32)argument, ipc_static_buffer(sizeof digest, 2),
            (u32)digest);
    print("the restart does not come\n");
}

int main(void) {
    static const struct {
        PixelFormat format;
        void (*visit)(void);
    } openings[] = {{PIXELS_RGBA8, visit_applet}, {PIXELS_RGB565, visit_home_menu}};
    take_all_memory();
    for (u32 i = 0; i < COUNT_OF(openings); ++i) {
        open_everything();
        play_scene(openings[i].format);
        openings[i].visit();
        // Plays within the same opening as the scene before the visit, so it depends on come_back
        // having restored sound and graphics.
        play_scene(openings[i].format);
        close_everything();
    }
    restart_once();
    return 0;
}
