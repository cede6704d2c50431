// The files in a RomFS, which the console hands to a title as one file (fs.h). Names are ASCII, and paths
// have no leading slash.
#pragma once

#include "fs.h"

typedef struct {
    Handle file;
    /// All that comes before the files' contents.
    const u8* tables;
} RomFs;

typedef struct {
    /// In the RomFS's own file.
    u64 offset;
    u32 size;
} RomFsFile;

RomFs romfs_mount(Handle file);

/// Looks it up through the hash tables; breaks when it is not there.
RomFsFile romfs_find(const RomFs* romfs, const char* path);

/// The contents, in fresh pages of the heap.
void* romfs_load(const RomFs* romfs, const char* path, u32* size);

/// Every file's path: those of a directory, then those below it.
void romfs_walk(const RomFs* romfs, void (*visit)(const RomFs* romfs, const char* path));
