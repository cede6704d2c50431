/*
 * Gathers evidence about a running title in `system.diagnostics` and turns it into text. Steps
 * feed a trail of recent instructions and a sampled profile, from which `hot_spots` makes a
 * ranking. Failures are counted by address and logged the first time, so that a loop cannot flood
 * the log. `thread_stats` sums up the current state in one line.
 */
#include "core/diagnostics.h"

#include <algorithm>

#include <fmt/ranges.h>

#include "base/log/log.h"
#include "base/text.h"
#include "core/system.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core"};

/// A prime, so that the samples do not keep in step with a loop.
constexpr u32 steps_per_sample = 61;
constexpr size_t max_fatal_errors = 256;
constexpr size_t trail_shown_at_abort = 8;

void log_trail_with_code(System& system) {
    logger.error("the instructions leading here were:");
    for (const u32 step : system.diagnostics.instruction_trail.latest(trail_shown_at_abort)) {
        std::array<u8, 8> code{};
        // Clears the Thumb bit and aligns to a word: for an entry of 0x00100107 the eight bytes
        // from 0x00100104 are shown.
        system.memory.read_bytes(step & ~3u, code);
        logger.error("  {} [{:02X}]", trail_entry_text(step), fmt::join(code, ", "));
    }
}

} // namespace

// Bit 0 carries the instruction set, not a part of the address: 0x00100107 reads "0x00100106 T",
// and 0x00100104 reads "0x00100104 A".
std::string trail_entry_text(u32 entry) {
    return fmt::format("0x{:08X} {}", entry & ~1u, bit(entry, 0) ? 'T' : 'A');
}

void note_step(System& system, u32 address) {
    system.diagnostics.instruction_trail.note(address);
    sample_step(system, address);
}

void sample_step(System& system, u32 address) {
    Profile& profile = system.diagnostics.profile;
    // The counter moves only while the profile is on; steps 61 and 122 are samples. A sample that
    // falls where no thread is current is lost, not put off to the next step.
    if (profile.on && ++profile.steps % steps_per_sample == 0 && system.kernel.current) {
        ++profile.samples[{*system.kernel.current, address & ~1u}];
    }
}

void record_fatal_error(Diagnostics& diagnostics, std::string sentence) {
    std::vector<std::string>& errors = diagnostics.fatal_errors;
    errors.push_back(std::move(sentence));
    // Drops the oldest: with 257 sentences the first one goes.
    if (errors.size() > max_fatal_errors) errors.erase(errors.begin(), errors.end() - max_fatal_errors);
}

void tell_player(Diagnostics& diagnostics, const std::string& text) {
    // `told` remembers each text, so a repeated one is neither logged nor queued again, even after
    // `untold` has been emptied.
    if (!diagnostics.told.insert(text).second) return;
    logger.warn("{}", text);
    diagnostics.untold.push_back(text);
}

void report_unmapped_branch(System& system) {
    const u32 pc = system.cpu.r[cpu::reg_pc];
    const u32 lr = system.cpu.r[cpu::reg_lr];
    // Counts by the target alone, so a branch to the same address from elsewhere adds to the count
    // without a new report.
    if (system.diagnostics.unmapped_branches[pc]++ > 0) return;
    logger.error("prefetch abort: {} branched to unmapped 0x{:08X} from 0x{:08X}",
                 system.kernel.current_thread_name(), pc, lr);
    logger.error("{}", dump_registers(system.cpu));
    log_trail_with_code(system);
    record_fatal_error(system.diagnostics, fmt::format("branch to unmapped 0x{:08X} (lr 0x{:08X})", pc, lr));
}

void report_undefined_instruction(System& system, u32 address, u32 opcode) {
    // Later hits at this address are still counted, though not logged.
    if (system.diagnostics.undefined_instructions[address]++ > 0) return;
    logger.error("undefined instruction 0x{:08X} at 0x{:08X}", opcode, address);
    logger.error("{}", dump_registers(system.cpu));
}

void start_profile(System& system) {
    system.diagnostics.profile.on = true;
    // Starts with fresh samples; `steps` runs on, which at most moves the first sample.
    system.diagnostics.profile.samples.clear();
}

std::vector<HotSpot> hot_spots(const System& system, size_t count) {
    const std::vector<ThreadRecord>& threads = system.kernel.threads;
    std::vector<HotSpot> spots;
    for (const auto& [place, samples] : system.diagnostics.profile.samples) {
        const auto [slot, pc] = place;
        // A sample holds the thread's slot, not its name. A slot beyond the list gets a name made
        // from its number.
        spots.push_back(
            {slot < threads.size() ? threads[slot].name : fmt::format("thread {}", slot), pc, samples});
    }
    // Stable, so that places with equal counts keep the order they had in the profile.
    std::ranges::stable_sort(spots, std::greater{}, &HotSpot::samples);
    // The minimum keeps `resize` from adding empty entries when fewer places were sampled than
    // asked for.
    spots.resize(std::min(spots.size(), count));
    return spots;
}

f64 interpreted_percent(const System& system) {
    const RunClocks& clocks = system.clocks;
    const std::optional<CodeRegistry>& registry = system.recompiled.registry;
    const u64 interpreted = clocks.interpreted_instructions + (registry ? registry->interpreted : 0);
    // At least 1, so that there is no division by zero before the first instruction has run.
    const u64 all = std::max<u64>(clocks.interpreted_instructions + clocks.recompiled_instructions, 1);
    return 100 * static_cast<f64>(interpreted) / static_cast<f64>(all);
}

std::string thread_stats(const System& system) {
    const gpu::GpuCounters& counters = system.gpu.counters;
    std::string line = fmt::format(
        "frame {} | {} threads | {} modules | {} draws | {} transfers | {} fills | gpu {}",
        system.clocks.frame_count, system.kernel.live_thread_count(), system.modules.loaded.size(),
        counters.draws, counters.transfers, counters.fills, base::duration_text(system.gpu.gpu_time, 1));
    // The parts below appear only when their feature is present, so the line's length varies.
    if (system.gpu.frame_interpolator)
        line += fmt::format(" | in between {}", system.pacing.inbetween_frames);
    if (system.recompiled.registry)
        line += fmt::format(" | interpreted {:.2f}%", interpreted_percent(system));
    return line;
}

} // namespace core
