// Output and exit through Linux's system calls, so that qemu-arm can tell what a title must print.
#include "runtime.h"

enum { linux_exit = 1, linux_write = 4, standard_output = 1 };

static void linux_call(u32 number, u32 first, u32 second, u32 third) {
    register u32 r0 __asm__("r0") = first;
    register u32 r1 __asm__("r1") = second;
    register u32 r2 __asm__("r2") = third;
    register u32 r7 __asm__("r7") = number;
    __asm__ volatile("svc 0" : "+r"(r0) : "r"(r1), "r"(r2), "r"(r7) : "memory");
}

void write_text(const char* text, size_t size) {
    linux_call(linux_write, standard_output, (u32)text, size);
}

void exit(int status) {
    for (;;) linux_call(linux_exit, status, 0, 0);
}
