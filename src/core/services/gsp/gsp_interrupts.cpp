// What goes out through the page that gsp::Gpu shares with the title: a queue of interrupts for each slot.
#include <algorithm>
#include <utility>

#include "core/kernel/shared_block.h"
#include "core/services/gsp/gsp.h"

#include "core/system.h"

namespace core {

namespace {

constexpr u32 queue_size = 0x40;

/// Byte offsets in a queue.
enum : u32 { oldest = 0, count = 1, missed = 2, ring = 12 };

constexpr u32 capacity = queue_size - ring;

/// Vertical blanks fill a queue only up to here. The rest is for the GPU's work, of which a title must still
/// hear when it has computed for long before it draws.
constexpr u32 most_with_blanks = 32;

/// The GPU takes 40 microseconds for each piece of work, a little longer than a request takes to return.
constexpr u64 work_cycles = cycles_per_second / 25'000;
/// A report is put off by 10 microseconds at a time, until the thread that asked for the work has gone on.
constexpr u64 head_start = cycles_per_second / 100'000;
/// How often that may happen, for two milliseconds in all. The thread that runs in the caller's place may be
/// waiting for this very report.
constexpr u32 max_looks = 200;

constexpr u64 bottom_screen_lag = cycles_per_second / 10'000;

/// Whether the thread that asked for the work has had time to note that the GPU is at work: it waits for
/// something by now, or was already running at the last look. Until then it may not even have had its turn,
/// since the title's processors run one after the other here.
bool caller_went_on(const Kernel& kernel, GpuReport& report) {
    const ThreadState state = report.caller ? kernel.threads[*report.caller].state : ThreadState::exited;
    const bool runs = state == ThreadState::running;
    const bool ran = std::exchange(report.caller_ran, runs);
    const bool was_kept = state == ThreadState::ready || (runs && !ran);
    return !was_kept || ++report.looks > max_looks;
}

void report_finished_work(System& system) {
    auto& reports = system.gsp.reports;
    const u64 now = system.cpu.cycles;
    if (reports.empty() || reports.front().due > now) return;
    if (!caller_went_on(system.kernel, reports.front())) {
        reports.front().due = now + head_start;
        return;
    }

    // One at a time, unless more are waiting than the title's queue can hold.
    const auto reported = reports.begin() + (std::max<size_t>(reports.size(), capacity + 1) - capacity);
    for (auto each = reports.begin(); each != reported; ++each) signal_gsp_interrupt(system, each->interrupt);
    reports.erase(reports.begin(), reported);
    if (!reports.empty()) reports.front().due = std::max(reports.front().due, now + work_cycles);
}

void set_gsp_alarm(System& system) {
    const GspState& gsp = system.gsp;
    const u64 report = gsp.reports.empty() ? end_of_time : gsp.reports.front().due;
    system.kernel.set_alarm(std::min(report, gsp.bottom_vblank_due));
}

} // namespace

void signal_gsp_interrupt(System& system, GspInterrupt interrupt) {
    if (system.gsp.shared_memory_address == 0) return;
    memory::Memory& memory = system.memory;
    const u32 queue = system.gsp.shared_memory_address + queue_size * system.gsp.thread_slot;
    const u8 first = bus_read8(memory, queue + oldest), pending = bus_read8(memory, queue + count);
    const bool blank = interrupt == GspInterrupt::top_vblank || interrupt == GspInterrupt::bottom_vblank;
    if (blank && pending >= most_with_blanks) return;
    system.cpu.exclusive.reset();
    if (pending >= capacity) return bus_write8(memory, queue + missed, 1);

    bus_write8(memory, queue + ring + (first + pending) % capacity, static_cast<u8>(interrupt));
    bus_write8(memory, queue + count, pending + 1);
    if (system.gsp.relay_event) system.kernel.signal_event(*system.gsp.relay_event);
}

void report_gpu_work(System& system, GspInterrupt interrupt) {
    if (system.gsp.shared_memory_address == 0) return;
    system.gsp.reports.push_back({interrupt, system.cpu.cycles + work_cycles, system.kernel.current});
    set_gsp_alarm(system);
}

void expect_bottom_vblank(System& system) {
    if (system.gsp.shared_memory_address == 0) return;
    system.gsp.bottom_vblank_due = system.cpu.cycles + bottom_screen_lag;
    set_gsp_alarm(system);
}

void signal_due_gsp_interrupts(System& system) {
    // The idle check may be watching a loop that waits for the page to change.
    drop_idle_snapshot(system);
    if (system.cpu.cycles >= system.gsp.bottom_vblank_due) {
        system.gsp.bottom_vblank_due = end_of_time;
        signal_gsp_interrupt(system, GspInterrupt::bottom_vblank);
    }
    report_finished_work(system);
    set_gsp_alarm(system);
}

void drop_gsp_interrupts(System& system) {
    const auto* page = system.kernel.objects.get<SharedMemory>(system.gsp.shared_memory.value());
    const std::array<u8, ring> empty{};
    if (page) write_block(system.memory, *page, queue_size * system.gsp.thread_slot, empty);
    system.gsp.reports.clear();
}

} // namespace core
