// The log targets that several of the GPU's files write to.
#pragma once

#include <atomic>

#include "base/log/log.h"
#include "base/types.h"

namespace gpu {

inline constexpr base::Log gpu_log{"morvek_gpu"};
inline constexpr base::Log raster_log{"morvek_gpu::raster"};
inline constexpr base::Log shader_log{"morvek_gpu::shader"};
inline constexpr base::Log jit_log{"morvek_gpu::shader::jit"};

/// At trace level, shaders run one at a time and report the first NaN that each makes.
inline constexpr base::Log nan_log{"morvek_gpu::shader::nan"};

/// Lets a warning through only once per title, where every draw would repeat it. Each such log line has a
/// static object of its own; any thread may ask.
class OnceATitle {
public:
    /// Called when a `Gpu` is built.
    static void begin_title() { ++titles; }

    bool is_due() {
        const u64 now = titles;
        return logged_in.exchange(now) != now;
    }

private:
    static inline std::atomic<u64> titles = 1;
    std::atomic<u64> logged_in = 0;
};

} // namespace gpu
