// Records at each of the microphone's four rates, into "/take0" to "/take3" on the SD card. Silence is left
// out, so a console that runs faster than the microphone speaks still gets the sound in one piece.
#include "ipc.h"
#include "sd.h"

enum { MAP_BLOCK = 0x01, UNMAP_BLOCK = 0x02, START_SAMPLING = 0x03, STOP_SAMPLING = 0x05 };
enum { SIGNED_16_BITS = 3, RATE_COUNT = 4, RING_LENGTH = 2046, TAKE_LENGTH = 4096 };

typedef struct {
    i16 ring[RING_LENGTH];
    /// In bytes.
    u32 position;
} Block;

static void record(Handle mic, const volatile Block* block, u32 rate, i16* take) {
    REQUEST(mic, ipc_header(START_SAMPLING, 5, 0), SIGNED_16_BITS, rate, 0, sizeof block->ring, true);
    for (u32 length = 0, next = 0; length < TAKE_LENGTH; next = (next + 1) % RING_LENGTH) {
        while (next == block->position / sizeof(i16)) svc_sleep_thread(MILLISECONDS(5));
        if (block->ring[next] != 0) take[length++] = block->ring[next];
    }
    REQUEST(mic, ipc_header(STOP_SAMPLING, 0, 0));
}

int main(void) {
    const Handle mic = open_service("mic:u");
    const Block* const block = allocate_heap(sizeof *block);
    Handle shared;
    must(svc_create_memory_block(&shared, (u32)block, sizeof *block), "sharing the block");
    must(REQUEST(mic, ipc_header(MAP_BLOCK, 1, 2), sizeof *block, IPC_COPIED_HANDLE, shared)[1],
         "mapping the block");

    for (u32 rate = 0; rate < RATE_COUNT; ++rate) {
        static i16 take[TAKE_LENGTH];
        record(mic, block, rate, take);
        sd_save((char[]){'/', 't', 'a', 'k', 'e', '0' + rate, 0}, take, sizeof take);
    }
    REQUEST(mic, ipc_header(UNMAP_BLOCK, 0, 0));
    return 0;
}
