// Spreads work over the computer's cores. Any thread may call it, also a job that runs inside it: whoever
// waits for a loop works on that loop, so nested loops cannot lock up.
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "base/result.h"
#include "base/types.h"

namespace base {

class WorkPool {
public:
    /// The process's pool: one worker fewer than there are cores, at least one.
    static WorkPool& shared();

    /// With no workers everything runs on the caller, which is how tests compare one core with many. `names`
    /// may hold a place for a worker's number.
    explicit WorkPool(unsigned workers, bool low_priority = false, std::string_view names = "worker {}");
    ~WorkPool();

    unsigned workers() const { return static_cast<unsigned>(threads.size()); }
    /// The system's reason, when a worker could not be started.
    const Error& start_failure() const { return failure; }

    /// Calls `body(i)` for every i below `count`, in any order, and returns when all are done. The first
    /// exception is thrown again here.
    void parallel_for(size_t count, const std::function<void(size_t)>& body);

    /// Runs `job` some time later. Loops go first; jobs still queued at the pool's end are run before it
    /// ends.
    void submit(std::function<void()> job);

private:
    struct Loop;

    void work();
    void wait_briefly_for_work(u32 seen) const;
    static bool run_share(Loop& loop);

    std::mutex mutex;
    std::condition_variable work_arrived, loop_finished;
    std::vector<std::shared_ptr<Loop>> loops;
    std::deque<std::function<void()>> jobs;
    std::atomic<u32> arrivals = 0;
    bool ending = false;
    Error failure;
    std::vector<std::jthread> threads;
};

} // namespace base
