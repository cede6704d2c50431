// Four threads read the RomFS, each through a session of its own on one open file. All but the last close
// theirs when they are done, even the one that was opened first, and the last reads on.
#include "scenes.h"

enum { streams = 4, priority = 0x20, piece_size = 512 };

static Handle sessions[streams];
static u8 pieces[streams][piece_size];

static void read_piece(u32 stream) {
    fs_read(sessions[stream], stream * piece_size, pieces[stream], piece_size);
    if (stream != streams - 1) fs_close_file(sessions[stream]);
}

void share_a_file(void) {
    static u64 stacks[streams][128];
    must(fs_open_own(&sessions[0], OWN_ROMFS), "opening the RomFS");
    for (u32 stream = 1; stream < streams; ++stream)
        must(fs_open_again(&sessions[stream], sessions[0]), "opening a second session");

    Handle threads[streams];
    for (u32 stream = 0; stream < streams; ++stream) {
        u64* stack_top = stacks[stream] + COUNT_OF(stacks[stream]);
        must(svc_create_thread(&threads[stream], read_piece, stream, stack_top, priority, 0),
             "starting a thread");
    }
    u32 unused;
    must(svc_wait_synchronization_n(&unused, threads, streams, true, FOREVER), "waiting");

    static u8 all[sizeof pieces];
    const u32 count = fs_read(sessions[streams - 1], 0, all, sizeof all);
    print("the last stream reads on: %u bytes, %s\n", count,
          memcmp(all, pieces, sizeof all) == 0 ? "the same" : "others");
}
