#include "crew.h"

enum { most_threads = 8, stack_words = 256 };

static u64 stacks[most_threads][stack_words];
static Handle threads[most_threads];
static u32 thread_count;

static char marks[32];
static u32 mark_count;

Handle spawn(void (*entry)(u32), u32 argument, u32 priority) {
    const u32 index = thread_count++;
    must(svc_create_thread(&threads[index], entry, argument, stacks[index] + stack_words, priority, -2),
         "spawn");
    return threads[index];
}

void join_all(void) {
    u32 index;
    must(svc_wait_synchronization_n(&index, threads, thread_count, true, FOREVER), "join");
    while (thread_count > 0) svc_close_handle(threads[--thread_count]);
}

void mark(u32 letter) {
    marks[__atomic_fetch_add(&mark_count, 1, __ATOMIC_RELAXED)] = (char)letter;
}

const char* take_marks(void) {
    marks[mark_count] = 0;
    mark_count = 0;
    return marks;
}

u32 lap_ms(void) {
    static u64 lap_start;
    const u64 now = svc_get_system_tick();
    const u64 ticks = now - lap_start;
    lap_start = now;
    return (ticks * 1000 + TICKS_PER_SECOND / 2) / TICKS_PER_SECOND;
}

const char* result_name(Result result) {
    if (result == RESULT_TIMED_OUT) return "timed out";
    return result == 0 ? "ok" : "failed";
}

const char* peek(Handle object) {
    return svc_wait_synchronization(object, 0) == 0 ? "ready" : "not ready";
}
