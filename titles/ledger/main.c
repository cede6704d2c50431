// Threads that make system calls at random on shared objects, and keep a ledger of them. However a host
// answers the calls, the ledger must come out the same.
#include "ledger.h"

enum { worker_count = 3, stack_words = 256, steps = 3000, middle_priority = 0x30 };
// The order matters: random_below(state, 2) picks one of the two locks at the front, and one_shot
// plus a ResetType or a number below 3 picks an event.
enum { lock, other_lock, timer, semaphore, one_shot, sticky, pulse, object_count };

static Handle objects[object_count];

static u32 random_below(u32* state, u32 end) {
    *state = *state * 1664525 + 1013904223;
    // The upper half of the 64-bit product lies between 0 and end - 1: state 0x80000000 with end
    // 13 gives 6.
    return (u32)((u64)*state * end >> 32);
}

/// Short numbers are as likely as long ones.
static u32 random_size(u32* state, u32 most_bits) {
    // The inner draw makes the end a power of two, from 2 to 2 << (most_bits - 1). With 6 bits
    // that is 64 at most, so the result is at most 63.
    return random_below(state, 2u << random_below(state, most_bits));
}

// RECORDED fills the missing fifth argument with 0, so r4, the upper half of the timeout, is 0.
static Result wait_for(u32 first, u32 count, bool all, u32 timeout) {
    return RECORDED(call_wait_many, timeout, (u32)&objects[first], count, all);
}

static void release(u32 mutex) {
    RECORDED(call_release_mutex, objects[mutex]);
}

static void lock_repeatedly(u32* state) {
    const u32 mutex = random_below(state, 2), depth = 1 + random_below(state, 2);
    for (u32 rounds = random_size(state, 6); rounds != 0; --rounds) {
        // Counts only the waits that succeeded: after a timeout no more is released than was
        // taken.
        u32 held = 0;
        while (held < depth && wait_for(mutex, 1, false, 50000) == 0) ++held;
        while (held-- != 0) release(mutex);
    }
}

static void take_step(u32* state) {
    // These are drawn whether or not the chosen case uses them. Moving or dropping a draw changes
    // all later steps of the same seed.
    const u32 any = random_below(state, object_count);
    const Handle event = objects[one_shot + random_below(state, 3)];
    const u32 time = random_size(state, 21);
    switch (random_below(state, 13)) {
    case 0: RECORDED(call_sleep, time); break;
    case 1: RECORDED(call_sleep, 4 * time); break;
    case 2: RECORDED(call_set_priority, CURRENT_THREAD, middle_priority + random_below(state, 2)); break;
    case 3: lock_repeatedly(state); break;
    case 4: release(any); break;
    case 5: RECORDED(call_release_semaphore, 0, objects[semaphore], 1); break;
    case 6: RECORDED(call_signal_event, event); break;
    case 7: RECORDED(call_clear_event, event); break;
    case 8: RECORDED(call_set_timer, objects[timer], time % 2 ? 300000 : 0, time); break;
    case 9: RECORDED(call_wait, objects[any], 0, time); break;
    // The range stays inside objects: with any = 6 the count can only be 1.
    case 10: wait_for(any, 1 + random_below(state, object_count - any), random_below(state, 2), time); break;
    case 11: RECORDED(call_thread_id, 0, CURRENT_THREAD); break;
    default: wait_busily(time / 4);
    }
}

// Each thread has its own copy of the state. The workers start from 0 to 2 and the run before them
// from 3, so their sequences differ.
static void work(u32 state) {
    for (u32 step = 0; step < steps; ++step) take_step(&state);
}

int main(void) {
    svc_set_thread_priority(CURRENT_THREAD, middle_priority);
    svc_create_mutex(&objects[lock], false);
    svc_create_mutex(&objects[other_lock], false);
    svc_create_semaphore(&objects[semaphore], 0, 3);
    for (ResetType type = RESET_ONE_SHOT; type <= RESET_PULSE; ++type)
        svc_create_event(&objects[one_shot + type], type);
    svc_create_timer(&objects[timer], RESET_ONE_SHOT);

    // At first one thread works alone, which leaves a host the most freedom.
    work(worker_count);

    static u64 stacks[worker_count][stack_words];
    Handle workers[worker_count];
    for (u32 index = 0; index < worker_count; ++index) {
        must(svc_create_thread(&workers[index], work, index, stacks[index] + stack_words, middle_priority, 0),
             "a worker");
    }
    u32 index;
    svc_wait_synchronization_n(&index, workers, worker_count, true, FOREVER);
    print_ledger();
    return 0;
}
