// The least that runs generated code: a build of its sources, and a host over a `Cpu` and a `Memory`. It
// knows no kernel and no clock, so that the recompiler is tested on its own. Needs the computer's C compiler.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "cpu/cpu.h"
#include "memory/memory.h"
#include "recompiler/abi/library.h"
#include "recompiler/codegen/unit.h"
#include "support/sandbox.h"

/// The .c files among the sources, compiled with the options of a real build, and loaded. Throws with the
/// compiler's messages when that fails.
struct NativeLibrary {
    explicit NativeLibrary(std::span<const recompiler::GeneratedFile> sources,
                           std::string_view compiler = "gcc");

    TempFolder folder;
    contract::LoadedCode code;
};

class NativeHost {
public:
    NativeHost(cpu::Cpu& cpu, memory::Memory& memory, const contract::LoadedCode& code);
    NativeHost(const NativeHost&) = delete;

    /// Makes the library's first module the one that is loaded, at this address.
    void place_module(u32 address);

    /// The code for an address, odd for Thumb, or null.
    contract::Code lookup(u32 key);

    /// Calls the code for r15 once, with `context.budget`, and gives its reason for stopping, or
    /// `EXIT_UNWIND` if there is no code. Afterwards the `Cpu` is up to date.
    u32 enter();

    /// What the last `enter` stopped for: a system call, or the event of an interpreted instruction.
    cpu::StepEvent event;
    contract::Context context{};
    cpu::Cpu& cpu;
    memory::Memory& memory;

private:
    struct CachedEntry {
        u32 key = contract::no_start;
        contract::Code code = nullptr;
    };

    contract::Code search(u32 key) const;

    const contract::LoadedCode& code;
    std::vector<CachedEntry> cache;
};
