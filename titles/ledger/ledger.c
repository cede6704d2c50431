/*
 * Mixes words into a single checksum and counts the calls behind them; whichever call completes a
 * line of 256 also prints the ledger.
 */
#include "ledger.h"

enum { call_tick = 0x28, calls_in_a_line = 256 };

static u32 checksum, calls;

static void add(u32 word) {
    /* The rotation by five bits makes the order of the words count. */
    checksum = ((checksum << 5 | checksum >> 27) ^ word) * 0x01000193;
}

void record(u32 number, const u32 results[4]) {
    add(number);
    for (u32 index = 0; index < 4; ++index) add(results[index]);
    add((u32)svc_get_system_tick());
    if (++calls % calls_in_a_line == 0) print_ledger();
}

void wait_busily(u32 ticks) {
    const u64 end = svc_get_system_tick() + ticks;
    u64 now;
    while ((now = svc_get_system_tick()) < end) {
    }
    record(call_tick, (const u32[4]){(u32)now, (u32)(now >> 32)});
}

void print_ledger(void) {
    print("%u calls: %08X", calls, checksum);
}
