/*
 * Splits each command buffer into segments by writing a GPU timestamp whenever the kind of work
 * changes, and adds the time between neighboring timestamps to that kind's sum. A command buffer
 * goes through `begin`, any number of `mark` calls, `end` and, once the GPU is done, `collect`.
 * Queries are kept for each command buffer, so several can be in flight, but the current kind is
 * shared, so only one can be recorded at a time. The sums also take in the host's waits and start
 * again after each report.
 */
#include "display/hardware/batch/gpu_times.h"

#include <numeric>

#include <fmt/ranges.h>

#include "base/log/log.h"

namespace display {

namespace {

constexpr base::Log logger{"morvek_gpu::times"};

// One timestamp opens the batch and each segment closes with another, so at most 4,095 segments
// fit.
constexpr u32 max_timestamps = 4096;
constexpr u32 batches_in_report = 600;
constexpr std::string_view work_names[] = {"other",   "draw", "upload",   "clear",  "transfer",
                                           "capture", "copy", "download", "barrier"};
static_assert(std::size(work_names) == work_count);

// Vulkan writes the results in the order of the bits, lowest first: vertices, primitives,
// fragments, compute. `report` reads them by that position, and the arrays of four must match the
// number of flags.
constexpr VkQueryPipelineStatisticFlags counted_stages =
    VK_QUERY_PIPELINE_STATISTIC_VERTEX_SHADER_INVOCATIONS_BIT |
    VK_QUERY_PIPELINE_STATISTIC_CLIPPING_PRIMITIVES_BIT |
    VK_QUERY_PIPELINE_STATISTIC_FRAGMENT_SHADER_INVOCATIONS_BIT |
    VK_QUERY_PIPELINE_STATISTIC_COMPUTE_SHADER_INVOCATIONS_BIT;

// Creates the pool on a command buffer's first use; later batches in the same command buffer keep
// it.
base::Result<void> ensure_pool(const Device& device, Owned<VkQueryPool>& pool, VkQueryType type, u32 count,
                               VkQueryPipelineStatisticFlags statistics = 0) {
    if (pool) return {};
    return hw_step("create a query pool",
                   pool.create(device, {.sType = VK_STRUCTURE_TYPE_QUERY_POOL_CREATE_INFO,
                                        .queryType = type,
                                        .queryCount = count,
                                        .pipelineStatistics = statistics}));
}

VkResult read_queries(const Device& device, VkQueryPool pool, u32 count, std::span<u64> values) {
    // The stride is the space for one query: 8 bytes for a timestamp, 32 for the single statistics
    // query with its four values. The wait flag would block on a query that was never written, so
    // callers ask only for those that were.
    return device.vk.vkGetQueryPoolResults(device.handle, pool, 0, count, values.size_bytes(), values.data(),
                                           values.size_bytes() / count,
                                           VK_QUERY_RESULT_64_BIT | VK_QUERY_RESULT_WAIT_BIT);
}

} // namespace

base::Result<void> GpuTimes::begin(VkCommandBuffer commands) {
    Queries& own = queries[commands];
    TRY(ensure_pool(device, own.timestamps, VK_QUERY_TYPE_TIMESTAMP, max_timestamps));
    if (device.pipeline_statistics)
        TRY(ensure_pool(device, own.statistics, VK_QUERY_TYPE_PIPELINE_STATISTICS, 1, counted_stages));

    // The command buffer is used again and again, so the last batch's segments go. They must have
    // been collected by now.
    own.segments.clear();
    current = Work::other;
    // Queries must be reset before they are written again.
    device.vk.vkCmdResetQueryPool(commands, *own.timestamps, 0, max_timestamps);
    device.vk.vkCmdWriteTimestamp2(commands, VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT, *own.timestamps, 0);
    if (own.statistics) {
        device.vk.vkCmdResetQueryPool(commands, *own.statistics, 0, 1);
        device.vk.vkCmdBeginQuery(commands, *own.statistics, 0, 0);
    }
    return {};
}

// Closes the segment still open; without this the work since the last `mark` would have no end
// time.
void GpuTimes::end(VkCommandBuffer commands) {
    close_segment(commands);
    if (const Queries& own = queries[commands]; own.statistics)
        device.vk.vkCmdEndQuery(commands, *own.statistics, 0);
}

// Work of the same kind stays in one segment and costs no timestamp. The returned kind lets a
// caller go back to it after an interruption, such as a barrier between draws.
Work GpuTimes::mark(VkCommandBuffer commands, Work next) {
    if (next != current) close_segment(commands);
    return std::exchange(current, next);
}

void GpuTimes::close_segment(VkCommandBuffer commands) {
    Queries& own = queries[commands];
    // Timestamp 0 is the one from `begin`, so segment 0 ends at timestamp 1.
    const u32 index = static_cast<u32>(own.segments.size()) + 1;
    // The pool is full. Segments already closed keep their times, and later work in this batch is
    // not measured.
    if (index == max_timestamps) return;
    device.vk.vkCmdWriteTimestamp2(commands, VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT, *own.timestamps, index);
    own.segments.push_back(current);
}

base::Result<void> GpuTimes::collect(VkCommandBuffer commands, const BatchCounts& counts) {
    const Queries& own = queries[commands];
    std::vector<u64> ticks(own.segments.size() + 1);
    TRY(hw_step("read timestamps",
                read_queries(device, *own.timestamps, static_cast<u32>(ticks.size()), ticks)));
    // The period is in nanoseconds per tick: with a period of 10, 300,000 ticks are 3 ms.
    const f64 tick_milliseconds = device.properties.limits.timestampPeriod / 1e6;
    for (size_t i = 0; i < own.segments.size(); ++i)
        sums.milliseconds[static_cast<size_t>(own.segments[i])] +=
            static_cast<f64>(ticks[i + 1] - ticks[i]) * tick_milliseconds;

    if (own.statistics) {
        std::array<u64, 4> counted{};
        TRY(hw_step("read pipeline statistics", read_queries(device, *own.statistics, 1, counted)));
        for (size_t i = 0; i < counted.size(); ++i) sums.statistics[i] += counted[i];
    }
    sums.counts.barriers += counts.barriers;
    sums.counts.render_passes += counts.render_passes;
    sums.counts.draws += counts.draws;
    // The 600th batch is part of the report. Clearing the sums also clears the waits, so all
    // figures cover the same span.
    if (++sums.batches == batches_in_report) {
        report();
        sums = {};
    }
    return {};
}

void GpuTimes::add_wait(WaitReason reason, std::chrono::nanoseconds time) {
    Wait& wait = sums.waits[static_cast<size_t>(reason)];
    wait.milliseconds += std::chrono::duration<f64, std::milli>(time).count();
    ++wait.count;
}

void GpuTimes::report() const {
    std::vector<std::string> kinds;
    // Kinds that took no time are left out of the line.
    for (size_t work = 0; work < sums.milliseconds.size(); ++work)
        if (sums.milliseconds[work] > 0)
            kinds.push_back(fmt::format("{} {:.1f}", work_names[work], sums.milliseconds[work]));

    const auto millions = [&](size_t index) { return static_cast<f64>(sums.statistics[index]) / 1e6; };
    const std::string shaded =
        !device.pipeline_statistics
            ? ""
            : fmt::format(", shaded {:.2f}M vertices, {:.2f}M primitives, {:.2f}M fragments, {:.2f}M compute",
                          millions(0), millions(1), millions(2), millions(3));
    // Unpacks in the order of `WaitReason`, which must stay the same.
    const auto [room, work_done] = sums.waits;
    logger.info("GPU over {} batches: {:.1f} ms, {}, {} barriers, {} render passes, {} draws{}, the host "
                "waited {:.1f} ms for room {} times and {:.1f} ms for work done {} times",
                sums.batches, std::accumulate(sums.milliseconds.begin(), sums.milliseconds.end(), 0.0),
                fmt::join(kinds, ", "), sums.counts.barriers, sums.counts.render_passes, sums.counts.draws,
                shaded, room.milliseconds, room.count, work_done.milliseconds, work_done.count);
}

} // namespace display
