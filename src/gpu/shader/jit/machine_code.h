// Writes a pruned function as x86-64 code with AVX's encodings, for the calling convention of this system.
#pragma once

#include <string>

#include "base/result.h"
#include "gpu/shader/jit/compile.h"
#include "gpu/shader/jit/function.h"

namespace gpu::jit {

struct MachineCode {
    std::vector<u8> bytes; ///< a `ShaderFunction`, which runs at any address
    std::string listing;   ///< empty unless asked for
};

base::Result<MachineCode> write_machine_code(const Function&, CompileMode, bool with_listing);

} // namespace gpu::jit
