// Everything that a thread can wait for.
#include "crew.h"
#include "scenes.h"

/// Needs two registers. Whoever loses the high one waits for just 1 ms.
#define LONG_TIME ((1ll << 32) + MILLISECONDS(1))

static Handle shared;

static void wait_and_mark(u32 letter) {
    svc_wait_synchronization(shared, FOREVER);
    mark(letter);
}

static volatile u32 counter;

static void count_under_lock(u32 rounds) {
    while (rounds-- > 0) {
        svc_wait_synchronization(shared, FOREVER);
        const u32 before = counter;
        svc_sleep_thread(MICROSECONDS(5));
        counter = before + 1;
        svc_release_mutex(shared);
    }
}

void show_mutexes(void) {
    svc_create_mutex(&shared, false);
    for (u32 worker = 0; worker < 4; ++worker) spawn(count_under_lock, 50, relaxed);
    join_all();
    print("mutex: counted to %u", counter);

    svc_create_mutex(&shared, true);
    svc_wait_synchronization(shared, FOREVER);
    spawn(wait_and_mark, 'a', urgent);
    spawn(wait_and_mark, 'b', urgent);
    svc_release_mutex(shared);
    mark('-');
    svc_release_mutex(shared);
    mark('-');
    join_all();
    print("mutex locked twice, then abandoned twice: %s, %s", take_marks(), peek(shared));
}

enum { ring_size = 4, item_count = 100 };
static u32 ring[ring_size];
static Handle free_places, filled_places;

static void produce(u32 count) {
    i32 before;
    for (u32 item = 1; item <= count; ++item) {
        svc_wait_synchronization(free_places, FOREVER);
        ring[item % ring_size] = item;
        svc_release_semaphore(&before, filled_places, 1);
    }
}

void show_semaphores(void) {
    svc_create_semaphore(&free_places, ring_size, ring_size);
    svc_create_semaphore(&filled_places, 0, ring_size);
    spawn(produce, item_count, urgent);
    u32 squares = 0;
    i32 before;
    for (u32 item = 1; item <= item_count; ++item) {
        svc_wait_synchronization(filled_places, FOREVER);
        squares += item * ring[item % ring_size];
        svc_release_semaphore(&before, free_places, 1);
    }
    join_all();
    svc_release_semaphore(&before, filled_places, 1000);
    svc_release_semaphore(&before, filled_places, 0);
    print("semaphore: the squares add up to %u, the count stops at %d", squares, before);
}

static const char* const reset_names[] = {"one-shot", "sticky", "pulse"};

static void spawn_three_waiters(void) {
    for (u32 letter = 'a'; letter <= 'c'; ++letter) spawn(wait_and_mark, letter, urgent);
}

void show_events(void) {
    for (ResetType type = RESET_ONE_SHOT; type <= RESET_PULSE; ++type) {
        svc_create_event(&shared, type);
        spawn_three_waiters();
        for (u32 signal = 0; signal < 3; ++signal) {
            svc_signal_event(shared);
            mark('-');
        }
        join_all();
        const char* const afterwards = peek(shared);
        svc_clear_event(shared);
        print("%s event: %s, %s; cleared %s", reset_names[type], take_marks(), afterwards, peek(shared));
    }
}

void show_timers(void) {
    for (ResetType type = RESET_ONE_SHOT; type <= RESET_PULSE; ++type) {
        svc_create_timer(&shared, type);
        spawn_three_waiters();
        lap_ms();
        svc_set_timer(shared, MILLISECONDS(3), MILLISECONDS(2));
        join_all();
        svc_cancel_timer(shared);
        const u32 elapsed = lap_ms();
        print("%s timer: %s in %u ms, %s", reset_names[type], take_marks(), elapsed, peek(shared));
    }

    svc_create_timer(&shared, RESET_STICKY);
    svc_set_timer(shared, MILLISECONDS(1), LONG_TIME);
    svc_sleep_thread(MILLISECONDS(2));
    svc_clear_timer(shared);
    const Result cleared = svc_wait_synchronization(shared, MILLISECONDS(2));
    svc_set_timer(shared, MILLISECONDS(1), 0);
    svc_cancel_timer(shared);
    print("timer cleared: %s; cancelled: %s", result_name(cleared),
          result_name(svc_wait_synchronization(shared, MILLISECONDS(2))));
}

