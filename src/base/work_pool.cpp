#include "base/work_pool.h"

#include <algorithm>
#include <utility>

#include <immintrin.h>

#include "base/machine.h"
#include "base/thread.h"

namespace base {
namespace {

// Some tens of microseconds: the draws of one frame follow each other faster than a sleeping thread wakes.
constexpr int spins_before_sleep = 1000;

} // namespace

/// One `parallel_for`. The caller and its helpers share it, so that the caller can return when all indices
/// are done. It need not wait for a helper that came too late, and may not get a core again for some time.
struct WorkPool::Loop {
    Loop(const std::function<void(size_t)>& each, size_t times)
        : body(each), count(times), unfinished(times) {}

    /// Belongs to the caller, and is gone when no index is unfinished.
    const std::function<void(size_t)>& body;
    const size_t count;
    std::atomic<size_t> next = 0, unfinished;
    std::atomic<bool> failed = false;
    std::exception_ptr failure;
};

WorkPool& WorkPool::shared() {
    static WorkPool pool(std::max(2u, usable_cores()) - 1);
    return pool;
}

WorkPool::WorkPool(unsigned workers, bool low_priority, std::string_view names) {
    const auto body = [this, low_priority](const std::stop_token&) {
        if (low_priority) lower_thread_priority();
        work();
    };
    for (unsigned i = 0; i < workers; ++i) {
        if (auto thread = start_thread(fmt::format(fmt::runtime(names), i), body))
            threads.push_back(std::move(*thread));
        else
            failure = thread.error();
    }
}

WorkPool::~WorkPool() {
    {
        const std::lock_guard lock(mutex);
        ending = true;
    }
    work_arrived.notify_all();
    threads.clear();
}

void WorkPool::parallel_for(size_t count, const std::function<void(size_t)>& body) {
    if (count <= 1 || threads.empty()) {
        for (size_t i = 0; i < count; ++i) body(i);
        return;
    }
    const auto loop = std::make_shared<Loop>(body, count);
    {
        const std::lock_guard lock(mutex);
        loops.push_back(loop);
    }
    ++arrivals;
    work_arrived.notify_all();
    run_share(*loop);

    for (int spin = 0; spin < spins_before_sleep && loop->unfinished != 0; ++spin) _mm_pause();
    std::unique_lock lock(mutex);
    std::erase(loops, loop);
    loop_finished.wait(lock, [&] { return loop->unfinished == 0; });
    if (loop->failed) std::rethrow_exception(std::exchange(loop->failure, nullptr));
}

void WorkPool::submit(std::function<void()> job) {
    if (threads.empty()) {
        run_guarded(job);
        return;
    }
    {
        const std::lock_guard lock(mutex);
        jobs.push_back(std::move(job));
    }
    ++arrivals;
    work_arrived.notify_one();
}

/// Takes indices until none is left, and says whether that finished the loop.
bool WorkPool::run_share(Loop& loop) {
    size_t taken = 0;
    for (size_t i = loop.next++; i < loop.count; i = loop.next++, ++taken) {
        try {
            if (!loop.failed) loop.body(i);
        } catch (...) {
            if (!loop.failed.exchange(true)) loop.failure = std::current_exception();
        }
    }
    return taken != 0 && (loop.unfinished -= taken) == 0;
}

void WorkPool::wait_briefly_for_work(u32 seen) const {
    for (int spin = 0; spin < spins_before_sleep && arrivals == seen; ++spin) _mm_pause();
}

void WorkPool::work() {
    std::unique_lock lock(mutex);
    for (;;) {
        if (!loops.empty()) {
            const auto loop = loops.back();
            lock.unlock();
            const bool finished = run_share(*loop);
            lock.lock();
            std::erase(loops, loop);
            if (finished) loop_finished.notify_all();
        } else if (!jobs.empty()) {
            auto job = std::move(jobs.front());
            jobs.pop_front();
            lock.unlock();
            run_guarded(std::exchange(job, nullptr));
            lock.lock();
        } else if (ending) {
            return;
        } else {
            const u32 seen = arrivals;
            lock.unlock();
            wait_briefly_for_work(seen);
            lock.lock();
            work_arrived.wait(lock, [&] { return ending || !loops.empty() || !jobs.empty(); });
        }
    }
}

} // namespace base
