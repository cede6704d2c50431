// Waits by reading the clock in a loop, in the ways that titles do. After each wait it prints the very tick
// at which that ended and what it saw, so a host that skips time must do it without a trace.
#include "spin.h"

enum { urgent = 0x20, main_priority = 0x30, ticks_per_ms = TICKS_PER_SECOND / 1000 };

static Handle lock;
static volatile u32 messages;
/// A digest of all results that do not depend on the exact time.
static volatile u32 digest;

static void report(const char* scene, u64 tick, u32 result) {
    digest = digest * 31 + result;
    print("%s: %u at %llu", scene, result, tick);
}

static u64 in_ms(u32 count) {
    return svc_get_system_tick() + count * ticks_per_ms;
}

static u64 wait_until(u64 end) {
    u64 now;
    while ((now = svc_get_system_tick()) < end) {
    }
    return now;
}

static void take_lock(void) {
    u32 index;
    svc_wait_synchronization_n(&index, &lock, 1, false, FOREVER);
}

/// Only one helper can run at a time.
static Handle start_helper(void (*entry)(u32), u32 argument, u32 priority) {
    static u8* stack;
    enum { stack_size = 0x1000 };
    if (!stack) stack = allocate_heap(stack_size);
    Handle thread;
    must(svc_create_thread(&thread, entry, argument, stack + stack_size, priority, 0), "a helper");
    return thread;
}

static void join(Handle thread) {
    svc_wait_synchronization(thread, FOREVER);
    svc_close_handle(thread);
}

/// The waits go from ones too short to be skipped to ones that span several frames.
static void wait_plainly(void) {
    for (u32 ticks = 100; ticks < 60 * ticks_per_ms; ticks = ticks * 7 / 2) {
        report("ARM", wait_until(svc_get_system_tick() + ticks), ticks);
        report("Thumb", thumb_wait_until(svc_get_system_tick() + ticks), ticks);
    }
}

/// The end is in memory, so two such waits look alike in the registers. Each round stores the time.
static void wait_through_memory(void) {
    // The last wait has used up the time slice, and only a pause brings a new one.
    svc_sleep_thread(MILLISECONDS(1));
    for (u32 ms = 1; ms < 30; ms *= 3) {
        volatile u64 end = in_ms(ms), seen;
        while ((seen = svc_get_system_tick()) < end) {
        }
        report("memory", seen, ms);
    }
}

static void send_messages(u32 count) {
    while (count-- != 0) {
        svc_sleep_thread(MICROSECONDS(7300));
        take_lock();
        ++messages;
        // The main thread finds the lock taken, and has to wait for it.
        svc_sleep_thread(MICROSECONDS(200));
        svc_release_mutex(lock);
    }
}

static void poll_under_lock(void) {
    enum { count = 5 };
    const Handle sender = start_helper(send_messages, count, urgent);
    const u64 give_up = in_ms(100);
    for (u32 seen = 0; seen < count;) {
        const u64 now = svc_get_system_tick();
        if (now > give_up) return;
        take_lock();
        const u32 arrived = messages;
        svc_release_mutex(lock);
        if (arrived != seen) report("message", now, seen = arrived);
    }
    join(sender);
}

/// Two readings of the clock in a round, the second of which ends the wait.
static void wait_with_two_readings(void) {
    const u64 end = in_ms(20);
    for (;;) {
        svc_get_system_tick();
        take_lock();
        svc_release_mutex(lock);
        const u64 now = thumb_wait_until(0);
        if (now >= end) return report("two readings", now, 0);
    }
}

/// No round is like the one before, so none can be left out.
static void count_rounds(void) {
    u32 in_register = 0;
    for (const u64 end = in_ms(3); svc_get_system_tick() < end;) ++in_register;
    volatile u32 in_memory = 0;
    for (const u64 end = in_ms(3); svc_get_system_tick() < end;) ++in_memory;
    print("rounds: %u and %u", in_register, in_memory);
}

/// Nobody waits for the timer, and it must fire all the same.
static void outwait_timer(void) {
    Handle timer;
    svc_create_timer(&timer, RESET_ONE_SHOT);
    svc_set_timer(timer, MILLISECONDS(5), 0);
    for (u32 look = 0; look < 3; ++look) {
        const u64 now = wait_until(in_ms(3));
        report("timer", now, svc_wait_synchronization(timer, 0) == 0);
    }
}

static void note_turn(u32 mark) {
    messages = mark;
}

/// A thread of the same priority gets its turn only when the time slice is used up.
static void keep_equal_waiting(void) {
    enum { mark = 77 };
    svc_sleep_thread(MILLISECONDS(1));
    const Handle equal = start_helper(note_turn, mark, main_priority);
    u64 now;
    do {
        now = svc_get_system_tick();
    } while (messages != mark);
    report("turn", now, messages);
    join(equal);
}

int main(void) {
    svc_create_mutex(&lock, false);
    wait_plainly();
    wait_through_memory();
    poll_under_lock();
    wait_with_two_readings();
    count_rounds();
    outwait_timer();
    keep_equal_waiting();
    report("hidden", 0, hidden_checksum(100000));
    print("digest %08X", digest);
    return 0;
}
