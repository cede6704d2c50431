#include "recompiler/toolchain/compile.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "base/environment.h"
#include "base/files.h"
#include "base/guarded.h"
#include "base/machine.h"
#include "base/system_error.h"
#include "base/text.h"
#include "base/thread.h"

namespace recompiler {
namespace {

using base::path_to_text;
using std::filesystem::path;

constexpr u64 memory_reserve = u64{1} << 30;
constexpr unsigned assumed_processors = 4;
/// Windows starts no program with a command line of 32,767 characters or more.
constexpr size_t max_object_list_length = 30'000;
/// When all files fail, as on a full disk, the first few names tell as much.
constexpr size_t max_failures_named = 3;
constexpr std::string_view object_list_name = "objects.txt";
constexpr char zig_cache[] = "zig-cache";
/// A compiler may run for this many times as long as it may compute: on a busy computer it often waits for
/// its turn, and a broken one may wait for ever.
constexpr int clock_factor = 10;
/// How often a slow file is reported before its compiler is ended.
constexpr int reminders = 10;
/// With -O0 each of a function's thousands of temporaries would have a place of its own on the stack.
constexpr const char* least_optimizing = "-Og";

struct Job {
    /// Relative to the folder, like the object.
    path source;
    u64 cost = 0;

    path object() const { return path(source).replace_extension("o"); }
};

/// Hands out jobs strictly largest first: the largest takes longest, and must not wait for room that smaller
/// ones keep taking.
class CompileQueue {
public:
    CompileQueue(std::vector<Job> listed, std::optional<u64> memory)
        : jobs(std::move(listed)), budget(memory) {
        std::stable_sort(jobs.begin(), jobs.end(),
                         [](const Job& a, const Job& b) { return a.cost > b.cost; });
    }

    /// Waits until the next job fits; null when none is left to start.
    const Job* take() {
        std::unique_lock lock(mutex);
        job_ended.wait(lock, [&] { return is_over() || next_fits(); });
        if (is_over()) return nullptr;
        memory_in_use += jobs[next].cost;
        ++running;
        return &jobs[next++];
    }

    void finish(const Job& job, bool go_on) {
        const std::lock_guard lock(mutex);
        memory_in_use -= job.cost;
        --running;
        stop |= !go_on;
        job_ended.notify_all();
    }

    /// To be asked once the workers have ended.
    bool stopped() const { return stop; }

private:
    bool is_over() const { return stop || next == jobs.size(); }
    bool next_fits() const { return running == 0 || !budget || memory_in_use + jobs[next].cost <= *budget; }

