// Recompiles in the background, as the main thread sees them: those that wait, and how far the started ones
// are. A worker shares only its job's status and stop flag with it.
#pragma once

#include <atomic>
#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "base/guarded.h"
#include "base/types.h"
#include "frontend/host_clock.h"

namespace frontend {

namespace job {
/// A C compiler, because the computer has none.
struct Downloading {
    f32 fraction = 0;
};
struct FindingCode {};
/// Counts files.
struct Compiling {
    u64 done = 0, total = 0;
    bool one_takes_long = false;
};
struct Installing {};
struct Done {};
struct Failed {
    std::string message;
};
} // namespace job

using JobState =
    std::variant<job::Downloading, job::FindingCode, job::Compiling, job::Installing, job::Done, job::Failed>;

struct JobStatus {
    JobState state = job::FindingCode{};
    /// Stored together with the last state.
    std::optional<Instant> finished_at;
    /// What the new code lacks, for the user.
    std::string warning;
};

struct RecompileRequest {
    std::filesystem::path image;
    u64 title_id = 0;
};

struct RecompileJob {
    std::string title_name;
    u64 title_id = 0;
    Instant started_at;
    std::shared_ptr<base::Guarded<JobStatus>> status = std::make_shared<base::Guarded<JobStatus>>();
    std::shared_ptr<std::atomic<bool>> stop = std::make_shared<std::atomic<bool>>(false);
    /// Whether the user has been told how it ended.
    bool reported = false;
};

/// A worker that failed while it changed its status counts as failed.
JobState read_job_status(const RecompileJob& job);

/// Neither done nor failed.
bool is_active(const JobState& state);

/// The title's recompile, or null.
const RecompileJob* find_job(std::span<const RecompileJob> jobs, u64 title_id);

bool asks_for(std::span<const RecompileRequest> requests, u64 title_id);

/// Whole seconds from the job's start to its end, or to `now` while it runs.
u64 job_elapsed(const RecompileJob& job, Instant now);

} // namespace frontend
