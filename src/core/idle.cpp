#include "core/idle.h"

#include <algorithm>

#include "core/system.h"

namespace core {

namespace {

/// A loop that has not proved idle after this many instructions is busy.
constexpr u32 max_watch_length = 0x1000;
/// A watch that is cut short within this many instructions has cost too little to be held against the title.
constexpr u32 max_free_watch_length = 64;
constexpr u64 least_back_off = 0x10000;
constexpr u64 max_back_off = 0x200000;
constexpr u64 pause_while_others_are_ready = 0x1000;
constexpr u64 pause_after_event = 0x800;
/// Functions that the loop calls leave values in this many bytes below the stack pointer, which do not count
/// as a change.
constexpr u32 dead_stack_size = 0x800;

void begin_watching(System& system) {
    if (system.kernel.other_thread_ready()) {
        system.idle.next_check = system.cpu.cycles + pause_while_others_are_ready;
        return;
    }
    system.idle.snapshot =
        IdleSnapshot{.registers = system.cpu, .cycle = system.cpu.cycles, .thread = *system.kernel.current};
    start_write_recording_limited(system.memory);
}

void discard_snapshot(System& system) {
    system.idle.snapshot.reset();
    stop_write_recording(system.memory);
}

void stop_watching(System& system, u64 back_off) {
    discard_snapshot(system);
    system.idle.back_off = back_off;
    system.idle.next_check = system.cpu.cycles + back_off;
}

void give_up(System& system) {
    stop_watching(system, std::clamp(2 * system.idle.back_off, least_back_off, max_back_off));
}

bool memory_unchanged(const memory::Memory& memory, u32 sp) {
    if (!memory.recorder.on() || memory.recorder.overflowed()) return false;
    return std::ranges::all_of(memory.recorder.old_bytes(), [&](const auto& entry) {
        const auto [address, old_byte] = entry;
        if (address < sp && sp - address <= dead_stack_size) return true;
        // `read_bytes` would report an unmapped byte as one more bad access of the title.
        const u8* page = memory.mapped[address >> memory::page_bits];
        return old_byte == (page ? page[address & memory::page_offset_mask] : 0);
    });
}

/// Called at the head of the loop. Says whether the last round has changed nothing.
bool loop_is_idle(System& system, IdleSnapshot& snapshot) {
    const cpu::CpuRegisters& registers = system.cpu;
    if (registers == snapshot.registers) return memory_unchanged(system.memory, registers.r[cpu::reg_sp]);
    if (!snapshot.retaken) {
        snapshot.registers = registers;
        snapshot.cycle = system.cpu.cycles;
        snapshot.retaken = true;
        start_write_recording_limited(system.memory);
    }
    return false;
}

/// Skips whole rounds, so that the next event finds the loop where it would have been. The last round before
/// the event is not skipped: a yield in it, for one, is remembered with its time.
void skip_rounds(System& system, std::optional<u64> limit, const IdleSnapshot& loop) {
    const Kernel& kernel = system.kernel;
    if (kernel.other_thread_ready()) return;
    u64 event =
        std::min(next_fixed_event(system.clocks, limit), kernel.next_deadline().value_or(end_of_time));
    if (loop.polls) event = std::min(event, kernel.next_timer_deadline().value_or(end_of_time));
    u64& now = system.cpu.cycles;
    if (event <= now) return;
    system.idle.next_check = event;
    const u64 round = now - loop.cycle;
    const u64 rounds = (event - now) / round;
    if (rounds < 2) return;
    system.idle.skipped += (rounds - 1) * round;
    now += (rounds - 1) * round;
}

} // namespace

void watch_for_idle_loop(System& system, std::optional<u64> limit) {
    IdleWatch& watch = system.idle;
    if (!watch.snapshot) {
        if (system.cpu.cycles >= watch.next_check) begin_watching(system);
        return;
    }
    IdleSnapshot& snapshot = *watch.snapshot;
    if (++snapshot.steps > max_watch_length || system.kernel.current != snapshot.thread)
        return give_up(system);
    if (system.cpu.r[cpu::reg_pc] != snapshot.registers.r[cpu::reg_pc] || !loop_is_idle(system, snapshot))
        return;
    const IdleSnapshot loop = snapshot;
    stop_watching(system, 0);
    skip_rounds(system, limit, loop);
}

u64 next_idle_check(const IdleWatch& watch, u64 now) {
    return watch.snapshot ? now + (max_watch_length - watch.snapshot->steps) : watch.next_check;
}

void drop_idle_snapshot(System& system) {
    // Without a snapshot, memory records writes for somebody else.
    if (!system.idle.snapshot) return;
    system.idle.snapshot->steps > max_free_watch_length ? give_up(system) : discard_snapshot(system);
}

void postpone_idle_check(IdleWatch& watch, u64 now) {
    watch.next_check = std::max(watch.next_check, now + pause_after_event);
}

void reset_idle_watch(System& system, u64 now) {
    drop_idle_snapshot(system);
    postpone_idle_check(system.idle, now);
}

void forget_waiting_loops(System& system) {
    drop_idle_snapshot(system);
    system.idle.back_off = 0;
    SpinDetector& spin = system.recompiled.spin;
    spin.learned.reset();
    spin.failed.reset();
    spin.out_of_phase = false;
    for (u64* next_check : {&system.idle.next_check, &spin.next_probe_time}) {
        if (*next_check != end_of_time) *next_check = system.cpu.cycles + pause_after_event;
    }
}

void skip_time_without_thread(System& system, std::optional<u64> limit) {
    u64& now = system.cpu.cycles;
    u64 target = limit.value_or(now + frame_cycles);
    // Sound has to keep its pace; the other services catch up at the end of the frame.
    if (system.dsp.running) target = std::min(target, system.clocks.next_service_time);
    const auto deadline = system.kernel.next_deadline();
    if (deadline && *deadline > now) target = std::min(target, *deadline);
    now = std::max(now, target);
    system.kernel.reschedule_requested = true;
}

} // namespace core
