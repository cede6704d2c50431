// The module: what it answers depends on all calls before, and on where it lies.
#include "../errands.h"

static u32 memory = 1;

u32 churn(u32 value) {
    for (u32 round = 0; round < 50; ++round) memory = mix(memory, value + round);
    return memory ^ (u32)churn;
}
