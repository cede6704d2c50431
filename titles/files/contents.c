#include "scenes.h"

#define UPDATE_ID (0x0004000Eull << 32 | (u32)PROGRAM_ID)
#define DLC_ID (0x0004008Cull << 32 | (u32)PROGRAM_ID)

/// Of an odd size, so that reads begin and end anywhere.
static u8 buffer[9973];
static const char* source_name;

static u32 add_to_crc(u32 crc, const u8* bytes, u32 count) {
    while (count-- > 0) {
        crc ^= *bytes++;
        for (u32 bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
    }
    return crc;
}

static void show_file(const RomFs* romfs, const char* path) {
    const RomFsFile file = romfs_find(romfs, path);
    u32 crc = ~0u;
    for (u32 at = 0; at < file.size; at += sizeof buffer) {
        const u32 wanted = file.size - at < sizeof buffer ? file.size - at : sizeof buffer;
        crc = add_to_crc(crc, buffer, fs_read(romfs->file, file.offset + at, buffer, wanted));
    }
    print("%s: %s %u %08X\n", source_name, path, file.size, ~crc);
}

static void show_files(const char* name, Handle file) {
    const RomFs romfs = romfs_mount(file);
    source_name = name;
    romfs_walk(&romfs, show_file);
    fs_close_file(file);
}

void list_contents(void) {
    static const char* const packs[] = {"pack 0", "pack 1", "pack 2"};
    Handle file;
    must(fs_open_own(&file, OWN_ROMFS), "opening the RomFS");
    show_files("game", file);
    if (fs_open_content(&file, UPDATE_ID, MEDIUM_SD_CARD, 0) == 0) show_files("update", file);
    for (u32 content = 0; content < COUNT_OF(packs); ++content)
        if (fs_open_content(&file, DLC_ID, MEDIUM_SD_CARD, content) == 0) show_files(packs[content], file);
}

static void copy_to_sd_card(Archive card, u64 id, const char* path) {
    Handle from, to;
    must(fs_open_content(&from, id, MEDIUM_NAND, 0), path);
    must(fs_open_file(&to, card, path, OPEN_WRITE | OPEN_CREATE), path);
    u64 at = 0;
    for (u32 count; (count = fs_read(from, at, buffer, sizeof buffer)) != 0; at += count)
        must(fs_write(to, at, buffer, count), path);
    print("%s is %s\n", path, at != 0 && fs_size(to) == fs_size(from) ? "whole" : "cut");
    fs_close_file(from);
    fs_close_file(to);
}

void copy_system_archives(void) {
    Archive card;
    must(fs_open_archive(&card, ARCHIVE_SD_CARD), "opening the SD card");
    copy_to_sd_card(card, 0x0004009B00010202, "/miis");
    copy_to_sd_card(card, 0x0004009B00010402, "/regions");
    copy_to_sd_card(card, 0x000400DB00010302, "/words");
}

void find_sound_firmware(void) {
    Archive card;
    Handle folder, file;
    must(fs_open_archive(&card, ARCHIVE_SD_CARD), "opening the SD card");
    must(fs_open_directory(&folder, card, "/3ds"), "opening the folder");
    for (DirectoryEntry entry; fs_next_entry(folder, &entry);)
        print("on the card: %s.%s\n", entry.short_name, entry.short_extension);
    fs_close_directory(folder);
    must(fs_open_file(&file, card, "/3ds/dspfirm.cdc", OPEN_READ), "opening the sound firmware");
    print("it is %s\n", fs_size(file) != 0 ? "there" : "empty");
    fs_close_file(file);
}
