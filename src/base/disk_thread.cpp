#include "base/disk_thread.h"

#include <future>

#include "base/work_pool.h"

namespace base {

void run_on_disk_thread(std::function<void()> job) {
    static WorkPool thread(1, true);
    thread.submit(std::move(job));
}

void finish_disk_jobs() {
    const auto reached = std::make_shared<std::promise<void>>();
    run_on_disk_thread([reached] { reached->set_value(); });
    reached->get_future().wait();
}

} // namespace base
