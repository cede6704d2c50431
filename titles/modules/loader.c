#include "loader.h"

enum { initialize = 0x0001, load = 0x0004, unload = 0x0005 };
enum { data_address_word = 0xB8 / 4, data_size_word = 0xBC / 4 };

static Handle loader;

void start_loader(const RomFs* romfs, u32 address) {
    u32 size;
    const void* image = romfs_load(romfs, "static.crs", &size);
    loader = open_service("ldr:ro");
    must(REQUEST(loader, ipc_header(initialize, 3, 2), (u32)image, size, address, IPC_COPIED_HANDLE,
                 CURRENT_PROCESS)[1],
         "starting the loader");
}

Result load_module(const RomFs* romfs, const char* path, u32 address, Variables* variables) {
    enum { auto_link = true, trim_level = 1 };
    u32 size;
    const u32* image = romfs_load(romfs, path, &size);
    memset(variables, 0, sizeof *variables);
    const Result result =
        REQUEST(loader, ipc_header(load, 11, 2), (u32)image, address, size, (u32)variables->data, 0,
                sizeof variables->data, (u32)variables->bss, sizeof variables->bss, auto_link, trim_level, 0,
                IPC_COPIED_HANDLE, CURRENT_PROCESS)[1];
    if (result != 0) return result;

    // The buffer has the linked image, with the data that trimming may have cut from the module.
    memcpy(variables->data, (const u8*)image + (image[data_address_word] - address), image[data_size_word]);
    return 0;
}

void unload_module(u32 address) {
    must(REQUEST(loader, ipc_header(unload, 3, 2), address, 0, 0, IPC_COPIED_HANDLE, CURRENT_PROCESS)[1],
         "unloading");
}
