#include "base/work_pool.h"

#include <algorithm>

#include <immintrin.h>

#include "base/thread.h"

namespace base {
namespace {

// Some tens of microseconds: the draws of one frame follow each other faster than a sleeping thread wakes.
constexpr int spins_before_sleep = 1000;

} // namespace

struct WorkPool::Loop {
    const std::function<void(size_t)>& body;
    const size_t count;
    std::atomic<size_t> next = 0;
    std::atomic<unsigned> helpers = 0;
    std::exception_ptr failure = nullptr;
};

WorkPool& WorkPool::shared() {
    static WorkPool pool(std::max(2u, std::thread::hardware_concurrency()) - 1);
    return pool;
}

WorkPool::WorkPool(unsigned workers) {
    for (unsigned i = 0; i < workers; ++i) {
        auto thread = start_thread(fmt::format("worker {}", i), [this](const std::stop_token&) { work(); });
        if (thread) threads.push_back(std::move(*thread));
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
    Loop loop{body, count};
    {
        const std::lock_guard lock(mutex);
        loops.push_back(&loop);
    }
    ++arrivals;
    work_arrived.notify_all();
    run_share(loop);

    for (int spin = 0; spin < spins_before_sleep && loop.helpers != 0; ++spin) _mm_pause();
    std::unique_lock lock(mutex);
    helper_left.wait(lock, [&] { return loop.helpers == 0; });
    if (loop.failure) std::rethrow_exception(loop.failure);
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

/// Takes indices until none is left, then closes the loop to further helpers.
void WorkPool::run_share(Loop& loop) {
    std::exception_ptr failure;
    try {
        for (size_t i = loop.next++; i < loop.count; i = loop.next++) loop.body(i);
    } catch (...) {
        failure = std::current_exception();
        loop.next = loop.count;
    }
    const std::lock_guard lock(mutex);
    if (!loop.failure) loop.failure = failure;
    std::erase(loops, &loop);
}

void WorkPool::wait_briefly_for_work(u32 seen) const {
    for (int spin = 0; spin < spins_before_sleep && arrivals == seen; ++spin) _mm_pause();
}

void WorkPool::work() {
    std::unique_lock lock(mutex);
    for (;;) {
        if (!loops.empty()) {
            Loop& loop = *loops.back();
            ++loop.helpers;
            lock.unlock();
            run_share(loop);
            lock.lock();
            if (--loop.helpers == 0) helper_left.notify_all();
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
