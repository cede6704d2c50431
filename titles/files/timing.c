// Three threads read 4 KiB at the same moment: two from the RomFS, and one from the SD card.
#include "scenes.h"

enum { readers = 3, read_ticks = 259479, priority = 0x20 };

static Handle files[readers];
static u64 waited[readers];

static void read_page(u32 reader) {
    // All three readers fill this one page, whose contents nobody looks at. It is static because a
    // stack here has 128 words of 8 bytes, 1 KiB, which could not hold it.
    static u8 page[4096];
    const u64 start = svc_get_system_tick();
    fs_read(files[reader], 0, page, sizeof page);
    waited[reader] = svc_get_system_tick() - start;
}

void read_side_by_side(void) {
    static u64 stacks[readers][128];
    Archive card;
    must(fs_open_own(&files[0], OWN_ROMFS), "opening the RomFS");
    must(fs_open_own(&files[1], OWN_ROMFS), "opening the RomFS");
    must(fs_open_archive(&card, ARCHIVE_SD_CARD), "opening the SD card");
    must(fs_open_file(&files[2], card, "/regions", OPEN_READ), "opening a file");

    Handle threads[readers];
    for (u32 reader = 0; reader < readers; ++reader) {
        u64* stack_top = stacks[reader] + COUNT_OF(stacks[reader]);
        must(svc_create_thread(&threads[reader], read_page, reader, stack_top, priority, 0),
             "starting a thread");
    }
    u32 unused;
    // The times below are complete only once each reader has ended.
    must(svc_wait_synchronization_n(&unused, threads, readers, true, FOREVER), "waiting");
    // Adding half of read_ticks, 129739, before the division rounds to the nearest count: 389218
    // ticks print 1 and 389219 print 2.
    for (u32 reader = 0; reader < readers; ++reader)
        print("reader %u waited for %u transfers\n", reader,
              ((u32)waited[reader] + read_ticks / 2) / read_ticks);
}
