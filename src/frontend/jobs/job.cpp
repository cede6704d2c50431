#include "frontend/jobs/job.h"

#include <algorithm>

namespace frontend {

namespace {

JobStatus trusted_status(const RecompileJob& job) {
    const JobStatus status = job.status->with([](const JobStatus& shared) { return shared; });
    return job.status->poisoned() ? JobStatus{job::Failed{"lost track"}} : status;
}

} // namespace

JobState read_job_status(const RecompileJob& job) {
    return trusted_status(job).state;
}

u64 job_elapsed(const RecompileJob& job, Instant now) {
    const Instant end = std::max(trusted_status(job).finished_at.value_or(now), job.started_at);
    return std::chrono::duration_cast<std::chrono::seconds>(end - job.started_at).count();
}

} // namespace frontend
