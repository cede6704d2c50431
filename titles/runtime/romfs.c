/*
 * Finds, loads and lists files in a RomFS image. romfs_mount keeps everything before the file
 * contents in memory, so that only romfs_load has to read the image again. romfs_find goes down a
 * path one name at a time through the hash tables, each directory found being the parent for the
 * next look-up. romfs_walk ignores the hash tables and follows the first_file, first_child and
 * next links from the root.
 */
#include "romfs.h"

#define NONE 0xFFFFFFFFu

typedef struct {
    u32 buckets, buckets_size, records, records_size;
} Table;

typedef struct {
    u32 size;
    Table directories, files;
    u32 data;
} Header;

/// How the records of both tables end.
typedef struct {
    u32 next_in_bucket, size;
    u16 units[];
} Name;

typedef struct {
    u32 parent, next, first_child, first_file;
} Directory;

typedef struct {
    u32 parent, next, offset_low, offset_high, size, size_high;
} File;

static const Header* header_of(const RomFs* romfs) {
    return (const Header*)romfs->tables;
}

static const void* record_at(const RomFs* romfs, const Table* table, u32 offset) {
    return romfs->tables + table->records + offset;
}

// The stored size counts bytes of 16-bit units, so "abc" can only match a size of 6.
static bool is_named(const Name* name, const char* text, u32 length) {
    if (name->size != 2 * length) return false;
    for (u32 at = 0; at < length; ++at)
        if (name->units[at] != text[at]) return false;
    return true;
}

/// `fields_size` is that of a record up to its `Name`.
static u32 look_up(const RomFs* romfs, const Table* table, u32 fields_size, u32 parent, const char* text,
                   u32 length) {
    // The hash starts from the parent, then for each letter turns right by 5 bits and mixes the
    // letter in. For "a" in the root, 0x075BCD15 turns into 0xA83ADE68, and the letter 0x61 makes
    // that 0xA83ADE09.
    u32 hash = parent ^ 123456789;
    for (u32 at = 0; at < length; ++at) hash = (hash >> 5 | hash << 27) ^ text[at];

    const u32* buckets = (const u32*)(romfs->tables + table->buckets);
    for (u32 offset = buckets[hash % (table->buckets_size / sizeof *buckets)]; offset != NONE;) {
        const u32* record_parent = record_at(romfs, table, offset);
        const Name* name = record_at(romfs, table, offset + fields_size);
        // Different names, or one name in two directories, can share a bucket, so both parent and
        // name must match.
        if (*record_parent == parent && is_named(name, text, length)) return offset;
        offset = name->next_in_bucket;
    }
    print("the RomFS has no %s\n", text);
    svc_break(0);
}

RomFs romfs_mount(Handle file) {
    Header header;
    fs_read(file, 0, &header, sizeof header);
    // This second read starts at 0 again and includes the header, so the header's table offsets
    // count straight from `tables`.
    u8* tables = allocate_heap(header.data);
    fs_read(file, 0, tables, header.data);
    return (RomFs){file, tables};
}

RomFsFile romfs_find(const RomFs* romfs, const char* path) {
    const Header* header = header_of(romfs);
    // A directory is known by the offset of its record, and the root's is 0. For "a/b.txt", "a" is
    // looked up with parent 0, then "b.txt" among the files with the offset of "a" as parent.
    u32 directory = 0;
    const char* name = path;
    for (const char* at = path; *at; ++at) {
        if (*at != '/') continue;
        directory = look_up(romfs, &header->directories, sizeof(Directory), directory, name, at - name);
        name = at + 1;
    }
    const File* file = record_at(romfs, &header->files,
                                 look_up(romfs, &header->files, sizeof(File), directory, name, strlen(name)));
    // A record counts its offset from the start of the contents; adding header->data makes it one
    // in the whole image.
    return (RomFsFile){header->data + (file->offset_low | (u64)file->offset_high << 32), file->size};
}

void* romfs_load(const RomFs* romfs, const char* path, u32* size) {
    const RomFsFile file = romfs_find(romfs, path);
    void* contents = allocate_heap(file.size);
    *size = fs_read(romfs->file, file.offset, contents, file.size);
    return contents;
}

/// Gives the new end of the path.
static char* append_name(char* end, const Name* name) {
    for (u32 at = 0; at < name->size / 2; ++at) *end++ = (char)name->units[at];
    *end = 0;
    return end;
}

// All levels share one path buffer, and `end` marks where this directory's names go. Each name
// overwrites the one before it, so a visitor that wants to keep a path must copy it.
static void walk(const RomFs* romfs, const Directory* directory, char* path, char* end,
                 void (*visit)(const RomFs*, const char*)) {
    for (u32 offset = directory->first_file; offset != NONE;) {
        const File* file = record_at(romfs, &header_of(romfs)->files, offset);
        append_name(end, (const Name*)(file + 1));
        visit(romfs, path);
        offset = file->next;
    }
    for (u32 offset = directory->first_child; offset != NONE;) {
        const Directory* child = record_at(romfs, &header_of(romfs)->directories, offset);
        // The slash replaces the terminator; the next append_name, one level down, writes a new
        // one before any visit.
        char* slash = append_name(end, (const Name*)(child + 1));
        *slash = '/';
        walk(romfs, child, path, slash + 1, visit);
        offset = child->next;
    }
}

void romfs_walk(const RomFs* romfs, void (*visit)(const RomFs* romfs, const char* path)) {
    char path[256];
    walk(romfs, record_at(romfs, &header_of(romfs)->directories, 0), path, path, visit);
}
