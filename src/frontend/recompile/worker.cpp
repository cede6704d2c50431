#include "frontend/recompile/worker.h"

#include <fmt/ranges.h>

#include "base/log/log.h"
#include "base/thread.h"
#include "frontend/recompile/title_changes.h"
#include "recompiler/build.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek::recompile"};

void set_state(const RecompileJob& job, JobState state) {
    job.status->with([&](JobStatus& status) { status.state = std::move(state); });
}

void report_recompile_progress(JobState& state, const recompiler::RecompileProgress& event) {
    std::visit(overloaded{
                   [&](const recompiler::SourcesWritten&) {
                       state = job::Compiling{0, 1};
                   },
                   [](const recompiler::Message&) {},
                   [&](recompiler::Compiled files) {
                       // The compiling threads overtake each other, and the bar must not go back.
                       const auto* shown = std::get_if<job::Compiling>(&state);
                       if (!shown || shown->done < files.done)
                           state = job::Compiling{files.done, files.total};
                   },
                   [&](const recompiler::Built&) { state = job::Installing{}; },
                   [&](const recompiler::Installed&) { state = job::Installing{}; },
               },
               event);
}

base::Result<recompiler::CompilerCommand> obtain_compiler(const RecompileTask& task) {
    const auto* download = std::get_if<CompilerDownload>(&task.compiler);
    if (!download) return std::get<recompiler::CompilerCommand>(task.compiler);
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

base::Result<void> make_library(const RecompileTask& task) {
    const RecompileJob& job = task.job;
    const auto compiler = obtain_compiler(task);
    TRY(compiler);
    set_state(job, job::FindingCode{});

    const auto changes = collect_title_code(task.image, task.update, job.title_id, task.data_dir);
    logger.info("recompiling {} with {}", job.title_name, command_line_text(*compiler));
    if (changes) log_changes(job.title_name, *changes);

    recompiler::RecompileOptions options{changes ? replacements_from(*changes) : recompiler::Replacements{}};
    options.compiler = *compiler;
    options.stop = job.stop;
    options.low_priority = true;
    const auto report = [&](const recompiler::RecompileProgress& event) {
        job.status->with([&](JobStatus& status) { report_recompile_progress(status.state, event); });
    };
    TRY(recompiler::recompile(task.image, options, report));
    return {};
}

} // namespace

void recompile_worker(const RecompileTask& task) {
    base::Result<void> outcome = base::fail("Morvek hit a bug recompiling it, please report it");
    base::run_guarded([&] { outcome = make_library(task); });

    JobState last = job::Done{};
    if (!outcome) last = job::Failed{*task.job.stop ? std::string(cancelled_text) : outcome.error().message};
    task.job.status->with([&](JobStatus& status) {
        status = {std::move(last), std::chrono::steady_clock::now()};
    });
}

} // namespace frontend
