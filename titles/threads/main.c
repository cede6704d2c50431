// Threads, their priorities and everything they can wait for. Afterwards the title only waits, in a busy loop
// as real titles do, and prints ten beats a second for ever.
#include "crew.h"
#include "ipc.h"
#include "scenes.h"

static volatile u32 beats;

static void show_service_manager(void) {
    enum { enable_notification = 0x0002 };
    const Handle notifications = REQUEST(service_manager(), ipc_header(enable_notification, 0, 0))[3];
    const u32* reply = REQUEST(open_service("nobody"), ipc_header(0x0042, 2, 0), 7, 8);
    print("services: notifications %s, unknown command answers %08X %u %u", peek(notifications), reply[0],
          reply[1], reply[2]);
}

static void count_beats(u32 timer) {
    while (svc_wait_synchronization(timer, FOREVER) == 0) ++beats;
}

static _Noreturn void idle_for_ever(void) {
    Handle timer;
    svc_create_timer(&timer, RESET_ONE_SHOT);
    spawn(count_beats, timer, urgent);
    lap_ms();
    svc_set_timer(timer, MILLISECONDS(100), MILLISECONDS(100));
    for (u32 seen = 0;; ++seen) {
        while (beats == seen) {
        }
        print("beat %u after %u ms", beats, lap_ms());
    }
}

int main(void) {
    svc_set_thread_priority(CURRENT_THREAD, main_priority);
    show_priorities();
    show_own_state();
    show_fair_share();
    show_mutexes();
    show_semaphores();
    show_events();
    show_timers();
    show_waits_for_several();
    show_arbitration();
    show_time_outs();
    show_service_manager();
    idle_for_ever();
}
