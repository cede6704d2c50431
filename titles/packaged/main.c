// Says which edition of itself is running, with a word from each segment, so that whoever packs, updates or
// patches it can tell what reached memory.
#include "runtime.h"

static volatile u32 in_data = 0xDA7A;
static volatile u32 in_bss[2048];

int main(void) {
    print("This is the " EDITION ", data %X, bss %X.\n", in_data, in_bss[COUNT_OF(in_bss) - 1]);
    return 0;
}
