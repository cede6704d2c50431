// The thread for what waits for the disk, so that no frame does. Its jobs run one after the other, and the
// program's end waits for them.
#pragma once

#include <functional>

namespace base {

void run_on_disk_thread(std::function<void()> job);

/// Waits until every job that was given so far has run.
void finish_disk_jobs();

} // namespace base
