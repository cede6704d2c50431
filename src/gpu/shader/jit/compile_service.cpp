#include "gpu/shader/jit/compile_service.h"

#include "base/environment.h"
#include "gpu/log.h"

namespace gpu {

bool shader_jit_enabled() {
    static const bool enabled = base::environment_variable("MORVEK_SHADER_JIT") != "0";
    return enabled;
}

CompileService& CompileService::shared() {
    static CompileService service;
    return service;
}

CompileService::~CompileService() {
    const std::lock_guard lock(mutex);
    programs.clear();
}

std::shared_ptr<CompiledProgram> CompileService::compiled_program(const ShaderState& unit) {
    const Key key{unit.runnable_identity, unit.entry_point};
    const std::lock_guard lock(mutex);
    const auto known = programs.find(key);
    if (known == programs.end()) {
        if (programs.size() >= max_compiled_programs) programs.clear();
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

/// Fails only when there is no thread at all.
base::Result<void> CompileService::start(Job job) {
    if (pool.workers() == 0) return pool.start_failure();
    pool.submit([this, job = std::move(job)] { run_compile_job(job); });
    return {};
}

/// Drops the job if its program was forgotten while it waited. Full code replaces only the very code that
/// asked for it, and not after that was retired.
void CompileService::run_compile_job(const Job& job) {
    std::unique_lock lock(mutex);
    if (!programs.contains(job.key)) return;
    lock.unlock();
    auto made =
        compile_program(*job.program, job.key.second, job.quick ? CompileMode::full : CompileMode::quick);
    lock.lock();
    if (!job.quick) {
        programs[job.key] = std::move(made);
        return;
    }
    const auto known = programs.find(job.key);
    if (made && known != programs.end() && known->second == job.quick && !job.quick->interpreter_only)
        known->second = std::move(made);
}

} // namespace gpu
