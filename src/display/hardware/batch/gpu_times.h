// With MORVEK_GPU_TIMES: measures what the GPU spends on each kind of work and how long the host waits for
// it, and logs the sums every 600 batches. `Submissions` alone calls it.
#pragma once

#include <array>
#include <chrono>
#include <map>

#include "display/vulkan/owned.h"
#include "display/vulkan/renderer_device.h"

namespace display {

enum class Work : u8 { other, draw, upload, clear, transfer, capture, copy, download, barrier };
inline constexpr size_t work_count = static_cast<size_t>(Work::barrier) + 1;

/// What a batch holds.
struct BatchCounts {
    u64 barriers = 0, render_passes = 0, draws = 0;
};

enum class WaitReason : u8 { room, work_done };

class GpuTimes {
public:
    explicit GpuTimes(const RendererDevice& on) : device(on) {}

    /// Call these before and after everything that is recorded into a command buffer.
    base::Result<void> begin(VkCommandBuffer commands);
    void end(VkCommandBuffer commands);

    /// Says what is recorded next, and gives what was recorded until now.
    Work mark(VkCommandBuffer commands, Work next);

    /// Call this once the GPU has finished the command buffer.
    base::Result<void> collect(VkCommandBuffer commands, const BatchCounts& counts);

    void add_wait(WaitReason reason, std::chrono::nanoseconds time);

private:
    struct Queries {
        Owned<VkQueryPool> timestamps;
        Owned<VkQueryPool> statistics;
        std::vector<Work> segments; ///< what lies between each two timestamps
    };
    struct Wait {
        f64 milliseconds = 0;
        u32 count = 0;
    };
    struct Sums {
        std::array<f64, work_count> milliseconds{}; ///< by `Work`
        BatchCounts counts;
        std::array<u64, 4> statistics{};
        std::array<Wait, 2> waits{}; ///< by `WaitReason`
        u32 batches = 0;
    };

    void close_segment(VkCommandBuffer commands);
    void report() const;

    const RendererDevice& device;
    std::map<VkCommandBuffer, Queries> queries;
    Work current = Work::other;
    Sums sums;
};

} // namespace display
