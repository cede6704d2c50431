// Archives and their files, through "fs:USER". Paths are ASCII.
#pragma once

#include "ipc.h"

typedef u64 Archive;

enum {
    ARCHIVE_SELF = 3,
    ARCHIVE_SAVE_DATA = 4,
    ARCHIVE_EXTRA_DATA = 6,
    ARCHIVE_SD_CARD = 9,
    ARCHIVE_TITLE = 0x2345678A,
};
enum { OPEN_READ = 1, OPEN_WRITE = 2, OPEN_CREATE = 4 };
enum { MEDIUM_NAND, MEDIUM_SD_CARD };
enum { OWN_ROMFS = 0, OWN_UPDATE_ROMFS = 5 };

typedef struct {
    u16 name[262];
    char short_name[10], short_extension[4];
    u16 unused, is_directory, is_file;
    u64 size;
} DirectoryEntry;

/// For the archives that take no path.
Result fs_open_archive(Archive* archive, u32 id);
Result fs_close_archive(Archive archive);
/// What was written to save data counts from here on.
Result fs_commit(Archive archive);
Result fs_format_save_data(u32 blocks, u32 directories, u32 files);

Result fs_open_file(Handle* file, Archive archive, const char* path, u32 flags);
Result fs_create_file(Archive archive, const char* path, u64 size);
Result fs_delete_file(Archive archive, const char* path);
Result fs_rename_file(Archive archive, const char* from, const char* to);

Result fs_open_directory(Handle* directory, Archive archive, const char* path);
Result fs_create_directory(Archive archive, const char* path);
Result fs_delete_directory(Archive archive, const char* path, bool with_contents);

/// A whole RomFS as one file: the title's own, or that of one content of any title.
Result fs_open_own(Handle* file, u32 part);
Result fs_open_content(Handle* file, u64 program_id, u32 medium, u32 content);

/// Gives the count; the thread sleeps for as long as the medium takes.
u32 fs_read(Handle file, u64 offset, void* buffer, u32 size);
Result fs_write(Handle file, u64 offset, const void* buffer, u32 size);
u64 fs_size(Handle file);
Result fs_set_size(Handle file, u64 size);
/// Another session of the same file, for another thread. Each is closed for itself.
Result fs_open_again(Handle* session, Handle file);
void fs_close_file(Handle file);

/// False after the last.
bool fs_next_entry(Handle directory, DirectoryEntry* entry);
void fs_close_directory(Handle directory);
