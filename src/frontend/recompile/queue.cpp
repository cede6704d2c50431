/*
 * Moves recompiles along from the main thread, a step at each `poll_recompiles`. A request waits
 * in `recompile_queue` until the jobs before it are reported and a compiler is found, then becomes
 * a `RecompileJob` with a thread. That thread answers through the job's locked status and is
 * stopped through its stop flag. `reported` ties the two halves together: `report_ended_jobs` sets
 * it when it deals with a job's end, and `start_next_job` waits for it.
 */
#include "frontend/recompile/queue.h"

#include <algorithm>

#include "base/log/log.h"
#include "core/loader/library.h"
#include "frontend/app.h"
#include "frontend/library/upkeep.h"
#include "frontend/recompile/worker.h"
#include "recompiler/abi/library.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek"};

// A job's end

void switch_to_new_code(App& app, const RecompileJob& job, const std::filesystem::path& library) {
    if (running_program_id(app.game) != job.title_id || !can_swap_library(*app.game->system)) return;
    const auto swapped = hot_swap_library(*app.game->system, library);
    if (swapped)
        return app.ui.add_message(
            fmt::format("{} is recompiled, and it runs on the new code now.", job.title_name));
    logger.warn("could not switch {} to its new code, {}", job.title_name, swapped.error());
    app.ui.add_message(fmt::format(
        "{} is recompiled. Reset it from the menu, Esc, to run it on the new code.", job.title_name));
}

void take_new_library(App& app, const RecompileJob& job) {
    const auto library = contract::find_library_file(job.title_id);
    for (LibraryEntry& entry : app.library.entries) {
        // Goes on after a match, so that each entry with this id is updated.
        if (entry.program_id != job.title_id) continue;
        entry.recompiled = library.has_value();
        entry.stale = entry.changed = false;
    }
    if (library) switch_to_new_code(app, job, *library);
    // An update or a mod may have come since the recompile began.
    start_stale_check(app);
    // Copied out, so that the status is not locked while the message is added.
    const std::string warning = job.status->with([](const JobStatus& status) { return status.warning; });
    if (!warning.empty()) app.ui.add_message(warning);
}

void report_ended_jobs(App& app) {
    for (RecompileJob& job : app.jobs.recompile_jobs) {
        if (job.reported) continue;
        const JobState state = read_job_status(job);
        if (is_active(state)) continue;
        job.reported = true;
        const auto* failure = std::get_if<job::Failed>(&state);
        // A cancelled job ends as failed too. Its stop flag tells it apart, and it ends without a
        // message.
        if (!failure)
            take_new_library(app, job);
        else if (!*job.stop)
            app.ui.add_message(fmt::format("Recompiling {} failed, {}", job.title_name, failure->message));
    }
}

// A job's start

void start_recompile_thread(App& app, const RecompileRequest& request, CompilerChoice compiler) {
    // Keeps one record for each title. The earlier job has been reported by now, as
    // `start_next_job` sees to.
    std::erase_if(app.jobs.recompile_jobs,
                  [&](const RecompileJob& earlier) { return earlier.title_id == request.title_id; });
    const auto entry = std::ranges::find(app.library.entries, request.image, &LibraryEntry::path);
    // The library may have lost the image since it was asked for. The request is then dropped,
    // because the caller takes it off the queue either way.
    if (entry == app.library.entries.end()) return;

    const RecompileJob& job = app.jobs.recompile_jobs.emplace_back(
        RecompileJob{.title_name = entry->name, .title_id = request.title_id, .started_at = app.clock.now()});
    const auto set_status = [&](JobStatus first) {
        job.status->with([&](JobStatus& status) { status = first; });
    };
    if (std::holds_alternative<CompilerDownload>(compiler)) set_status({job::Downloading{}});

    RecompileTask task{
        .job = job, .image = entry->path, .data_dir = app.data_dir, .compiler = std::move(compiler)};
    if (entry->extras.update) task.update = entry->extras.update->path;
    // The thread gets its own copy of the task, as `job` here refers into a vector that later
    // starts erase from and add to.
    auto thread = base::start_thread("recompile", [task](std::stop_token quitting) {
        // Turns the thread's stop request into the job's stop flag, which is what the work looks
        // at. A request made before this line still counts, as the callback then runs at once.
        const std::stop_callback cancel(quitting, [&] { *task.job.stop = true; });
        base::lower_thread_priority();
        recompile_worker(task);
    });
    // Assigning joins the thread of the job before. That job has been reported, so its work is
    // over and the wait is short.
    if (thread)
        app.jobs.worker = std::move(*thread);
    else
        set_status({job::Failed{fmt::format("failed to spawn thread, {}", thread.error())}, job.started_at});
}

/// Nothing until the check has ended.
std::optional<base::Result<CompilerChoice>> check_for_compiler(Jobs& jobs) {
    if (jobs.compiler_check.pending()) return jobs.compiler_check.poll();
    const auto check = [offered = jobs.zig_release](std::stop_token stop) {
        return find_c_compiler(offered, [&] { return !stop.stop_requested(); });
    };
    const auto started = jobs.compiler_check.start("compiler check", check);
    if (started) return std::nullopt;
    // Given back as the check's result, so that the caller clears the queue and shows it like a
    // missing compiler.
    return base::fail("failed to spawn thread, {}", started.error());
}

void start_next_job(App& app) {
    Jobs& jobs = app.jobs;
    std::vector<RecompileRequest>& queue = jobs.recompile_queue;
    if (queue.empty()) {
        // Both were for requests that have been cancelled since.
        jobs.compiler_check.abandon();
        jobs.compiler_download_allowed = false;
        return;
    }
    if (!std::ranges::all_of(jobs.recompile_jobs, &RecompileJob::reported)) return;
    const auto compiler = check_for_compiler(jobs);
    if (!compiler) return;

    // Used up by this start even when no download is needed.
    const bool may_download = std::exchange(jobs.compiler_download_allowed, false);
    if (!*compiler) {
        queue.clear();
        app.ui.add_message(compiler->error().message);
    } else if (std::holds_alternative<CompilerDownload>(**compiler) && !may_download) {
        // All the requests go to one prompt. The queue is left empty, so the next poll does not
        // ask again.
        app.ui.recompile_prompt = std::exchange(queue, {});
    } else {
        start_recompile_thread(app, queue.front(), **compiler);
        queue.erase(queue.begin());
    }
}

} // namespace

// A call without permission does not take back what an earlier call gave. As each request joins
// the queue before the next is looked at, a title named twice in `requests` is queued once.
void queue_recompiles(Jobs& jobs, std::span<const RecompileRequest> requests, bool download_allowed) {
    jobs.compiler_download_allowed |= download_allowed;
    for (const RecompileRequest& request : requests) {
        const RecompileJob* job = find_job(jobs.recompile_jobs, request.title_id);
        const bool runs = job && is_active(read_job_status(*job));
        if (!runs && !asks_for(jobs.recompile_queue, request.title_id))
            jobs.recompile_queue.push_back(request);
    }
}

// Does not wait. A running job keeps its record and counts as active until its worker has ended
// it.
void cancel_recompile(Jobs& jobs, u64 title_id) {
    std::erase_if(jobs.recompile_queue,
                  [&](const RecompileRequest& request) { return request.title_id == title_id; });
    if (const RecompileJob* job = find_job(jobs.recompile_jobs, title_id)) *job->stop = true;
}

// Reports first, so that one job's end and the next one's start can fall in the same frame.
void poll_recompiles(App& app) {
    report_ended_jobs(app);
    start_next_job(app);
}

} // namespace frontend
