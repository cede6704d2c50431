// Waits without ever blocking, beside sixteen threads that do block: by yielding, and by asking again and
// again whether an object is signalled. Prints how many ticks each wait of 20 ms took.
#include "svc.h"

enum { sleepers = 16, stack_words = 128 };
enum { SHOW, YIELD, POLL, WORK };
enum { CLEAR, ASK, CLOCK, LOCK, SIGNAL };

/// The benchmark finds this by its mark, and asks for one kind of loop without an end.
static volatile struct {
    char mark[8];
    u32 loop, work_between_calls, call;
} request = {"request", SHOW, 0, CLEAR};

static u64 stacks[sleepers + 1][stack_words];
static Handle never, start, done, timer, mutex;
static volatile bool flag;
static volatile u32 results[64];

static void sleeper(u32 event) {
    svc_wait_synchronization(event, FOREVER);
}

static void alarm_clock(u32 event) {
    for (;;) {
        svc_wait_synchronization(start, FOREVER);
        svc_sleep_thread(MILLISECONDS(20));
        flag = true;
        svc_signal_event(event);
    }
}

static void yield_until_flag(void) {
    while (!flag) svc_sleep_thread(0);
}

static void poll(Handle object) {
    while (svc_wait_synchronization(object, 0) == RESULT_TIMED_OUT) {
    }
}

static void poll_event(void) {
    poll(done);
}

static void poll_either(void) {
    const Handle objects[] = {never, done};
    u32 index;
    while (svc_wait_synchronization_n(&index, objects, 2, false, 0) == RESULT_TIMED_OUT) {
    }
}

/// Waits as a title does that was never given its event.
static void poll_nothing(void) {
    while (!flag) svc_wait_synchronization(0, FOREVER);
}

static void poll_timer(void) {
    svc_set_timer(timer, MILLISECONDS(20), 0);
    poll(timer);
}

static void show(const char* name, void (*wait)(void), bool with_alarm) {
    flag = false;
    svc_clear_event(done);
    const u64 begin = svc_get_system_tick();
    if (with_alarm) svc_signal_event(start);
    wait();
    print("%s %u\n", name, (u32)(svc_get_system_tick() - begin));
}

static inline u32 work(u32 sum, u32 rounds) {
    for (u32 i = 0; i < rounds; ++i) results[i % COUNT_OF(results)] = sum += sum >> 3 ^ i;
    return sum;
}

static _Noreturn void work_between_calls(u32 call, u32 rounds) {
    u32 sum = 1, id;
    while (call == CLEAR) sum = work(sum, rounds), svc_clear_event(done);
    while (call == ASK) sum = work(sum, rounds), svc_get_thread_id(&id, CURRENT_THREAD);
    while (call == CLOCK) sum = work(sum, rounds), svc_get_system_tick();
    while (call == SIGNAL) sum = work(sum, rounds), svc_signal_event(done);
    for (;;) {
        sum = work(sum, rounds), svc_wait_synchronization(mutex, FOREVER);
        sum = work(sum, rounds), svc_release_mutex(mutex);
    }
}

int main(void) {
    Handle thread;
    must(svc_create_event(&never, RESET_STICKY), "event");
    must(svc_create_event(&start, RESET_ONE_SHOT), "event");
    must(svc_create_event(&done, RESET_STICKY), "event");
    must(svc_create_timer(&timer, RESET_ONE_SHOT), "timer");
    must(svc_create_mutex(&mutex, false), "mutex");
    for (u32 i = 0; i < sleepers; ++i)
        must(svc_create_thread(&thread, sleeper, never, stacks[i] + stack_words, 0x20, 0), "thread");
    must(svc_create_thread(&thread, alarm_clock, done, stacks[sleepers] + stack_words, 0x20, 0), "thread");

    if (request.loop == YIELD) yield_until_flag();
    if (request.loop == POLL) poll_event();
    if (request.loop == WORK) work_between_calls(request.call, request.work_between_calls);
    show("yield", yield_until_flag, true);
    show("event", poll_event, true);
    show("either", poll_either, true);
    show("nothing", poll_nothing, true);
    show("timer", poll_timer, false);
    return 0;
}
