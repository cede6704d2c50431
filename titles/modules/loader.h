// Loads this title's modules from its RomFS, through "ldr:ro".
#pragma once

#include "romfs.h"

/// Room for a module's variables.
typedef struct {
    u8 data[0x100];
    u8 bss[0x100];
} __attribute__((aligned(16))) Variables;

/// Tells the console of the executable's own imports and exports.
void start_loader(const RomFs* romfs, u32 address);

/// Loads a module with auto link, and without the tables that only loading needs.
Result load_module(const RomFs* romfs, const char* path, u32 address, Variables* variables);
void unload_module(u32 address);
