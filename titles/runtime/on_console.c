// Output and exit through the console's system calls.
#include "runtime.h"

void write_text(const char* text, size_t size) {
    register const char* r0 __asm__("r0") = text;
    register size_t r1 __asm__("r1") = size;
    __asm__ volatile("svc 0x3D" : "+r"(r0), "+r"(r1) : : "r2", "r3", "r12", "memory"); // OutputDebugString
}

void exit(int status) {
    (void)status;
    for (;;) __asm__ volatile("svc 0x03"); // ExitProcess
}
