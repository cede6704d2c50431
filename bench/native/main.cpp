// What the console adds to translated code: entering it, its system calls, its watched stores, and looking
// for it while interpreting.
#include <algorithm>
#include <ctime>

#include "core/recompiled/run.h"
#include "support/handmade_console.h"
#include "support/native_title.h"

namespace {

using Console = HandmadeConsole;
using Engine = Console::Engine;

/// The best of several tries, in nanoseconds of processor time. `prepare` gives what `work` works on.
f64 best_time(auto prepare, auto work) {
    constexpr int tries = 15;
    f64 best = std::numeric_limits<f64>::max();
    for (int attempt = 0; attempt < tries; ++attempt) {
        const auto subject = prepare();
        const std::clock_t start = std::clock();
        work(*subject);
        best = std::min(best, static_cast<f64>(std::clock() - start) * 1e9 / CLOCKS_PER_SEC);
    }
    return best;
}

void measure_entry() {
    constexpr u32 entries = 500'000;
    const auto enter_often = [](Console& console) {
        for (u32 entry = 0; entry < entries; ++entry) {
            console.cpu.r[cpu::reg_pc] = Console::answer;
            run_recompiled(console.registry(), console.system, {.target = 100, .cycles = 100}, std::nullopt);
        }
    };
    fmt::print("entering translated code and leaving it: {:.1f} ns\n",
               best_time([] { return std::make_unique<Console>(); }, enter_often) / entries);
}

/// The time of a round that reads the clock, stores it, and takes and releases a mutex.
f64 round_time(Engine engine, bool watched) {
    // Within one time slice: after that, the scheduler wants to see every release.
    constexpr u32 wait = 16'000'000, round_cycles = 159;
    const auto prepare = [=] {
        auto console = std::make_unique<Console>(engine);
        console->prepare_locker();
        console->cpu.r[7] = wait;
        // Beside the word that is stored, so the watch stays.
        if (watched) add_watch_range(console->memory, memory::WatchSet::writes, Console::data + 0x800, 4);
        return console;
    };
    return best_time(prepare, [](Console& console) { console.run_from(Console::locker); }) / wait *
           round_cycles;
}

void measure_calls() {
    constexpr f64 calls_per_round = 3;
    const f64 leaving = round_time(Engine::calls_leave, false);
    const f64 in_place = round_time(Engine::calls_in_place, false);
    const f64 skipped = round_time(Engine::loops_skipped, false);
    fmt::print("a tick or mutex call: {:.1f} ns through the run loop, {:.1f} ns in place ({:.0f} times), "
               "{:.2f} ns when skipped ({:.0f} times)\n",
               leaving / calls_per_round, in_place / calls_per_round, leaving / in_place,
               skipped / calls_per_round, leaving / skipped);
    fmt::print("a store to a watched page: {:.1f} ns more\n",
               round_time(Engine::calls_in_place, true) - in_place);
}

void measure_spin() {
    constexpr u32 frames = 60;
    const NativeTitle title("spin");
    const auto run = [](core::System& system) { run_frames(system, frames); };
    const f64 interpreted = best_time([] { return boot_title("spin"); }, run);
    const f64 in_place = best_time([&] { return title.boot({.spin_detection = false}); }, run);
    const f64 skipping = best_time([&] { return title.boot(); }, run);

    const auto system = title.boot();
    run(*system);
    const f64 answered = static_cast<f64>(system->recompiled.registry->answered_calls);
    // The trail counts the calls, the slices and the interpreted instructions.
    const f64 most_calls = static_cast<f64>(system->diagnostics.instruction_trail.count -
                                            system->clocks.interpreted_instructions);
    fmt::print("spin: {:.2f} % of the calls end no run, {:.0f} % of the time is skipped; {:.1f} times the "
               "interpreter's speed, {:.1f} times with skipping\n",
               100 * answered / most_calls,
               100 * static_cast<f64>(system->recompiled.spin.skipped_cycles) /
                   static_cast<f64>(system->cpu.cycles),
               interpreted / in_place, interpreted / skipping);
}

void measure_interpreter() {
    const auto run = [](core::System& system) { run_frames(system, 5); };
    const auto with_empty_registry = [] {
        auto system = boot_title("compute_integer");
        system->recompiled.registry = core::activate_code({});
        return system;
    };
    fmt::print("the interpreter takes {:.2f} times as long when it looks for translated code\n",
               best_time(with_empty_registry, run) /
                   best_time([] { return boot_title("compute_integer"); }, run));
}

} // namespace

int main() {
    measure_entry();
    measure_calls();
    measure_spin();
    measure_interpreter();
}
