// Threads that do build jobs while drawing goes on, and that save the pipeline cache when they have nothing
// to do. Only the emulation thread calls it.
#pragma once

#include <chrono>
#include <thread>

#include "base/channel.h"
#include "display/hardware/pipelines/build_job.h"

namespace display {

/// Up to three, leaving two cores to the emulation where there are that many to spare.
unsigned build_thread_count(unsigned cores);

class BuildPool {
public:
    using Clock = std::chrono::steady_clock;

    /// What the threads do.
    struct Work {
        std::function<BuildResult(const BuildJob&)> build;
        /// Called after pipelines were built, and no sooner than `save_interval` after the last time.
        std::function<void()> save;
        Clock::duration save_interval = std::chrono::seconds(60);
    };

    BuildPool(Work to_do, unsigned thread_count);
    /// Drops the jobs that wait and the results that were not taken, once the running jobs are done.
    ~BuildPool();

    /// False when the system gave none; then no job is ever done.
    bool has_threads() const { return !threads.empty(); }

    /// Jobs whose results were not taken yet.
    u64 unfinished() const { return queued; }

    /// Programs come first, in their order. Pipelines come last, the newest first: it is the likeliest to be
    /// drawn with again.
    void queue(BuildJob job);

    /// Queues a generic pipeline, which any draw can use until its own is built. These come after the
    /// programs and before the other pipelines.
    void queue_pipeline_job(const PipelineJob& job);

    /// Gives a finished job, if there is one. Does not wait.
    std::optional<BuildResult> poll();

private:
    void push(std::deque<BuildJob>& jobs, BuildJob job);
    std::optional<BuildJob> take_job();
    void serve();

    const Work work;
    base::Channel<BuildResult> results;
    u64 queued = 0;

    std::mutex mutex;
    std::condition_variable wake;
    // Under the mutex.
    std::deque<BuildJob> programs, warm_ups, pipelines;
    Clock::time_point last_save = Clock::now();
    u64 builds_since_save = 0;
    bool stop = false;

    std::vector<std::jthread> threads;
};

} // namespace display
