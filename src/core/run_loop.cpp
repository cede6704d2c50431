#include "core/run_loop.h"

#include <algorithm>

#include "base/clock.h"
#include "base/log/log.h"
#include "core/cheats/engine.h"
#include "core/kernel/results.h"
#include "core/recompiled/context.h"
#include "core/recompiled/run.h"
#include "core/system.h"
#include "core/watch_hooks.h"
#include "cpu/step.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core"};

StepOutcome outcome_of(const System& system) {
    if (system.exited) return StepOutcome::exited;
    return system.faulted ? StepOutcome::faulted : StepOutcome::running;
}

void run_periodic_services(System& system) {
    system.clocks.next_service_time = system.cpu.cycles + service_period;
    drop_idle_snapshot(system);
    if (system.dsp.running) {
        dsp_frame_tick(system.dsp, system.memory);
        raise_dsp_interrupt(system, audio_pipe);
    }
    ir_rst_periodic(system);
    ir_user_periodic(system);
    cam_capture_tick(system);
    mic_sample_tick(system);
    uds_pump(system);
    dlp_tick(system);
}

/// Ends the current thread if it has returned from its entry function, or has branched to an address without
/// memory. If such a branch ends the main thread or the last one, the title ends too.
bool end_thread_without_code(System& system) {
    const u32 pc = system.cpu.r[cpu::reg_pc];
    const bool crashed = pc != thread_exit_address;
    if (crashed) {
        if (system.memory.is_mapped(pc)) return false;
        report_unmapped_branch(system);
    }
    Kernel& kernel = system.kernel;
    const bool is_main = kernel.current_thread()->id == main_thread_id;
    kernel.exit_thread(*kernel.current);
    if (crashed && (is_main || kernel.live_thread_count() == 0)) system.faulted = true;
    return true;
}

/// How many instructions may run in a row, because nothing else can become due in between.
u64 uneventful_steps(const System& system, u64 fixed_event) {
    const bool needs_single_steps = system.kernel.reschedule_requested || system.diagnostics.profile.on ||
                                    system.memory.is_mapped(thread_exit_address);
    if (needs_single_steps) return 0;
    const u64 now = system.cpu.cycles;
    const u64 end =
        std::min({fixed_event, system.clocks.next_reschedule_tick, next_idle_check(system.idle, now),
                  system.kernel.next_deadline().value_or(end_of_time)});
    return end > now ? end - now : 0;
}

/// How many instructions a burst may run from `key` on. It must stop where translated code can take over, and
/// at the head of the loop that the idle watch observes.
u32 reach_from(System& system, u32 key) {
    std::optional<CodeRegistry>& registry = system.recompiled.registry;
    const std::optional<IdleSnapshot>& watched = system.idle.snapshot;
    const u32 gap = registry ? cached_slot(*registry, registry->cache.data(), key).gap : cpu::anywhere(key);
    if (!watched) return gap;
    return std::min(gap, cpu::steps_within(key, watched->registers.r[cpu::reg_pc] - (key & ~1u)));
}

/// A burst that need not stop for translated code or the idle watch gets a faster loop of its own.
cpu::BurstResult interpret_burst(System& system, u64 steps) {
    InstructionTrail& trail = system.diagnostics.instruction_trail;
    if (!system.recompiled.registry && !system.idle.snapshot)
        return run_burst(system.cpu, system.memory, trail, steps, cpu::anywhere);
    return run_burst(system.cpu, system.memory, trail, steps,
                     [&](u32 key) { return reach_from(system, key); });
}

/// A yield that finds nobody to yield to, a poll that finds nothing, or a wait for an object that does not
/// exist changes nothing: a loop around it may still be idle. Every other outcome of these calls asks for a
/// scheduling pass or gives another result.
void dispatch_yield_or_wait(System& system, u32 number) {
    dispatch_svc(system, number);
    const u32 result = system.cpu.r[0];
    const bool in_vain =
        !system.kernel.reschedule_requested && (number == svc_sleep || result == svc_result::timed_out.raw ||
                                                result == svc_result::invalid_handle.raw);
    if (!in_vain) return reset_idle_watch(system, system.cpu.cycles);
    if (system.idle.snapshot) system.idle.snapshot->polls = true;
}

/// r15 is past the instruction already, so an undefined one or a breakpoint is simply skipped.
void handle_event(System& system, const cpu::StepEvent& event) {
    const bool may_wait = event.a == svc_sleep || event.a == svc_wait_one || event.a == svc_wait_many;
    if (event.kind == cpu::StepKind::Svc && may_wait) return dispatch_yield_or_wait(system, event.a);
    reset_idle_watch(system, system.cpu.cycles);
    switch (event.kind) {
    case cpu::StepKind::Svc: return dispatch_svc(system, event.a);
    case cpu::StepKind::Undefined: return report_undefined_instruction(system, event.a, event.b);
    case cpu::StepKind::Breakpoint: return logger.warn("bkpt #{} at 0x{:08X}", event.b, event.a);
    case cpu::StepKind::Nothing: return;
    }
}

