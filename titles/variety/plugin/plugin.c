// A module: it calls the executable, and reaches a function of its own only through a relocated pointer.
#include "runtime.h"

u32 by_case(u32 kind, u32 value);

static u32 hidden(u32 value) {
    return by_case(1, value) + 2;
}

static u32 (*volatile chosen)(u32) = hidden;

u32 plugin_entry(u32 value) {
    return chosen(value) ^ (u32)hidden;
}
