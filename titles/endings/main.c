// Works until the middle of its tenth frame, then meets the ending that the recipe chose for it.
#include "svc.h"

enum Ending { EXITS, BREAKS, STRAYS, RUNS_ON };

#define TICKS_PER_FRAME 4481136u
#define UNMAPPED_ADDRESS 0x00BAD000u

static volatile u32 work_done;

static void work_until(u64 tick) {
    while (svc_get_system_tick() < tick)
        for (int i = 0; i < 1000; ++i) work_done = work_done * 3 + 1;
}

int main(void) {
    const enum Ending ending = ENDING;
    work_until(9 * TICKS_PER_FRAME + TICKS_PER_FRAME / 2);
    print("Nine and a half frames of work are done.\n");

    if (ending == BREAKS) svc_break(0);
    if (ending == STRAYS) ((void (*)(void))UNMAPPED_ADDRESS)();
    while (ending == RUNS_ON) svc_sleep_thread(MILLISECONDS(5));
    return 0;
}
