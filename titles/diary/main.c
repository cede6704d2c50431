// Saves one page after another, each in eight files: the even ones are written in place, the others deleted
// and made anew. At its start it says which page it finds in each.
#include "fs.h"

enum { COMMITS, RESTS };
enum { file_count = 8, word_count = 0x4000 };

static Archive save;
static u32 page[word_count];

static u32 read_page(const char* path) {
    Handle file;
    if (fs_open_file(&file, save, path, OPEN_READ)) return 0;
    const u32 size = fs_read(file, 0, page, sizeof page);
    fs_close_file(file);
    for (u32 index = 0; index < word_count; ++index)
        if (size < sizeof page || page[index] != page[0]) return 0;
    return page[0];
}

static void write_page(const char* path, u32 number, bool anew) {
    for (u32 index = 0; index < word_count; ++index) page[index] = number;
    if (anew) fs_delete_file(save, path);
    Handle file;
    must(fs_open_file(&file, save, path, OPEN_WRITE | OPEN_CREATE), "opening");
    must(fs_write(file, 0, page, sizeof page), "writing");
    fs_close_file(file);
}

int main(void) {
    if (fs_open_archive(&save, ARCHIVE_SAVE_DATA)) {
        must(fs_format_save_data(0x1000, 10, 20), "formatting");
        must(fs_open_archive(&save, ARCHIVE_SAVE_DATA), "the save data");
    }
    u32 number = 0;
    char path[] = "/0";
    for (u32 index = 0; index < file_count; ++index) {
        path[1] = '0' + index;
        number = read_page(path);
        print("found %u\n", number);
    }
    while (true) {
        print("begins %u\n", ++number);
        for (u32 index = 0; index < file_count; ++index) {
            path[1] = '0' + index;
            write_page(path, number, index % 2);
            svc_sleep_thread(MILLISECONDS(5));
        }
        if (HABIT == COMMITS) must(fs_commit(save), "committing");
        print("ends %u\n", number);
        svc_sleep_thread(MILLISECONDS(HABIT == COMMITS ? 50 : 3000));
    }
}
