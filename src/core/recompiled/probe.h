// Runs one round of a suspected waiting loop in a sandbox, from inside a run of translated code: on a copy of
// the registers, at a time of the caller's choice, and with every store journaled. A round begins and ends at
// the loop's reading of the clock, and may do nothing but read the clock and take and release one mutex.
#pragma once

#include <optional>
#include <vector>

#include "core/kernel/object.h"
#include "core/recompiled/journal.h"
#include "cpu/cpu.h"

namespace core {

struct CodeRegistry;
struct System;

struct SvcLogEntry {
    /// Counted from the start of the round.
    u64 cycles = 0;
    /// The address after the call, odd for Thumb.
    u32 site = 0;
    u32 svc = 0;

    bool operator==(const SvcLogEntry&) const = default;
};

/// Two rounds that are equal in this took the same way through the code, as far as anybody can tell.
struct LoopRound {
    std::vector<SvcLogEntry> log;
    /// What was written since the journal was last undone.
    WrittenPages written;
    u64 cycles = 0;
    std::optional<Handle> mutex;

    bool operator==(const LoopRound&) const = default;
};

struct ProbeResult {
    LoopRound round;
    cpu::CpuRegisters end;
};

/// Probes see each other's stores until `undo`. When this value ends, the guest is as it was before.
class ProbeSandbox {
public:
    /// The memory must not be recording writes.
    ProbeSandbox(System& system, CodeRegistry& registry);
    ProbeSandbox(const ProbeSandbox&) = delete;
    ~ProbeSandbox();

    /// One round of `period` system calls, the first of which is the one just made in `start` and reads
    /// `time`. Nothing when the code does anything else, or needs the interpreter for more than single
    /// instructions. The round may use no other mutex than the one given.
    std::optional<ProbeResult> probe_run(const cpu::CpuRegisters& start, u64 time, size_t period,
                                         std::optional<Handle> mutex);

    NetWrites net_writes() const;
    void undo();

private:
    System& system;
    CodeRegistry& registry;
    UndoJournal& journal;
};

} // namespace core
