#include "gpu/shader/jit/compile.h"

#include <algorithm>
#include <chrono>
#include <cstdio>

#include "base/environment.h"
#include "base/text.h"
#include "gpu/log.h"
#include "gpu/shader/jit/build_function.h"
#include "gpu/shader/jit/machine_code.h"
#include "gpu/shader/jit/prune.h"

namespace gpu {

namespace {

static_assert(sizeof(void*) == 8, "the host's pointers are not 64-bit");

base::Result<std::shared_ptr<CompiledProgram>> try_to_compile(const ProgramInfo& program, u32 entry_point,
                                                              CompileMode mode) {
    static const bool dumping = base::environment_variable("MORVEK_SHADER_JIT_DUMP").has_value();
    if (!host_runs_compiled_shaders()) return base::fail("the processor has no AVX");
    auto function = jit::jit_build_function(program, entry_point, mode);
    if (!function) return base::fail("it goes too many ways or too deep");
    prune(*function);

    const auto code = write_machine_code(*function, mode, dumping);
    TRY(code);
    if (dumping) {
        std::puts(code->listing.c_str());
        std::fflush(stdout);
    }
    auto memory = base::ExecutableMemory::copy_of(code->bytes);
    TRY(memory);
    return std::make_shared<CompiledProgram>(std::move(*memory), mode, function->inputs, function->outputs);
}

size_t count_instructions(const ProgramInfo& program) {
    return std::ranges::count_if(program.instructions, [](const DecodedInstruction& instruction) {
        return instruction.word != 0 && instruction.opcode != PicaOpcode::Nop;
    });
}

} // namespace

bool host_runs_compiled_shaders() {
    return __builtin_cpu_supports("avx");
}

std::shared_ptr<CompiledProgram> compile_program(const ProgramInfo& program, u32 entry_point,
                                                 CompileMode mode) {
    const auto start = std::chrono::steady_clock::now();
    const auto compiled = try_to_compile(program, entry_point, mode);
    if (!compiled) {
        jit_log.debug("the program {:016X} at {} is not compiled, {}", program.hash, entry_point,
                      compiled.error());
        return nullptr;
    }
    if (jit_log.enabled(base::LogLevel::trace))
        jit_log.trace("the program {:016X} at {} took {} {}, {} instructions", program.hash, entry_point,
                      base::duration_text(std::chrono::steady_clock::now() - start, 3),
                      mode == CompileMode::full ? "Full" : "Quick", count_instructions(program));
    return *compiled;
}

} // namespace gpu
