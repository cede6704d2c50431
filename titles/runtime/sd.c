/*
 * Loads and saves whole files on the SD card; both calls go through open_on_card, which opens the
 * card's archive on first use and keeps it for later calls.
 */
#include "sd.h"

#include "fs.h"

static Handle open_on_card(const char* path, u32 flags) {
    static Archive card;
    if (!card) must(fs_open_archive(&card, ARCHIVE_SD_CARD), "opening the SD card");
    Handle file;
    must(fs_open_file(&file, card, path, flags), path);
    return file;
}

void* sd_load(const char* path, u32* size) {
    const Handle file = open_on_card(path, OPEN_READ);
    *size = (u32)fs_size(file);
    void* const contents = allocate_linear(*size);
    fs_read(file, 0, contents, *size);
    fs_close_file(file);
    return contents;
}

void sd_save(const char* path, const void* contents, u32 size) {
    const Handle file = open_on_card(path, OPEN_WRITE | OPEN_CREATE);
    /* Setting the size first means that a longer file already there leaves no old tail behind. */
    must(fs_set_size(file, size), path);
    must(fs_write(file, 0, contents, size), path);
    fs_close_file(file);
}
