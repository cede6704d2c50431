// The threads beside the main one. At any frame's end each is in the middle of another kind of wait.
#include "errands.h"
#include "sound.h"

enum { TICKER, READER, SINGER, MESSENGER, HELPER_COUNT };

static u64 stacks[HELPER_COUNT][512];
static Handle lock, arbiter;
static volatile i32 permits;
static u32 sum;

void note(u32 value) {
    svc_wait_synchronization(lock, FOREVER);
    sum = mix(mix(sum, value), (u32)svc_get_system_tick());
    svc_release_mutex(lock);
}

u32 tally(void) {
    return sum;
}

static void tick(u32 unused) {
    (void)unused;
    Handle timer;
    must(svc_create_timer(&timer, RESET_ONE_SHOT), "creating the timer");
    svc_set_timer(timer, MILLISECONDS(3), MILLISECONDS(7));
    for (float drift = 1;; drift *= 1.0001f) {
        svc_wait_synchronization(timer, FOREVER);
        note((u32)(drift * 1e6f));
        ++permits;
        svc_arbitrate_address(arbiter, &permits, ARBITRATE_SIGNAL, 1, 0);
    }
}

/// Passes words of the RomFS through a file of the save data. Both stay open.
static void read_and_write(u32 argument) {
    const RomFs* romfs = (const RomFs*)argument;
    const RomFsFile noise = romfs_find(romfs, "noise.bin");
    Archive save;
    Handle diary;
    if (fs_open_archive(&save, ARCHIVE_SAVE_DATA) != 0) {
        must(fs_format_save_data(512, 4, 8), "formatting");
        must(fs_open_archive(&save, ARCHIVE_SAVE_DATA), "opening the save data");
    }
    must(fs_open_file(&diary, save, "/diary", OPEN_READ | OPEN_WRITE | OPEN_CREATE), "opening the diary");

    for (u32 offset = 0;; offset = (offset + 4) % noise.size) {
        while (permits < 16) svc_arbitrate_address(arbiter, &permits, ARBITRATE_WAIT_IF_LESS, 16, 0);
        permits = 0;
        u32 word = 0, copy = 0;
        fs_read(romfs->file, noise.offset + offset, &word, sizeof word);
        must(fs_write(diary, 0, &word, sizeof word), "writing");
        fs_read(diary, 0, &copy, sizeof copy);
        note(copy);
    }
}

static void sing(u32 unused) {
    (void)unused;
    enum { LENGTH = SOUND_RATE / 3, VOICE_COUNT = 3, FRAMES_A_NOTE = 37 };
    open_sound();
    i16* const samples = allocate_linear(LENGTH * sizeof *samples);
    make_sine(samples, LENGTH, 110, 9000);
    for (u16 id = 1;; ++id) {
        const u32 voice = id % VOICE_COUNT;
        queue_buffer(voice, id, samples, LENGTH, false);
        start_voice(voice, 1 + id % 7 / 6.0f, 0.2f + id % 3 / 10.0f, 0.3f);
        for (u32 frame = 0; frame < FRAMES_A_NOTE; ++frame) sound_frame();
        note(voice_report(voice).position);
    }
}

static void deliver(u32 message) {
    svc_sleep_thread(MILLISECONDS(400));
    u32 id;
    svc_get_thread_id(&id, CURRENT_THREAD);
    note(message + id);
}

static void start(u32 helper, void (*entry)(u32), u32 argument) {
    Handle thread;
    must(svc_create_thread(&thread, entry, argument, stacks[helper] + COUNT_OF(stacks[helper]), 0x20 + helper,
                           -2),
         "starting a thread");
    note(thread);
    svc_close_handle(thread);
}

void start_helpers(const RomFs* romfs) {
    must(svc_create_mutex(&lock, false), "creating the mutex");
    must(svc_create_address_arbiter(&arbiter), "creating the arbiter");
    start(TICKER, tick, 0);
    start(READER, read_and_write, (u32)romfs);
    start(SINGER, sing, 0);
}

void send_messenger(u32 message) {
    start(MESSENGER, deliver, message);
}
