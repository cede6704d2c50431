// Output and exit through the console's system calls.
#include "svc.h"

void write_text(const char* text, size_t size) {
    svc_output_debug_string(text, size);
}

void exit(int status) {
    (void)status;
    svc_exit_process();
}
