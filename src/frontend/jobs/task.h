// Work on a thread of its own that ends in one answer, which the main thread polls for.
#pragma once

#include <atomic>
#include <list>

#include "base/thread.h"

namespace frontend {

/// Only the newest work counts. Earlier work is asked to stop, and is waited for only at the task's own end:
/// a slow disk or network never holds up a frame.
template <class Answer> class Task {
public:
    /// Fails when no thread can be had; nothing is pending then.
    base::Result<void> start(std::string thread_name, std::function<Answer(std::stop_token)> work) {
        abandon();
        Worker& worker = workers.emplace_back();
        auto thread = base::start_thread(std::move(thread_name), [&worker, work](std::stop_token stop) {
            base::run_guarded([&] { worker.answer = work(stop); });
            worker.ended = true;
        });
        if (!thread) {
            workers.pop_back();
            return thread.error();
        }
        worker.thread = std::move(*thread);
        awaited = true;
        return {};
    }

    void abandon() {
        if (std::exchange(awaited, false)) workers.back().thread.request_stop();
    }

    /// From the start until `poll` has seen the work end.
    bool pending() const { return awaited; }

    /// Gives the answer once. Work that ends in an exception has none.
    std::optional<Answer> poll() {
        std::optional<Answer> answer;
        if (awaited && workers.back().ended) {
            answer = std::move(workers.back().answer);
            awaited = false;
        }
        if (!awaited) workers.remove_if([](const Worker& worker) { return worker.ended.load(); });
        return answer;
    }

private:
    struct Worker {
        std::optional<Answer> answer;
        std::atomic<bool> ended = false;
        /// Last, so that it is joined before the rest goes.
        std::jthread thread;
    };

    std::list<Worker> workers;
    /// The last worker's answer is still wanted.
    bool awaited = false;
};

} // namespace frontend
