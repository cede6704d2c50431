#include "runtime.h"

u32 thumb_mix(u32 value, u32 (*step)(u32)) {
    for (u32 round = value & 3; round != 0; --round) value = step(value) + 0x9E3779B9;
    return value;
}
