/*
 * Runs translated code through one round of a loop, with stores going to the journal and system
 * calls answered from the probe's own state, so that the kernel's objects stay as they are.
 * run_round answers the opening clock call and then calls functions until probe_svc sees the round
 * close, something fails, or code or budget runs out. probe_run puts its own watch hooks in place
 * around that, and gives a result only for a round that closed without failure. ProbeSandbox
 * records writes for as long as it lives.
 */
#include "core/recompiled/probe.h"

#include <utility>

#include "core/recompiled/context.h"
#include "core/watch_hooks.h"

#include "core/system.h"

namespace core {

namespace {

constexpr i32 max_round_length = 0x100000;

// probe_run fills this by position, so the order of the fields matters. `start` stays untouched
// for the comparison at the end, while `cpu` is the copy that changes.
struct ProbeLink : HostLink {
    UndoJournal& journal;
    const cpu::CpuRegisters& start;
    u64 start_time = 0;
    size_t period = 0;

    /// Stands in for the console's processor.
    cpu::Cpu cpu;
    LoopRound round;
    /// How often the round has taken the mutex and not released it.
    u32 holding = 0;
    // Both can be set, when a store fails and the code still gets to the closing call. `failed`
    // then wins.
    bool done = false;
    bool failed = false;
};

template <class T> void probe_write(contract::Context* context, u32 address, T value) {
    ProbeLink& link = link_of<ProbeLink>(context);
    // A failed store cannot stop the code at once. Later stores are still made, or the code would follow
    // stale pointers.
    if (!journaled_write(link.journal, link.system.memory, address, value, sizeof(T))) link.failed = true;
}

/// A store into what the GPU drew must not fetch the picture: undoing the store would then put the bytes from
/// before the picture back. The watch stays for the real store, and the probe fails.
memory::WatchHooks hooks_that_refuse_stores(ProbeLink& link) {
    const memory::WatchHooks::Hook on_read = [](void* data, u32 linear_base, memory::Memory& memory,
                                                u32 start, u32 size) {
        gpu_read_hook(&static_cast<ProbeLink*>(data)->system.gpu, linear_base, memory, start, size);
    };
    const memory::WatchHooks::Hook on_write = [](void* data, u32, memory::Memory& memory, u32 start,
                                                 u32 size) {
        add_watch_range(memory, memory::WatchSet::writes, start, size);
        static_cast<ProbeLink*>(data)->failed = true;
    };
    return {on_read, on_write, &link, link.system.kernel.linear_base};
}

void probe_interpret(contract::Context* context, u32 address, u32) {
    ProbeLink& link = link_of<ProbeLink>(context);
    if (interpret_for_code(*context, link.cpu, address)) link.failed = true;
    // This also stops the code for a store that failed earlier, which could not do so itself.
    if (link.failed) context->exit = contract::EXIT_UNWIND;
}

bool take_mutex(ProbeLink& link, contract::Context& context) {
    const Kernel& kernel = link.system.kernel;
    const std::optional<Handle> handle =
        context.r[2] == 1 ? peek_word(link.system.memory, context.r[1]) : std::nullopt;
    // Without a mutex from the caller, the first one taken becomes the round's mutex, and a
    // different one later fails the probe.
    if (!handle || (link.round.mutex && link.round.mutex != handle)) return false;
    const std::optional<ObjectId> id = kernel.handles.find(*handle);
    if (!id || !kernel.objects.get<Mutex>(*id)) return false;
    if (!kernel.object_signaled(*id, *kernel.current) || kernel.has_waiter(*id)) return false;

    // The take is noted here alone. The kernel's mutex keeps its count and owner, so there is
    // nothing to undo in it.
    link.round.mutex = handle;
    ++link.holding;
    context.r[0] = context.r[1] = 0;
    return true;
}

bool release_mutex(ProbeLink& link, contract::Context& context) {
    // A round may release only what it took itself, so a mutex held from before the round is
    // refused.
    if (link.round.mutex != context.r[0] || link.holding == 0) return false;
    --link.holding;
    context.r[0] = 0;
    return true;
}

void read_clock(const ProbeLink& link, contract::Context& context) {
    // The budget counts down, so what is gone from it is the time since the start: with 0xFFF00 of
    // 0x100000 left, the clock reads `start_time` + 0x100. The cost of the call is taken off
    // afterwards and shows only in later readings.
    const u64 now = link.start_time + (max_round_length - context.budget);
    context.r[0] = static_cast<u32>(now);
    context.r[1] = static_cast<u32>(now >> 32);
    context.budget -= context.tick_cost;
}

bool answer_call(ProbeLink& link, contract::Context& context, u32 number) {
    // Logged before the answer, so the opening clock call has 0 cycles and its cost first shows in
    // the second entry.
    link.round.log.push_back({static_cast<u64>(max_round_length - context.budget), key_of(context), number});
    switch (number) {
    case svc_get_tick: read_clock(link, context); return true;
    case svc_wait_many: return take_mutex(link, context);
    case svc_release_mutex: return release_mutex(link, context);
    default: return false;
    }
}

bool is_back_at_start(const ProbeLink& link, const contract::Context& context) {
    // Other registers may differ from the start. They reach the caller in the result's `end`.
    return key_of(context) == key_of(link.start) && context.r[cpu::reg_sp] == link.start.r[cpu::reg_sp] &&
           context.r[cpu::reg_lr] == link.start.r[cpu::reg_lr] && link.holding == 0;
}

void probe_svc(contract::Context* context, u32 number) {
    ProbeLink& link = link_of<ProbeLink>(context);
    // The log already holds the opening call. With a period of 3, two more calls are answered
    // here, and the one after them must be the clock call at the start again. That one is neither
    // logged nor answered, so the registers kept are those of a round about to begin.
    if (link.round.log.size() < link.period) {
        if (!answer_call(link, *context, number)) link.failed = true;
    } else if (number == svc_get_tick && is_back_at_start(link, *context)) {
        link.done = true;
        link.round.cycles = max_round_length - context->budget;
        store_registers(*context, link.cpu);
    } else {
        link.failed = true;
    }
    if (link.done || link.failed) context->exit = contract::EXIT_UNWIND;
}

constexpr contract::Host host_probe = {
    .read8 = host_read8,
    .read16 = host_read16,
    .read32 = host_read32,
    .write8 = probe_write<u8>,
    .write16 = probe_write<u16>,
    .write32 = probe_write<u32>,
    .interpret = probe_interpret,
    .lookup = host_lookup,
    .svc = probe_svc,
};

void run_round(ProbeLink& link) {
    contract::Context context;
    start_context(context, link.cpu, host_probe, link);
    context.write_pages = link.journal.no_pages.data();
    context.budget = max_round_length;
    // The registers in `start` are already past this call, so the code will not make it itself.
    answer_call(link, context, svc_get_tick);

    const uintptr_t stack_limit = stack_limit_from_here();
    while (!link.done && !link.failed && context.budget > 0 && context.exit != contract::EXIT_BUDGET) {
        const contract::Code code = cached_code(link.registry, key_of(context));
        // Leaves `done` false, as running out of budget does, and so the probe gives nothing.
        if (!code) return;
        call_code(code, context, stack_limit);
    }
}

// Made at the first probe and kept in the detector, so later sandboxes use the same page table.
UndoJournal& journal_of(SpinDetector& spin) {
    if (!spin.journal) spin.journal = std::make_unique<UndoJournal>();
    return *spin.journal;
}

} // namespace

ProbeSandbox::ProbeSandbox(System& console, CodeRegistry& code)
    : system(console), registry(code), journal(journal_of(console.recompiled.spin)) {
    start_write_recording(system.memory);
}

ProbeSandbox::~ProbeSandbox() {
    // Must come before the recorder is stopped, since it reads the old bytes there and starts a
    // running recorder again.
    undo();
    stop_write_recording(system.memory);
}

std::optional<ProbeResult> ProbeSandbox::probe_run(const cpu::CpuRegisters& start, u64 time, size_t period,
                                                   std::optional<Handle> mutex) {
    memory::Memory& memory = system.memory;
    ProbeLink link{{system, registry}, journal, start, time, period, cpu::Cpu{start}, {.mutex = mutex}};
    const u64 unmapped_before = memory.unmapped_accesses.total;
    // The new hooks point to `link`, so the old ones have to be back before this function returns.
    const std::optional<memory::WatchHooks> hooks =
        std::exchange(memory.hooks, hooks_that_refuse_stores(link));
    run_round(link);
    memory.hooks = hooks;

    // The stores of a refused round stay in memory until `undo` or the end of the sandbox.
    if (!link.done || link.failed || memory.unmapped_accesses.total != unmapped_before) return std::nullopt;
    link.round.written = written_pages(journal, memory);
    return ProbeResult{std::move(link.round), link.cpu};
}

NetWrites ProbeSandbox::net_writes() const {
    return probe_net_writes(journal, system.memory);
}

void ProbeSandbox::undo() {
    undo_probe(journal, system.memory);
}

} // namespace core
