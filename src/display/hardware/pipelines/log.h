// The log targets for translating and compiling, all of it at the debug level.
#pragma once

#include <chrono>

#include "base/log/log.h"

namespace display {

inline constexpr base::Log pipelines_log{"morvek_gpu::pipelines"};
inline constexpr base::Log programs_log{"morvek_gpu::programs"};

class Stopwatch {
public:
    f64 milliseconds() const {
        return std::chrono::duration<f64, std::milli>(std::chrono::steady_clock::now() - start).count();
    }

private:
    std::chrono::steady_clock::time_point start = std::chrono::steady_clock::now();
};

} // namespace display
