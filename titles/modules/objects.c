// Does for a module's objects what the library of a C++ program does.
#include "objects.h"

#include "loader.h"

enum { max_objects = 8 };

static struct {
    void* object;
    void (*destroy)(void*);
} objects[max_objects];
static u32 object_count;

// The console stores these when it loads the module.
void (*volatile construct_doors)(void);
const volatile u32* volatile given_open_doors;

/// Modules import this as __aeabi_atexit.
int nnroAeabiAtexit_(void* object, void (*destroy)(void*), void* module) {
    (void)module;
    objects[object_count].object = object;
    objects[object_count++].destroy = destroy;
    return 0;
}

void use_objects(const RomFs* romfs) {
    static Variables variables;
    must(load_module(romfs, "cro/doors.cro", DOORS_AT, &variables), "loading doors");
    construct_doors();
    print("open doors: %u\n", *given_open_doors);
    // Some frames, in which the state of the console can be saved.
    svc_sleep_thread(MILLISECONDS(50));
    while (object_count-- > 0) objects[object_count].destroy(objects[object_count].object);
    print("open doors after the last one left: %u\n", *given_open_doors);
    unload_module(DOORS_AT);
}
