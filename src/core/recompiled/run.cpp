#include "core/recompiled/run.h"

#include <utility>

#include "core/recompiled/run_link.h"
#include "core/watch_hooks.h"
#include "cpu/step.h"

#include "core/system.h"

namespace core {

namespace {

/// A longer stretch without translated code may be an idle loop, which only the run loop can skip.
constexpr i32 max_gap_length = 0x800;

template <class T> void host_write(contract::Context* context, u32 address, T value) {
    bus_write(link_of(context).system.memory, address, value);
}

void host_interpret(contract::Context* context, u32 address, u32) {
    RunLink& link = link_of<RunLink>(context);
    ++link.registry.interpreted;
    settle_answers(link, *context);
    take_mutex_back(link, *context);
    link.event = interpret_for_code(*context, link.system.cpu, address);
}

constexpr contract::Host host_run = {
    .read8 = host_read8,
    .read16 = host_read16,
    .read32 = host_read32,
    .write8 = host_write<u8>,
    .write16 = host_write<u16>,
    .write32 = host_write<u32>,
    .interpret = host_interpret,
    .lookup = host_lookup,
    .svc = host_svc,
};

/// The code goes on at a site without asking, so there must be code for it.
u32 usable_site(RunLink& link, u32 site) {
    return site != 0 && link.system.memory.is_mapped(site) && cached_code(link.registry, site) ? site : 0;
}

/// Interprets up to the next address that has code. False when it did not get there.
bool interpret_gap(RunLink& link, contract::Context& context) {
    System& system = link.system;
    // A thread ends by returning to this address. If it is mapped, only single steps would notice that.
    if (system.memory.is_mapped(thread_exit_address)) return false;
    const u32 first_key = key_of(context);
    if (!system.memory.is_mapped(first_key)) return false;
    note_fallback(system, first_key);

    store_registers(context, system.cpu);
    system.cpu.cycles = link.start_time + cycles_since_grant(link, context);
    bool arrived = false;
    const EntryCache::Slot* const slots = link.cache_slots;
    const auto run = [&](auto reach) {
        return run_burst(system.cpu, system.memory, system.diagnostics.instruction_trail,
                         std::min(context.budget, max_gap_length), reach);
    };
    const auto up_to_code = [&arrived, &link, slots](u32 key) {
        const u32 gap = cached_slot(link.registry, slots, key).gap;
        arrived = gap == 0;
        return gap;
    };
    const auto one_sampled_step = [&](u32 key) {
        if (up_to_code(key) == 0) return 0u;
        sample_step(system, key);
        return 1u;
    };
    const cpu::BurstResult burst = system.diagnostics.profile.on ? run(one_sampled_step) : run(up_to_code);
    load_registers(context, system.cpu);
    context.budget -= static_cast<i32>(burst.steps);
    link.interpreted += burst.steps;
    link.event = burst.event;
    return arrived;
}

void run_functions(RunLink& link, contract::Context& context, ThreadRecord& thread) {
    const uintptr_t stack_limit = stack_limit_from_here();
    while (context.budget > 0) {
        const contract::Code code = cached_code(link.registry, key_of(context));
        if (!code) {
            if (interpret_gap(link, context)) continue;
            return;
        }
        thread.hint_recorded = false;
        call_code(code, context, stack_limit);
        settle_answers(link, context);
        if (context.exit == contract::EXIT_SVC) link.event = {cpu::StepKind::Svc, context.svc};
        if (link.event || link.stop || context.exit == contract::EXIT_BUDGET) return;
    }
}

} // namespace

RecompiledOutcome run_recompiled(CodeRegistry& registry, System& system, const EventBudget& budget,
                                 std::optional<u64> limit) {
    cpu::Cpu& cpu = system.cpu;
    const u32 first_key = key_of(cpu);
    RunLink link{{system, registry}, limit};
    contract::Context context;
    start_context(context, cpu, host_run, link);
    grant_budget(link, context, budget);
    context.tick_at = usable_site(link, registry.sites.tick);
    context.wait_at = usable_site(link, registry.sites.wait);
    context.release_at = usable_site(link, registry.sites.release);

    // No call that is answered within a run starts a thread, so the record stays where it is.
    ThreadRecord& thread = *system.kernel.current_thread();
    install_watch_hooks(system);
    run_functions(link, context, thread);
    remove_watch_hooks(system);

    store_registers(context, cpu);
    const u64 used = cycles_since_grant(link, context);
    cpu.cycles = link.start_time + used;

    // An override may take no cycles and still make progress.
    const bool stuck = link.answered ? context.exit == contract::EXIT_BUDGET : key_of(cpu) == first_key;
    const bool stalled = used == 0 && stuck && !link.event && !link.stop;
    // The rest of the block will be interpreted, though no code is missing.
    if (stalled) thread.hint_recorded = true;
    return {.instructions = link.instructions + used,
            .interpreted = link.interpreted,
            .event = link.event,
            .stalled = stalled};
}

void note_fallback(System& system, u32 key) {
    const bool recorded = std::exchange(system.kernel.current_thread()->hint_recorded, true);
    if (!recorded && system.recompiled.hints) note_interpreted_start(*system.recompiled.hints, key);
}

} // namespace core
