// Guest time is the processor's cycle counter: one instruction is one cycle.
#pragma once

#include <limits>

#include "base/types.h"

namespace core {

inline constexpr u64 cycles_per_second = 268'111'856;
/// About 59.83 frames a second.
inline constexpr u64 frame_cycles = 4'481'136;
/// A cycle that is never reached.
inline constexpr u64 end_of_time = std::numeric_limits<u64>::max();

inline constexpr u64 nanoseconds_per_second = 1'000'000'000;

/// Converts whole seconds and the rest apart, so that nothing overflows.
constexpr u64 ns_to_ticks(u64 nanoseconds) {
    return nanoseconds / nanoseconds_per_second * cycles_per_second +
           nanoseconds % nanoseconds_per_second * cycles_per_second / nanoseconds_per_second;
}

constexpr u64 ms_to_ticks(u32 milliseconds) {
    return milliseconds * cycles_per_second / 1000;
}

constexpr u64 ticks_to_ms(u64 ticks) {
    return ticks / cycles_per_second * 1000 + ticks % cycles_per_second * 1000 / cycles_per_second;
}

/// `ticks` after `now`, or the end of time.
constexpr u64 time_after(u64 now, u64 ticks) {
    return ticks > end_of_time - now ? end_of_time : now + ticks;
}

} // namespace core
