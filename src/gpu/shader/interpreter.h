// Runs one invocation of a shader program, an instruction at a time. It defines what every instruction means,
// and the faster executors are tested against it; draws use it only to trace NaNs. Any thread may call it.
#pragma once

#include "gpu/shader/emit.h"
#include "gpu/shader/flow.h"

namespace gpu {

/// Serves one invocation after another; a run resets everything but the inputs.
struct InterpreterState {
    InputRecord inputs{};
    OutputRecord outputs{};
    std::array<Vec4, 16> temporaries{};
    i32 a0x = 0;
    i32 a0y = 0;
    bool cmp_x = false;
    bool cmp_y = false;
    Flow flow;
};

/// Without `emit`, as for a vertex program, `SetEmit` and `Emit` do nothing.
void run_interpreter(const ShaderState&, InterpreterState&, EmitBuffer* emit = nullptr);

} // namespace gpu
