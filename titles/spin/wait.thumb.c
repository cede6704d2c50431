#include "spin.h"

u64 thumb_wait_until(u64 end) {
    for (;;) {
        register u32 low __asm__("r0"), high __asm__("r1");
        __asm__ volatile("svc 0x28" : "=r"(low), "=r"(high) : : "r2", "r3", "memory");
        const u64 now = (u64)high << 32 | low;
        if (now >= end) return now;
    }
}
