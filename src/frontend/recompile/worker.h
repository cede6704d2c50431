// One recompile, on a thread of its own: fetches a compiler if it must, and makes and installs the title's
// library. The job's status is all of its answer.
#pragma once

#include "frontend/jobs/job.h"
#include "frontend/recompile/compiler_check.h"

namespace frontend {

struct RecompileTask {
    /// Its status and stop flag are those of the main thread's record.
    RecompileJob job;
    std::filesystem::path image;
    std::optional<std::filesystem::path> update, data_dir;
    CompilerChoice compiler;
};

/// Leaves the status done or failed, and no program running.
void recompile_worker(const RecompileTask& task);

} // namespace frontend
