#include "software.h"

#include <chrono>
#include <ctime>
#include <sstream>

#include "base/machine.h"
#include "base/process.h"
#include "frames.h"
#include "gpu/command/command_list.h"

namespace {

/// Milliseconds of a frame, on the clock and of all cores together.
struct Cost {
    f64 clock = 1e9, processor = 1e9;
};

f64 processor_milliseconds() {
    timespec now{};
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &now);
    return 1e3 * static_cast<f64>(now.tv_sec) + 1e-6 * static_cast<f64>(now.tv_nsec);
}

/// The cost in the fastest of several batches: other programs only ever slow one down. Windows counts the
/// processor's time in steps of 16 ms, so a batch has many frames.
Cost cost_of(const Frame& frame) {
    using Clock = std::chrono::steady_clock;
    RasterScene scene(240, 400);
    const u32 size = frame.store(scene);
    Cost best;
    for (u32 batch = 0; batch < 10; ++batch) {
        const f64 processor_before = processor_milliseconds();
        const auto start = Clock::now();
        std::chrono::duration<f64, std::milli> taken{};
        u32 frames = 0;
        for (; taken.count() < 200; ++frames, taken = Clock::now() - start)
            gpu::process_command_list(scene.gpu, scene.view, CommandListBuilder::list_address, size);
        best = {std::min(best.clock, taken.count() / frames),
                std::min(best.processor, (processor_milliseconds() - processor_before) / frames)};
    }
    return best;
}

base::Result<std::string> output_of(std::span<const std::string> command) {
    auto finished = base::run_process({.program = command[0], .args = {command.begin() + 1, command.end()}});
    TRY(finished);
    if (!finished->succeeded()) return base::fail("{}: {}", command[0], finished->errors);
    return std::move(finished->output);
}

/// Finds a frame's row in the table that `time_software` prints.
Cost find_row(const std::string& table, std::string_view name) {
    Cost cost;
    if (const size_t row = table.find(name); row != std::string::npos)
        std::istringstream(table.substr(row + name.size())) >> cost.clock >> cost.processor;
    return cost;
}

} // namespace

base::Result<void> time_software(std::span<const std::string> other) {
    base::keep_freed_memory();
    base::Result<std::string> others = std::string();
    if (!other.empty()) others = output_of(other);
    TRY(others);
    fmt::print("{:<28}{:>8}{:>11}\n", "drawn in software", "ms", "processor");
    for (const Frame& frame : all_frames()) {
        const Cost cost = cost_of(frame);
        fmt::print("{:<28}{:>8.2f}{:>11.2f}", frame.name, cost.clock, cost.processor);
        if (!other.empty()) {
            const Cost theirs = find_row(*others, frame.name);
            fmt::print("   against{:>8.2f}{:>11.2f}{:>8.2f}x", theirs.clock, theirs.processor,
                       theirs.processor / cost.processor);
        }
        fmt::print("\n");
    }
    fmt::print("\n");
    return {};
}
