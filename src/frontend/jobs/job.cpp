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

bool is_active(const JobState& state) {
    return !std::holds_alternative<job::Done>(state) && !std::holds_alternative<job::Failed>(state);
}

const RecompileJob* find_job(std::span<const RecompileJob> jobs, u64 title_id) {
    const auto job = std::ranges::find(jobs, title_id, &RecompileJob::title_id);
    return job == jobs.end() ? nullptr : &*job;
}

bool asks_for(std::span<const RecompileRequest> requests, u64 title_id) {
    return std::ranges::find(requests, title_id, &RecompileRequest::title_id) != requests.end();
}

u64 job_elapsed(const RecompileJob& job, Instant now) {
    const Instant end = std::max(trusted_status(job).finished_at.value_or(now), job.started_at);
    return std::chrono::duration_cast<std::chrono::seconds>(end - job.started_at).count();
}

} // namespace frontend
