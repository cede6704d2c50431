// How long a piece of work takes.
#pragma once

#include <algorithm>
#include <chrono>
#include <limits>

#include "base/types.h"

/// The time of the fastest of several runs: other programs only ever slow one down.
template <class Work> f64 microseconds_of(Work work) {
    using Clock = std::chrono::steady_clock;
    f64 best = std::numeric_limits<f64>::max();
    for (const auto end = Clock::now() + std::chrono::milliseconds(100); Clock::now() < end;) {
        const auto start = Clock::now();
        work();
        // Keeps the compiler from leaving out work whose result nobody reads.
        asm volatile("" ::: "memory");
        best = std::min(best, std::chrono::duration<f64, std::micro>(Clock::now() - start).count());
    }
    return best;
}
