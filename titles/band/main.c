// Built as large titles are: one thread draws, one loads, and one streams a tone. All three work under the
// same lock. The sound thread is the most urgent, and was made last.
#include "fs.h"
#include "gsp.h"
#include "sound.h"

enum { LOADER_PRIORITY = 0x31, MAIN_PRIORITY = 0x30, SOUND_PRIORITY = 0x1A };
enum { PIECE_SIZE = 0x4000, BUFFER_LENGTH = 4 * SOUND_FRAME_LENGTH, PERIODS = 8, BUFFERS_AHEAD = 2 };

static Handle lock;

static void take_lock(void) {
    svc_wait_synchronization(lock, FOREVER);
}

static void load_scenery(u32 file) {
    static u8 piece[PIECE_SIZE];
    const u64 size = fs_size(file);
    for (u64 offset = 0;; offset = offset + 2 * PIECE_SIZE < size ? offset + PIECE_SIZE : 0) {
        take_lock();
        fs_read(file, offset, piece, PIECE_SIZE);
        svc_release_mutex(lock);
    }
}

static void stream_tone(u32 unused) {
    (void)unused;
    i16* const samples = allocate_linear(BUFFER_LENGTH * sizeof(i16));
    make_sine(samples, BUFFER_LENGTH, PERIODS, 10000);
    start_voice(0, 1, 1, 1);
    for (u16 id = 1;; sound_frame()) {
        if (id > BUFFERS_AHEAD && !voice_report(0).buffer_changed) continue;
        take_lock();
        queue_buffer(0, id++, samples, BUFFER_LENGTH, false);
        svc_release_mutex(lock);
    }
}

static void spawn(void (*entry)(u32), u32 argument, u32 priority) {
    static u64 stacks[2][512];
    static u32 count;
    Handle thread;
    must(svc_create_thread(&thread, entry, argument, stacks[count] + COUNT_OF(stacks[0]), priority, -2),
         "a thread");
    ++count;
}

int main(void) {
    Handle file;
    must(fs_open_own(&file, OWN_ROMFS), "opening the RomFS");
    must(svc_create_mutex(&lock, false), "the lock");
    svc_set_thread_priority(CURRENT_THREAD, MAIN_PRIORITY);
    gsp_start();
    open_sound();
    spawn(load_scenery, file, LOADER_PRIORITY);
    spawn(stream_tone, 0, SOUND_PRIORITY);

    const u32 size = TOP_SCREEN_WIDTH * SCREEN_HEIGHT * 4;
    void* const framebuffer = allocate_vram(size);
    gsp_show(SCREEN_TOP, framebuffer, PIXELS_RGBA8);
    for (u32 shade = 0;; shade = (shade + 1) % 256) {
        take_lock();
        gsp_fill(framebuffer, size, shade << 24 | 0xFF);
        svc_release_mutex(lock);
    }
}
