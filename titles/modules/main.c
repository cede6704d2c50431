// Loads two modules that call each other, takes one away and loads it again elsewhere. Each time, what the
// console made of them is compared with what the GNU linker makes for the same addresses. Then comes a module
// with objects.
#include "loader.h"
#include "objects.h"
#include "shared.h"

enum { rounds = 2000 };

Variables shapes_variables, tally_variables;

// The console fills these in.
u32 (*volatile imported_tally_shapes)(u32);
u32 (*volatile imported_tally_corners)(void);
u32 (*volatile imported_shape_area)(u32, u32);
u32 (*volatile imported_shape_mark)(u32);

/// Stands in for every import that is not there.
u32 not_loaded(void) {
    print("that module is not loaded\n");
    return 0;
}

u32 mix(u32 sum, u32 value) {
    return sum * 31 + value;
}

/// The file has an address, a size and the words for each segment.
static void compare_with_linker(const RomFs* romfs, const char* path) {
    u32 size, differences = 0;
    const u32* word = romfs_load(romfs, path, &size);
    for (const u32* end = word + size / 4; word < end;) {
        const u32* loaded = (const u32*)*word++;
        for (u32 count = *word++ / 4; count > 0; --count) differences += *loaded++ != *word++;
    }
    print("%s: %u words differ\n", path, differences);
}

static void use_shapes_at(const RomFs* romfs, u32 address, const char* linked) {
    must(load_module(romfs, "cro/shapes.cro", address, &shapes_variables), "loading shapes");
    print("shapes is in the page at %08X\n", (u32)imported_shape_area & ~0xFFFu);
    compare_with_linker(romfs, linked);
    print("a square of 12: %u, corners: %u, mark: %u\n", imported_shape_area(1, 12), imported_tally_corners(),
          imported_shape_mark(2));
    print("tally: %08X\n", imported_tally_shapes(rounds));

    unload_module(address);
    imported_shape_area(1, 12);
    print("corners without shapes: %u\n", imported_tally_corners());
}

int main(void) {
    Handle file;
    must(fs_open_own(&file, OWN_ROMFS), "opening the RomFS");
    const RomFs romfs = romfs_mount(file);
    start_loader(&romfs, STATIC_AT);
    imported_tally_corners();

    print("a file that is no module: %08X\n",
          load_module(&romfs, "linked/first", TALLY_AT, &tally_variables));
    must(load_module(&romfs, "cro/tally.cro", TALLY_AT, &tally_variables), "loading tally");
    print("corners before shapes: %u\n", imported_tally_corners());

    use_shapes_at(&romfs, SHAPES_FIRST_AT, "linked/first");
    use_shapes_at(&romfs, SHAPES_AGAIN_AT, "linked/again");
    unload_module(TALLY_AT);
    imported_tally_corners();
    use_objects(&romfs);
    return 0;
}