    std::vector<Job> jobs;
    std::optional<u64> budget;
    std::mutex mutex;
    std::condition_variable job_ended;
    size_t next = 0;
    size_t running = 0;
    u64 memory_in_use = 0;
    bool stop = false;
};

std::string printed_by(const base::Result<base::FinishedProcess>& run) {
    if (!run) return run.error().message + '\n';
    const bool given_up = run->ending == base::Ending::TimedOut;
    return run->output + run->errors + (given_up ? fmt::format("error: {}\n", describe_ending(*run)) : "");
}

/// Whether the log could be written. A build goes on without it.
bool append_to_log(const path& folder, const std::string& text) {
    if (text.empty()) return true;
    const auto log = base::open_file(folder / build_log_name, "ab");
    return log && std::fwrite(text.data(), 1, text.size(), log->get()) == text.size() &&
           std::fflush(log->get()) == 0;
}

/// Keeps a relative path from being taken for an option or a file of options.
std::string path_argument(const path& file) {
    const std::string text = path_to_text(file);
    return text.empty() || text.starts_with('-') || text.starts_with('@') ? "./" + text : text;
}

/// The compiler runs in the folder and gets bare names, and no names of temporary files: on Windows many read
/// a path wrongly when the user's name has letters of another language.
std::vector<std::string> compile_options(CompilerKind kind) {
    std::vector<std::string> options{"-O2", "-g0", "-ffp-contract=off", "-fno-math-errno", "-w", "-pipe"};
    // clang would pack the console's registers into vectors, only to take them apart at once.
    if (kind != CompilerKind::gcc) options.push_back("-fno-tree-slp-vectorize");
    // Hidden functions call each other directly, not through the table of imports.
    if (!base::on_windows) options.insert(options.end(), {"-fPIC", "-fvisibility=hidden"});
    // Left alone, gcc collects its garbage so late that it needs several times the memory, and one pass that
    // brings our code nothing takes as much again.
    if (kind == CompilerKind::gcc)
        options.insert(options.end(),
                       {"--param", "ggc-min-expand=20", "--param", "ggc-min-heapsize=65536", "-fno-ipa-sra"});
    // A library may be copied to a computer with an older processor.
    if (kind == CompilerKind::zig) options.push_back("-mcpu=baseline");
    options.insert(options.end(), {"-I", "."});
    return options;
}

/// Runs the command in the build folder. Zig's caches go there too: anywhere else they would stay for ever.
base::Command in_build_folder(base::Command command, CompilerKind kind, const path& folder) {
    command.working_dir = folder;
    if (kind == CompilerKind::zig)
        command.environment = {{"ZIG_LOCAL_CACHE_DIR", zig_cache}, {"ZIG_GLOBAL_CACHE_DIR", zig_cache}};
    return command;
}

/// Measured on files with large functions, which take the most. Tables take a tenth of it.
u64 memory_per_source_byte(CompilerKind kind) {
    return kind == CompilerKind::gcc ? 360 : 280;
}

std::vector<Job> weigh_jobs(const path& folder, std::span<const std::string> names, CompilerKind kind) {
    std::vector<Job> jobs;
    for (const std::string& name : names) {
        const path source = base::text_to_path(name);
        const u64 size = base::size_of_file(folder / source).value_or(0);
        jobs.push_back({source, size * memory_per_source_byte(kind)});
    }
    return jobs;
}

struct Failures {
    std::vector<std::string> names;
    std::string first_complaint;
    /// Whether the log tells of at least one failure. On a full disk it cannot be written.
    bool logged = false;
};

/// What the threads of one compile share.
struct Compilation {
    base::Command command;
    const CompileProgress& progress;
    std::chrono::milliseconds patience;
    size_t total;
    CompileQueue queue;
    std::atomic<size_t> done = 0;
    base::Guarded<Failures> failures;
};

base::Result<base::FinishedProcess> run_compiler(const Compilation& compilation, const Job& job,
                                                 const std::vector<std::string>& more_options) {
    base::Command command = compilation.command;
    command.args.insert(command.args.end(), more_options.begin(), more_options.end());
    command.args.insert(command.args.end(),
                        {"-c", path_argument(job.source), "-o", path_argument(job.object())});
    command.processor_limit = compilation.patience;
    command.time_limit = compilation.patience * clock_factor;

    const auto interval = compilation.patience / reminders;
    const auto started = std::chrono::steady_clock::now();
    auto next_reminder = started + interval;
    command.keep_running = [&] {
        const auto now = std::chrono::steady_clock::now();
        if (now >= next_reminder) {
            compilation.progress.file_is_slow(
                {path_to_text(job.source), std::chrono::duration_cast<std::chrono::seconds>(now - started)});
            next_reminder = now + interval;
        }
        return !compilation.command.keep_running || compilation.command.keep_running();
    };
    return base::run_process(command);
}

/// False when the compiler was stopped.
bool compile_job(Compilation& compilation, const Job& job) {
    auto run = run_compiler(compilation, job, {});
    if (run && run->ending == base::Ending::TimedOut) {
        compilation.progress.file_is_slow({.name = path_to_text(job.source), .begun_again = true});
        run = run_compiler(compilation, job, {least_optimizing});
    }
    if (run && run->ending == base::Ending::Stopped) return false;
    compilation.failures.with([&](Failures& failures) {
        const std::string printed = printed_by(run);
        const bool logged = append_to_log(compilation.command.working_dir, printed);
        if (run && run->succeeded()) return;
        failures.names.push_back(path_to_text(job.source));
        if (failures.first_complaint.empty())
            failures.first_complaint = run ? first_complaint(printed) : run.error().message;
        failures.logged |= logged;
    });
    return true;
}

void compile_worker(Compilation& compilation) {
    while (const Job* job = compilation.queue.take()) {
        bool go_on = false;
        base::run_guarded([&] {
            go_on = compile_job(compilation, *job) &&
                    compilation.progress.file_ended(++compilation.done, compilation.total);
        });
        compilation.queue.finish(*job, go_on);
    }
}

/// The caller is one of the workers, so the files are compiled even when no thread can be had.
void run_workers(Compilation& compilation, size_t count) {
    std::vector<std::jthread> threads;
    for (size_t i = 1; i < count; ++i) {
        auto thread =
            base::start_thread("compile", [&](const std::stop_token&) { compile_worker(compilation); });
        if (thread) threads.push_back(std::move(*thread));
    }
    compile_worker(compilation);
}

std::string describe_failures(const Failures& failures) {
    const std::vector<std::string>& names = failures.names;
    const std::span named = std::span(names).first(std::min(names.size(), max_failures_named));
    std::string text = fmt::format("{} failed to compile, {}", names.size(), fmt::join(named, " "));
    if (named.size() < names.size()) text += fmt::format(" and {} more", names.size() - named.size());
    if (!failures.logged && !failures.first_complaint.empty())
        text += fmt::format(": {}", failures.first_complaint);
    return text;
}

/// In the form that gcc and clang read from a file of arguments.
std::string quoted_lines(std::span<const std::string> names) {
    std::string text;
    for (const std::string& name : names) {
        text += '"';
        for (const char c : name) {
            if (c == '"' || c == '\\') text += '\\';
            text += c;
        }
        text += "\"\n";
    }
    return text;
}

/// The objects as arguments for a linker that runs in `folder`. A large title has too many for a command
/// line, so a file lists them.
base::Result<std::vector<std::string>> object_arguments(const path& folder, std::span<const path> objects) {
    std::vector<std::string> names;
    for (const path& object : objects) names.push_back(path_argument(object.lexically_relative(folder)));

    const std::string list = quoted_lines(names);
    if (list.size() <= max_object_list_length) return names;
    TRY(base::write_file(folder / object_list_name, list));
    return std::vector{fmt::format("@{}", object_list_name)};
}

base::Result<void> run_linker(const CompilerCommand& compiler, const path& folder,
                              std::span<const path> objects, const path& library,
                              const KeepRunning& keep_running, bool low_priority) {
    if (library.empty()) return base::fail("cannot make an empty path absolute");
    std::error_code failure;
    const path output = std::filesystem::absolute(library, failure);
    if (failure) return base::reason_of(failure);
    const auto inputs = object_arguments(folder, objects);
    TRY(inputs);

    const CompilerKind kind = kind_of(compiler, keep_running);
    std::vector<std::string> args;
    if (kind == CompilerKind::gcc) args.push_back("-static-libgcc");
    if (kind == CompilerKind::zig) args.push_back("-mcpu=baseline");
    // A program with a title linked in has symbols of the same names. The library must use its own.
    if (!base::on_windows) args.push_back("-Wl,-Bsymbolic");
    const bool lies_in_folder = library.parent_path() == folder;
    args.insert(args.end(),
                {"-shared", "-o", lies_in_folder ? path_argument(library.filename()) : path_to_text(output)});
    args.insert(args.end(), inputs->begin(), inputs->end());
    if (!base::on_windows) args.push_back("-lm");

    base::Command command = in_build_folder(compiler_invocation(compiler, args), kind, folder);
    command.keep_running = keep_running;
    // For Windows, Zig compiles that system's C library first, on every core.
    command.low_priority = low_priority && kind == CompilerKind::zig;
    const auto run = base::run_process(command);
    append_to_log(folder, printed_by(run));
    TRY(run);
    if (!run->succeeded()) return base::Error{base::describe_ending(*run)};
    return {};
}

} // namespace

std::string first_complaint(std::string_view compiler_output) {
    for (const std::string_view line : base::split_lines(compiler_output))
        if (line.find("error") != line.npos || line.find("failed") != line.npos)
            return base::lossy_utf8(line);
    return {};
}

CompileLimits compile_limits(bool low_priority) {
    CompileLimits limits{.threads = base::usable_cores(), .low_priority = low_priority};
    if (limits.threads == 0) limits.threads = assumed_processors;
    if (low_priority && limits.threads > 1) --limits.threads;
    if (const std::optional<u64> available = base::available_memory())
        limits.memory = *available - std::min(*available, memory_reserve);
    return limits;
}

base::Result<std::vector<path>> compile_sources(const CompilerCommand& compiler, const path& folder,
                                                std::span<const std::string> names,
                                                const CompileProgress& progress, const CompileLimits& limits,
                                                const KeepRunning& keep_running) {
    std::error_code ignored;
    std::filesystem::remove(folder / build_log_name, ignored);

    const CompilerKind kind = kind_of(compiler, keep_running);
    const std::vector<Job> jobs = weigh_jobs(folder, names, kind);
    Compilation compilation{
        in_build_folder(compiler_invocation(compiler, compile_options(kind)), kind, folder), progress,
        limits.patience, jobs.size(), CompileQueue(jobs, limits.memory)};
    compilation.command.low_priority = limits.low_priority;
    compilation.command.keep_running = keep_running;
    run_workers(compilation, std::min<size_t>(limits.threads, jobs.size()));

    if (compilation.queue.stopped()) return base::fail("stopped");
    const Failures failures = compilation.failures.with([](const Failures& all) { return all; });
    if (!failures.names.empty()) return base::Error{describe_failures(failures)};

    std::vector<path> objects;
    for (const Job& job : jobs) objects.push_back(folder / job.object());
    return objects;
}

base::Result<void> link_library(const CompilerCommand& compiler, const path& folder,
                                std::span<const path> objects, const path& library,
                                const KeepRunning& keep_running, bool low_priority) {
    const base::Result<void> linked =
        run_linker(compiler, folder, objects, library, keep_running, low_priority);
    if (keep_running && !keep_running()) return base::fail("stopped");
    if (!linked) return base::fail("linking failed, {}", linked.error());
    return {};
}

base::Result<void> compile_and_link(const CompilerCommand& compiler, const path& folder,
                                    std::span<const std::string> jobs, const path& library,
                                    const CompileProgress& progress, bool low_priority,
                                    const KeepRunning& keep_running) {
    const auto objects =
        compile_sources(compiler, folder, jobs, progress, compile_limits(low_priority), keep_running);
    const base::Result<void> linked =
        objects ? link_library(compiler, folder, *objects, library, keep_running, low_priority)
                : base::Result<void>(objects.error());
    std::ignore = base::remove_tree(folder / zig_cache);
    return linked;
}

} // namespace recompiler
