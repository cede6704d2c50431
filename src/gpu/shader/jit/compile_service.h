// Keeps the compiled code of the programs that draws have asked for, and makes it in the background, so that
// no draw waits for a compile: quick code first, and full code once that has proved busy. Any thread may ask.
#pragma once

#include <map>
#include <mutex>

#include "base/work_pool.h"
#include "gpu/shader/jit/compile.h"
#include "gpu/shader/unit.h"

namespace gpu {

/// When one more program is asked for, all are forgotten.
inline constexpr size_t max_compiled_programs = 1024;
inline constexpr u64 groups_before_full_compile = 4096;

/// False if MORVEK_SHADER_JIT is "0".
bool shader_jit_enabled();

class CompileService {
public:
    static CompileService& shared();

    /// Waits for the compiles that are under way, and drops the others.
    ~CompileService();

    /// Null while there is no code yet, and for a program that was refused or retired.
    std::shared_ptr<CompiledProgram> compiled_program(const ShaderState&);

private:
    /// A program's identity and its entry point.
    using Key = std::pair<u64, u32>;

    struct Job {
        Key key;
        std::shared_ptr<const ProgramInfo> program;
        std::shared_ptr<CompiledProgram> quick; ///< what a full compile replaces; null for a quick one
    };

    base::Result<void> start(Job);
    void run_compile_job(const Job&);

    std::mutex mutex;
    std::map<Key, std::shared_ptr<CompiledProgram>> programs; ///< null while pending, and after a failure
    base::WorkPool pool{2, false, "shader jit"};
};

} // namespace gpu
