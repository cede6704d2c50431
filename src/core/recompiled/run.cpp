#include "core/recompiled/run.h"

#include <utility>

#include "core/recompiled/run_link.h"
#include "core/watch_hooks.h"

#include "core/system.h"

namespace core {

namespace {

template <class T> void host_write(contract::Context* context, u32 address, T value) {
    bus_write(link_of(context).system.memory, address, value);
}

void host_interpret(contract::Context* context, u32 address, u32) {
    RunLink& link = link_of<RunLink>(context);
    ++link.registry.interpreted;
    settle_answers(link, *context);
    end_loan(link, *context);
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

void run_functions(RunLink& link, contract::Context& context) {
    const uintptr_t stack_limit = stack_limit_from_here();
    while (context.budget > 0) {
        const contract::Code code = cached_code(link.registry, key_of(context));
        if (!code) return;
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

    install_watch_hooks(system);
    run_functions(link, context);
    remove_watch_hooks(system);

    store_registers(context, cpu);
    const u64 used = cycles_in_stretch(link, context);
    cpu.cycles = link.start_time + used;

    // An override may charge nothing and still get somewhere.
    const bool stuck = link.answered ? context.exit == contract::EXIT_BUDGET : key_of(cpu) == first_key;
    return {.instructions = link.instructions + used,
            .event = link.event,
            .stalled = used == 0 && stuck && !link.event && !link.stop,
            .deadline = link.deadline};
}

} // namespace core
