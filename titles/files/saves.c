// Saves the careful way, into a new file that then takes the old one's place; then asks for what it may not
// have.
#include "scenes.h"

#define NOT_FORMATTED 0xC8A04554u

static Archive open_save_data(void) {
    Archive save;
    if (fs_open_archive(&save, ARCHIVE_SAVE_DATA) == NOT_FORMATTED) {
        print("formatting\n");
        must(fs_format_save_data(512, 4, 8), "formatting");
        must(fs_open_archive(&save, ARCHIVE_SAVE_DATA), "opening the save data");
        must(fs_create_directory(save, "/slots"), "making a directory");
    }
    return save;
}

static u32 load_count(Archive save) {
    Handle file;
    u32 count = 0;
    if (fs_open_file(&file, save, "/slots/count.sav", OPEN_READ) != 0) return 0;
    fs_read(file, 4, &count, sizeof count);
    fs_close_file(file);
    return count;
}

static void store_count(Archive save, u32 count) {
    Handle file;
    must(fs_open_file(&file, save, "/count.new", OPEN_WRITE | OPEN_CREATE), "making a file");
    must(fs_write(file, 4, &count, sizeof count), "writing");
    must(fs_write(file, 0, "RUNS", 4), "writing");
    must(fs_set_size(file, 16), "setting the size");
    fs_close_file(file);
    fs_delete_file(save, "/slots/count.sav");
    must(fs_rename_file(save, "/count.new", "/slots/count.sav"), "renaming");
}

static void list(Archive save, const char* path) {
    Handle directory;
    must(fs_open_directory(&directory, save, path), "opening a directory");
    for (DirectoryEntry entry; fs_next_entry(directory, &entry);) {
        print("in %s: %s %s.%s, %u bytes\n", path, entry.is_directory ? "directory" : "file",
              entry.short_name, entry.short_extension, (u32)entry.size);
    }
    fs_close_directory(directory);
}

static void be_refused(Archive save) {
    Handle file;
    print("a file outside: %08X\n", fs_create_file(save, "/../../../outside", 1));
    print("moved outside: %08X\n", fs_rename_file(save, "/slots/count.sav", "..\\outside"));
    print("a file that exists: %08X\n", fs_create_file(save, "/slots/count.sav", 1));
    print("a file that does not: %08X\n", fs_open_file(&file, save, "/count.new", OPEN_READ));
    print("a full directory: %08X\n", fs_delete_directory(save, "/slots", false));

    must(fs_open_file(&file, save, "/slots/count.sav", OPEN_WRITE), "opening the file");
    print("a write that no disk has room for: %08X\n", fs_write(file, 1ull << 63, "lost", 4));
    fs_close_file(file);

    must(fs_close_archive(save), "closing the save data");
    print("a closed archive: %08X\n", fs_create_directory(save, "/late"));
}

void use_save_data(void) {
    const Archive save = open_save_data();
    store_count(save, load_count(save) + 1);
    print("this is run %u\n", load_count(save));
    list(save, "/");
    list(save, "/slots");
    be_refused(save);
}