static void signal_after_2_ms(u32 event) {
    svc_sleep_thread(MILLISECONDS(2));
    svc_signal_event(event);
}

void show_waits_for_several(void) {
    Handle events[3];
    for (u32 index = 0; index < COUNT_OF(events); ++index) svc_create_event(&events[index], RESET_ONE_SHOT);
    u32 index = 9;
    spawn(signal_after_2_ms, events[2], urgent);
    Result result = svc_wait_synchronization_n(&index, events, 3, false, LONG_TIME);
    print("wait for any: %s, index %u", result_name(result), index);

    svc_signal_event(events[0]);
    svc_signal_event(events[2]);
    lap_ms();
    spawn(signal_after_2_ms, events[1], urgent);
    result = svc_wait_synchronization_n(&index, events, 3, true, FOREVER);
    const u32 elapsed = lap_ms();
    join_all();
    print("wait for all: %s after %u ms, the first is %s", result_name(result), elapsed, peek(events[0]));
}

static volatile i32 word;

/// The later its letter, the earlier a thread arrives.
static void queue_up(u32 letter) {
    svc_sleep_thread(MICROSECONDS(100 * ('d' - letter)));
    svc_arbitrate_address(shared, &word, ARBITRATE_DECREMENT_AND_WAIT_IF_LESS, 1, 0);
    mark(letter);
}

void show_arbitration(void) {
    svc_create_address_arbiter(&shared);
    for (u32 letter = 'a'; letter <= 'c'; ++letter) spawn(queue_up, letter, urgent);
    svc_sleep_thread(MILLISECONDS(1));
    svc_arbitrate_address(shared, &word + 1, ARBITRATE_SIGNAL, -1, 0);
    mark('-');
    svc_arbitrate_address(shared, &word, ARBITRATE_SIGNAL, 1, 0);
    mark('-');
    svc_arbitrate_address(shared, &word, ARBITRATE_SIGNAL, -1, 0);
    join_all();
    const Result not_less = svc_arbitrate_address(shared, &word, ARBITRATE_WAIT_IF_LESS, word, 0);
    print("arbiter: %s, the word is %d, not less is %s", take_marks(), word, result_name(not_less));
}

static void report_wait(const char* call, Result result) {
    const u32 elapsed = lap_ms();
    print("%s: %s after %u ms", call, result_name(result), elapsed);
}

void show_time_outs(void) {
    Handle event, arbiter;
    u32 index;
    svc_create_event(&event, RESET_ONE_SHOT);
    svc_create_address_arbiter(&arbiter);
    lap_ms();
    svc_sleep_thread(MILLISECONDS(1));
    report_wait("sleep", 0);
    report_wait("one object", svc_wait_synchronization(event, MILLISECONDS(2)));
    report_wait("any object", svc_wait_synchronization_n(&index, &event, 1, false, MILLISECONDS(3)));
    report_wait("all objects", svc_wait_synchronization_n(&index, &event, 1, true, MILLISECONDS(4)));
    report_wait("address",
                svc_arbitrate_address(arbiter, &word, ARBITRATE_WAIT_IF_LESS_TIMED, 0, MILLISECONDS(5)));
    report_wait("address, decrementing",
                svc_arbitrate_address(arbiter, &word, ARBITRATE_DECREMENT_AND_WAIT_IF_LESS_TIMED, 0,
                                      MILLISECONDS(6)));
    spawn(signal_after_2_ms, event, urgent);
    report_wait("long time-out", svc_wait_synchronization(event, LONG_TIME));
    join_all();
}
