// A thread for jobs that wait for the disk, so that no frame has to. They run one after the other, and the
// program's end waits for them.
#pragma once

#include <functional>

namespace base {

void run_on_disk_thread(std::function<void()> job);

/// Waits until every job that was given so far has run.
void finish_disk_jobs();

} // namespace base
