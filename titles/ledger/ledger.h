// System calls that leave a record: each one's number, the registers that it gave back and the tick after it
// go into a running checksum, which is printed every so many calls.
#pragma once

#include "svc.h"

enum {
    call_sleep = 0x0A,
    call_set_priority = 0x0C,
    call_release_mutex = 0x14,
    call_release_semaphore = 0x16,
    call_signal_event = 0x18,
    call_clear_event = 0x19,
    call_set_timer = 0x1B,
    call_wait = 0x24,
    call_wait_many = 0x25,
    call_thread_id = 0x37,
};

/// Makes the call with r0 and the registers after it, up to r4, set to the arguments. Gives r0.
#define RECORDED(number, ...)                                                                                \
    ({                                                                                                       \
        const u32 in[5] = {__VA_ARGS__};                                                                     \
        register u32 r0 __asm__("r0") = in[0], r1 __asm__("r1") = in[1], r2 __asm__("r2") = in[2];           \
        register u32 r3 __asm__("r3") = in[3], r4 __asm__("r4") = in[4];                                     \
        __asm__ volatile("svc %5"                                                                            \
                         : "+r"(r0), "+r"(r1), "+r"(r2), "+r"(r3), "+r"(r4)                                  \
                         : "i"(number)                                                                       \
                         : "r12", "memory");                                                                 \
        const u32 out[4] = {r0, r1, r2, r3};                                                                 \
        record(number, out);                                                                                 \
        out[0];                                                                                              \
    })

void record(u32 number, const u32 results[4]);

/// Reads the clock until that many ticks have passed. Only the last reading is recorded: a loop that kept
/// them all could not be skipped.
void wait_busily(u32 ticks);

void print_ledger(void);
