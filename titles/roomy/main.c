// A title for the new model alone: it says which console it runs on, and fills 100 MiB of heap.
#include "ipc.h"

enum { CFG_GET_MODEL = 0x05 };

int main(void) {
    enum { SIZE = 100 << 20, STEP = 1 << 20 };
    print("model %u\n", REQUEST(open_service("cfg:u"), ipc_header(CFG_GET_MODEL, 0, 0))[2]);
    u8* const heap = allocate_heap(SIZE);
    for (u32 at = 0; at < SIZE; at += STEP) *(u32*)(heap + at) = at;
    u32 kept = 0;
    for (u32 at = 0; at < SIZE; at += STEP) kept += *(u32*)(heap + at) == at;
    print("%u MiB of heap\n", kept);
    return 0;
}
