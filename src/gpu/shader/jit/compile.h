// Compiles a shader program, from one entry point, into a function that runs four invocations at once.
// Uniforms are read at run time. Any thread may call it; draws ask `compile_service.h`, and run what they get
// through `compiled_shader.h`. The steps, in their order:
//
//   flow_plan       the finite graph of the program's flow
//   build_function  its blocks (function.h), with the arithmetic from instructions
//   prune           drops what nothing needs
//   registers       places the values of each block
//   machine_code    writes the bytes, which call on runtime
#pragma once

#include <atomic>
#include <memory>

#include "base/executable_memory.h"
#include "gpu/shader/program.h"

namespace gpu {

/// Quick code is small. Full code holds the program a second time, with cheaper products that are right as
/// long as no NaN turns up, and calls fewer helpers.
enum class CompileMode : u8 { quick, full };

/// Shared by all threads that run it.
struct CompiledProgram {
    CompiledProgram(base::ExecutableMemory made, CompileMode mode, u16 inputs_read, u16 outputs_written)
        : code(std::move(made)), full(mode == CompileMode::full), inputs(inputs_read),
          outputs(outputs_written) {}

    const base::ExecutableMemory code;
    const bool full;

    /// A bit for each register that the code reads or writes.
    const u16 inputs, outputs;

    std::atomic<bool> full_started = false;
    std::atomic<bool> interpreter_only = false; ///< its groups bail out too often for it to pay
    std::atomic<u64> groups_run = 0, bail_outs = 0;
};

/// Whether this processor can run compiled code at all.
bool host_runs_compiled_shaders();

/// Null for a program that is refused; the log says why.
std::shared_ptr<CompiledProgram> compile_program(const ProgramInfo&, u32 entry_point, CompileMode);

} // namespace gpu
