// Recompiles run one at a time, in the order in which they were asked for. Main thread only; nothing here
// waits for a worker or for another program.
#pragma once

#include <span>

#include "frontend/jobs/job.h"

namespace frontend {

struct App;
struct Jobs;

/// A title that waits already, or is being recompiled, is passed over.
void queue_recompiles(Jobs& jobs, std::span<const RecompileRequest> requests, bool download_allowed);

/// Cancels the recompile, whether it is waiting or running.
void cancel_recompile(Jobs& jobs, u64 title_id);

/// Once a frame: tells of the jobs that have ended, switches the running title to its new code, and starts
/// the next job. Where no compiler can be had, a message or the download's prompt takes the queue's place.
void poll_recompiles(App& app);

} // namespace frontend
