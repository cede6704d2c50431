#include "gpu/shader/jit/compile_service.h"

#include "base/environment.h"
#include "base/thread.h"
#include "gpu/log.h"

namespace gpu {

namespace {

constexpr size_t max_threads = 2;

} // namespace

bool shader_jit_enabled() {
    static const bool enabled = base::environment_variable("MORVEK_SHADER_JIT") != "0";
    return enabled;
}

CompileService& CompileService::shared() {
    static CompileService service;
    return service;
}

CompileService::~CompileService() {
    {
        const std::lock_guard lock(mutex);
        ending = true;
    }
    job_arrived.notify_all();
    threads.clear();
}

std::shared_ptr<CompiledProgram> CompileService::compiled_program(const ShaderState& unit) {
    const Key key{unit.runnable_identity, unit.entry_point};
    const std::lock_guard lock(mutex);
    const auto known = programs.find(key);
    if (known == programs.end()) {
        if (programs.size() >= max_compiled_programs) {
            programs.clear();
            jobs.clear();
        }
        programs.emplace(key, nullptr);
        if (const auto started = start({key, unit.program_info}); !started)
            jit_log.warn("could not start compiling a shader, {}", started.error());
        return nullptr;
    }

    const std::shared_ptr<CompiledProgram>& compiled = known->second;
    if (!compiled || compiled->interpreter_only) return nullptr;
    if (!compiled->full && compiled->groups_run >= groups_before_full_compile &&
        !compiled->full_started.exchange(true)) {
        if (const auto started = start({key, unit.program_info, compiled}); !started)
            jit_log.warn("could not start compiling a shader in full, {}", started.error());
    }
    return compiled;
}

/// Under the lock. Fails only when there is no thread at all.
base::Result<void> CompileService::start(Job job) {
    if (jobs.size() >= idle_threads && threads.size() < max_threads) {
        auto thread = base::start_thread("shader jit", [this](const std::stop_token&) { work(); });
        if (thread) threads.push_back(std::move(*thread));
        if (threads.empty()) return thread.error();
    }
    jobs.push_back(std::move(job));
    job_arrived.notify_one();
    return {};
}

void CompileService::work() {
    for (std::unique_lock lock(mutex);;) {
        ++idle_threads;
        job_arrived.wait(lock, [&] { return ending || !jobs.empty(); });
        --idle_threads;
        if (ending) return;
        const Job job = std::move(jobs.front());
        jobs.pop_front();
        lock.unlock();

        std::shared_ptr<CompiledProgram> made;
        const CompileMode mode = job.quick ? CompileMode::full : CompileMode::quick;
        base::run_guarded([&] { made = compile_program(*job.program, job.key.second, mode); });

        lock.lock();
        store(job, std::move(made));
    }
}

/// Full code replaces only the very code that asked for it, and not after that was retired.
void CompileService::store(const Job& job, std::shared_ptr<CompiledProgram> made) {
    if (!job.quick) {
        programs[job.key] = std::move(made);
        return;
    }
    const auto known = programs.find(job.key);
    if (made && known != programs.end() && known->second == job.quick && !job.quick->interpreter_only)
        known->second = std::move(made);
}

} // namespace gpu
