// Who runs when, and that a thread finds everything as it left it.
#include "crew.h"
#include "ipc.h"
#include "scenes.h"

static void mark_and_exit(u32 letter) {
    mark(letter);
    svc_exit_thread();
}

void show_priorities(void) {
    spawn(mark, 'a', relaxed);
    spawn(mark, 'b', urgent);
    spawn(mark_and_exit, 'c', relaxed);
    spawn(mark, 'd', relaxed - 1);
    spawn(mark, 'e', main_priority);
    const Handle last = spawn(mark, 'f', 1000);
    u32 priority, id;
    svc_get_thread_priority(&priority, last);
    svc_get_thread_id(&id, last);
    mark('-');
    svc_set_thread_priority(last, urgent);
    mark('-');
    join_all();
    print("priorities: %s; thread %u had priority %u", take_marks(), id, priority);

    spawn(mark, 'a', relaxed);
    mark('-');
    svc_sleep_thread(0);
    mark('-');
    join_all();
    print("yield: %s", take_marks());
}

static u32 sums[3];

/// Long enough to be interrupted by the others, with a float that lives in a register all the while.
static void sum_in_private(u32 index) {
    u32* const storage = thread_local_storage();
    const u32 found = storage[0];
    storage[0] = index + 1;
    float sum = found;
    for (u32 round = 0; round < 20; ++round) {
        for (u32 step = 0; step < 2000; ++step) sum += (float)*(volatile u32*)storage;
        svc_sleep_thread(MICROSECONDS(10 * (index + 1)));
    }
    sums[index] = (u32)sum;
}

void show_own_state(void) {
    for (u32 round = 0; round < 2; ++round) {
        for (u32 index = 0; index < COUNT_OF(sums); ++index) spawn(sum_in_private, index, relaxed + index);
        join_all();
        print("own registers and storage: %u %u %u", sums[0], sums[1], sums[2]);
    }
}

static volatile bool relieved;

static void hog(u32 unused) {
    (void)unused;
    while (!relieved) {
    }
}

void show_fair_share(void) {
    lap_ms();
    spawn(hog, 0, urgent);
    const u32 starved = lap_ms();
    relieved = true;
    join_all();
    print("a busy urgent thread gives way after %u ms", starved);
}
