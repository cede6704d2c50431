/*
 * Worker threads share three job queues under one mutex and send results through a channel that
 * the caller polls. A worker without a job sleeps, or saves the pipeline cache once something was
 * built and the interval is over. `queued` changes only in `push` and `poll`, on the calling
 * thread, so it needs no lock.
 */
#include "display/hardware/pipelines/build_pool.h"

#include "base/thread.h"

namespace display {

unsigned build_thread_count(unsigned cores) {
    // 2 cores give one thread, 4 give two, and 5 or more give three.
    return std::clamp(cores, 3u, 5u) - 2;
}

BuildPool::BuildPool(Work to_do, unsigned thread_count) : work(std::move(to_do)) {
    for (unsigned k = 0; k < thread_count; ++k) {
        if (auto thread = base::start_thread("shader compiler", [this](std::stop_token) { serve(); }))
            threads.push_back(std::move(*thread));
    }
}

BuildPool::~BuildPool() {
    {
        const std::lock_guard lock(mutex);
        // Set under the mutex, so that a worker about to wait cannot miss it. `threads` is the
        // last member, so it is destroyed, and thereby joined, before anything that the workers
        // use.
        stop = true;
    }
    wake.notify_all();
}

void BuildPool::queue(BuildJob job) {
    auto& jobs = std::holds_alternative<ProgramJob>(job) ? programs : pipelines;
    push(jobs, std::move(job));
}

void BuildPool::queue_pipeline_job(const PipelineJob& job) {
    push(warm_ups, job);
}

void BuildPool::push(std::deque<BuildJob>& jobs, BuildJob job) {
    if (!has_threads()) return;
    {
        const std::lock_guard lock(mutex);
        jobs.push_back(std::move(job));
    }
    ++queued;
    wake.notify_one();
}

std::optional<BuildResult> BuildPool::poll() {
    if (queued == 0) return std::nullopt;
    auto result = results.poll();
    if (result) --queued;
    return result;
}

std::optional<BuildJob> BuildPool::take_job() {
    std::optional<BuildJob> job;
    if (auto& in_order = programs.empty() ? warm_ups : programs; !in_order.empty()) {
        job = std::move(in_order.front());
        in_order.pop_front();
    } else if (!pipelines.empty()) {
        job = std::move(pipelines.back());
        pipelines.pop_back();
    }
    return job;
}

void BuildPool::serve() {
    std::unique_lock lock(mutex);
    while (!stop) {
        if (const auto job = take_job()) {
            // A build is slow, so the mutex is free meanwhile for others to queue and take jobs.
            lock.unlock();
            results.send(work.build(*job));
            lock.lock();
            builds_since_save += std::holds_alternative<PipelineJob>(*job);
        } else if (builds_since_save == 0) {
            wake.wait(lock);
        } else if (const Clock::time_point due = last_save + work.save_interval; Clock::now() < due) {
            wake.wait_until(lock, due);
        } else {
            // Both are reset before the mutex is released, or another idle worker would start the
            // same save.
            builds_since_save = 0;
            last_save = Clock::now();
            lock.unlock();
            work.save();
            lock.lock();
        }
    }
}

} // namespace display
