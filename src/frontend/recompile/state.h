// The recompiles' side of `App`. A request waits in the queue, has a compiler found for it when its turn
// comes, and then becomes a job; `queue.h` moves it along.
#pragma once

#include "frontend/jobs/job.h"
#include "frontend/jobs/task.h"
#include "frontend/recompile/compiler_check.h"

namespace frontend {

struct Jobs {
    /// A title's last one stays, for the library to show how it ended.
    std::vector<RecompileJob> recompile_jobs;
    /// The first is next.
    std::vector<RecompileRequest> recompile_queue;

    /// What a computer without a compiler is offered.
    std::optional<ZigRelease> zig_release = offered_zig_release();
    /// Counts for the next start only.
    bool compiler_download_allowed = false;
    Task<base::Result<CompilerChoice>> compiler_check;

    /// The last job's thread. Its end cancels that job.
    std::jthread worker;
};

} // namespace frontend