/// Does what comes between two slices, unless more than a scheduling pass is due. Says whether the same
/// thread goes on.
bool thread_goes_on(System& system, u64 fixed_event) {
    const Kernel& kernel = system.kernel;
    tick_scheduler(system);
    if (outcome_of(system) != StepOutcome::running || !kernel.current) return false;
    if (!kernel.reschedule_requested) return true;
    if (system.cpu.cycles >= fixed_event) return false;
    const ThreadSlot caller = *kernel.current;
    reschedule(system);
    return kernel.current == caller;
}

/// Interprets the instruction at r15, which is in the trail already, and then those that follow, until
/// something else is due. If the thread goes on after a system call, so does the slice.
[[gnu::flatten]] void interpret(System& system, u64 fixed_event) {
    note_fallback(system, key_of(system.cpu));
    install_watch_hooks(system);
    const auto goes_on_after = [&](const cpu::StepEvent& event) {
        remove_watch_hooks(system);
        handle_event(system, event);
        if (!thread_goes_on(system, fixed_event)) return false;
        install_watch_hooks(system);
        return true;
    };
    ++system.clocks.interpreted_instructions;
    if (const cpu::StepEvent event = step_instruction(system.cpu, system.memory);
        event && !goes_on_after(event))
        return;
    while (true) {
        const cpu::BurstResult burst = interpret_burst(system, uneventful_steps(system, fixed_event));
        system.clocks.interpreted_instructions += burst.steps;
        if (system.idle.snapshot) system.idle.snapshot->steps += static_cast<u32>(burst.steps);
        if (!burst.event) return remove_watch_hooks(system);
        if (!goes_on_after(burst.event)) return;
    }
}

/// False when the instruction at r15 is left to the interpreter.
bool run_translated(System& system, std::optional<u64> limit) {
    RecompiledState& recompiled = system.recompiled;
    if (!recompiled.registry || !cached_code(*recompiled.registry, key_of(system.cpu))) return false;

    RecompiledOutcome run;
    if (const auto budget = next_event_budget(system, limit))
        run = run_recompiled(*recompiled.registry, system, *budget, limit);
    system.clocks.recompiled_instructions += run.instructions - run.interpreted;
    system.clocks.interpreted_instructions += run.interpreted;

    if (run.stalled) return false;
    reset_idle_watch(system, system.cpu.cycles);
    if (run.event) handle_event(system, run.event);
    return true;
}

void run_current_thread(System& system, std::optional<u64> limit) {
    if (end_thread_without_code(system)) return;
    note_step(system, key_of(system.cpu));
    if (!run_translated(system, limit)) {
        watch_for_idle_loop(system, limit);
        interpret(system, next_fixed_event(system.clocks, limit));
    }
    tick_scheduler(system);
}

} // namespace

StepOutcome run_frame(System& system) {
    RunClocks& clocks = system.clocks;
    drop_idle_snapshot(system);
    hid_update_frame(system);
    apply_cheats(system);
    while (system.cpu.cycles < clocks.next_frame_end) {
        const StepOutcome outcome = run_slice(system, clocks.next_frame_end);
        if (outcome != StepOutcome::running) return outcome;
    }
    clocks.next_frame_end = system.cpu.cycles + frame_cycles;
    end_of_frame(system);
    return StepOutcome::running;
}

StepOutcome run_slice(System& system, std::optional<u64> limit) {
    if (outcome_of(system) != StepOutcome::running) return outcome_of(system);
    if (system.cpu.cycles >= system.clocks.next_service_time) run_periodic_services(system);

    const Kernel& kernel = system.kernel;
    if (kernel.reschedule_requested || !kernel.current) reschedule(system);
    if (kernel.current) {
        run_current_thread(system, limit);
    } else if (!kernel.threads.empty() && kernel.live_thread_count() == 0) {
        end_process(system);
    } else {
        skip_time_without_thread(system, limit);
    }
    return outcome_of(system);
}

void tick_scheduler(System& system) {
    const u64 now = system.cpu.cycles;
    if (now >= system.kernel.next_deadline().value_or(end_of_time)) system.kernel.reschedule_requested = true;
    if (now < system.clocks.next_reschedule_tick) return;
    system.clocks.next_reschedule_tick = end_of_turn(now);
    system.kernel.reschedule_requested = true;
}

u64 next_fixed_event(const RunClocks& clocks, std::optional<u64> limit) {
    return std::min({clocks.next_frame_end, clocks.next_service_time, limit.value_or(end_of_time)});
}

std::optional<EventBudget> next_event_budget(System& system, std::optional<u64> limit) {
    const u64 now = system.cpu.cycles;
    const auto deadline = system.kernel.next_deadline();
    if (deadline && *deadline <= now) {
        system.kernel.reschedule_requested = true;
        return std::nullopt;
    }
    u64 target = std::min(next_fixed_event(system.clocks, limit), deadline.value_or(end_of_time));
    if (system.kernel.other_thread_ready()) target = std::min(target, system.clocks.next_reschedule_tick);
    return EventBudget{target, target > now ? target - now : 1, deadline};
}

u64 host_time_ms() {
    constexpr u64 ms_from_1900_to_1970 = 2'208'988'800'000;
    return ms_from_1900_to_1970 + base::local_time_ms();
}

} // namespace core
