// Runs translated functions back to back, on the emulation thread's own stack, until something needs the run
// loop. Most system calls do not: they are answered from inside the code (svc_in_place.cpp). Nor does a short
// gap where code is missing or stale: it is interpreted on the same budget.
#pragma once

#include <optional>

#include "core/run_loop.h"
#include "cpu/cpu.h"

namespace core {

struct CodeRegistry;

struct RecompiledOutcome {
    /// How many instructions ran, without the cost of system calls.
    u64 instructions = 0;
    /// Those of them that were interpreted, in gaps of the translated code.
    u64 interpreted = 0;
    /// A system call to dispatch, or what an interpreted instruction raised. r15 is past it.
    cpu::StepEvent event;
    /// Nothing has run since the start or the last system call, as when a block is longer than the budget:
    /// the next instruction is the interpreter's.
    bool stalled = false;
};

/// The current thread runs from r15, with the GPU watching memory. Another may be current afterwards.
RecompiledOutcome run_recompiled(CodeRegistry& registry, System& system, const EventBudget& budget,
                                 std::optional<u64> limit);

/// Call it when the interpreter is about to run the current thread at `key`. This becomes a hint if the
/// thread comes straight from translated code, or has just started.
void note_fallback(System& system, u32 key);

} // namespace core
