/*
 * Runs one recompile from start to end on the calling thread. `recompile_worker` wraps
 * `make_library`, which gets the compiler, collects the title's changes, and hands both to
 * `recompiler::recompile`. Progress comes back through a callback that turns events into the job's
 * state, under the status lock. The stop flag goes the other way, and both the download and the
 * build are given it. The final state is written last, because from then on the job counts as
 * ended.
 */
#include "frontend/recompile/worker.h"

#include <fmt/ranges.h>

#include "base/files.h"
#include "base/log/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "frontend/recompile/title_changes.h"
#include "recompiler/build.h"
#include "recompiler/toolchain/compile.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek::recompile"};

// Replaces the state alone; a warning noted earlier stays.
void set_state(const RecompileJob& job, JobState state) {
    job.status->with([&](JobStatus& status) { status.state = std::move(state); });
}

// The caller has the status locked already, so this changes `state` directly and does not go
// through `set_state`.
void report_recompile_progress(JobState& state, const recompiler::RecompileProgress& event) {
    std::visit(overloaded{
                   [&](const recompiler::SourcesWritten&) {
                       // The total is not known yet. With 1 in its place, done over total is 0 and
                       // not a division by zero.
                       state = job::Compiling{0, 1};
                   },
                   [](const recompiler::Message&) {},
                   [&](recompiler::Compiled files) {
                       // The compiling threads overtake each other, and the bar must not go back.
                       const auto* shown = std::get_if<job::Compiling>(&state);
                       // After 7 of 40, a late event for 6 is dropped.
                       if (!shown || shown->done < files.done)
                           state = job::Compiling{files.done, files.total};
                   },
                   [&](const recompiler::SlowFile&) {
                       if (auto* shown = std::get_if<job::Compiling>(&state)) shown->one_takes_long = true;
                   },
                   [&](const recompiler::Built&) { state = job::Installing{}; },
                   [&](const recompiler::Installed&) { state = job::Installing{}; },
               },
               event);
}

base::Result<recompiler::CompilerCommand> obtain_compiler(const RecompileTask& task) {
    const auto* download = std::get_if<CompilerDownload>(&task.compiler);
    if (!download) return std::get<recompiler::CompilerCommand>(task.compiler);
    // The stop flag is turned around here, because `fetch_zig` asks whether to go on.
    return fetch_zig(
        download->release, download->tools_folder,
        [&](f32 fraction) { set_state(task.job, job::Downloading{fraction}); },
        [&] { return !*task.job.stop; });
}

void log_changes(std::string_view title_name, const TitleChanges& changes) {
    std::vector<std::string_view> changed;
    if (changes.code) changed.push_back("the code");
    for (const ChangedModule& module : changes.modules) changed.push_back(module.path);
    logger.info("recompiling {} with its update or mods, which change {}. the library replaces one made "
                "without them, and should they go, the functions they changed run in the interpreter",
                title_name, fmt::to_string(fmt::join(changed, ", ")));
}

/// The result borrows from `changes`.
recompiler::Replacements replacements_from(const TitleChanges& changes) {
    return {.code = changes.code,
            .exheader = changes.exheader,
            .replacement_file = [&](const std::string& path) { return replacement_file(changes, path); }};
}

/// What the compiler printed last.
std::string end_of_build_log(const std::filesystem::path& folder) {
    constexpr size_t max_length = 4000;
    std::string text = base::read_text_file(folder / recompiler::build_log_name).value_or("");
    // Cuts at a line break, not within a line. Of 10000 bytes, the search begins at 6000; with a
    // break at 6050, the last 3950 are kept, and `trim` drops the break itself.
    if (text.size() > max_length) text.erase(0, text.find('\n', text.size() - max_length));
    return base::lossy_utf8(base::trim(text));
}

/// Logs what the compiler said, and adds its first complaint to the failure.
base::Error explain(const base::Error& failure, const std::string& compiler_output) {
    if (!compiler_output.empty()) logger.warn("the compiler's last words were\n{}", compiler_output);
    const std::string complaint = recompiler::first_complaint(compiler_output);
    return complaint.empty() ? failure : base::Error{fmt::format("{}: {}", failure, complaint)};
}

base::Result<void> make_library(const RecompileTask& task) {
    const RecompileJob& job = task.job;
    const auto compiler = obtain_compiler(task);
    // A failed or cancelled download ends it here, before the title is opened.
    TRY(compiler);
    set_state(job, job::FindingCode{});

    // Must live until `recompile` returns, since the options borrow from it.
    const auto changes = collect_title_code(task.image, task.update, job.title_id, task.data_dir);
    logger.info("recompiling {} with {}", job.title_name, command_line_text(*compiler));
    if (changes) log_changes(job.title_name, *changes);

    recompiler::RecompileOptions options{changes ? replacements_from(*changes) : recompiler::Replacements{}};
    options.compiler = *compiler;
    // The same flag that `cancel_recompile` sets, so a cancel reaches the build too.
    options.stop = job.stop;
    options.low_priority = true;
    options.reuse_overrides = true;
    // Known once the sources are written. If the recompile fails before that, this stays empty and
    // no build log is read.
    std::filesystem::path work_folder;
    const auto report = [&](const recompiler::RecompileProgress& event) {
        if (const auto* written = std::get_if<recompiler::SourcesWritten>(&event))
            work_folder = written->folder;
        const auto* message = std::get_if<recompiler::Message>(&event);
        if (message) logger.info("{}", message->text);
        // One lock for both, so that a reader gets the state and the warning of the same event. A
        // later warning replaces an earlier one.
        job.status->with([&](JobStatus& status) {
            report_recompile_progress(status.state, event);
            if (message && message->is_warning) status.warning = message->text;
        });
    };
    const auto library = recompiler::recompile(task.image, options, report);
    if (library) return {};
    // After a cancel the compiler's output explains nothing, so the log is not read.
    if (*job.stop) return library.error();
    return explain(library.error(), work_folder.empty() ? "" : end_of_build_log(work_folder));
}

} // namespace

void recompile_worker(const RecompileTask& task) {
    // Stands as the answer if an exception cuts `make_library` short and nothing is assigned.
    base::Result<void> outcome = base::fail("Morvek hit a bug recompiling it, please report it");
    base::run_guarded([&] { outcome = make_library(task); });

    JobState last = job::Done{};
    // The outcome is looked at first: a library that was finished in spite of the flag still
    // counts as done.
    if (!outcome && *task.job.stop) {
        last = job::Failed{"cancelled"};
    } else if (!outcome) {
        logger.warn("recompiling {} failed, {}", task.job.title_name, outcome.error());
        last = job::Failed{outcome.error().message};
    }
    // State and time change under one lock, so that a reader does not find the job ended without
    // its time.
    task.job.status->with([&](JobStatus& status) {
        status.state = std::move(last);
        status.finished_at = std::chrono::steady_clock::now();
    });
}

} // namespace frontend
