// The interpreter, inside the whole console, against qemu-arm on the same programs. qemu-arm translates to
// native code, so it is a yardstick for the computer and not a rival.
#include <chrono>
#include <limits>

#include "base/process.h"
#include "support/bare_console.h"
#include "support/sandbox.h"
#include "support/titles.h"

namespace {

/// The best run counts: the others were disturbed.
constexpr int runs = 3;

struct Measurement {
    f64 seconds = std::numeric_limits<f64>::infinity();
    std::string output;

    template <class Run> void take(Run run) {
        const auto start = std::chrono::steady_clock::now();
        output = run();
        seconds =
            std::min(seconds, std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count());
    }
};

std::string run_qemu(const std::string& title) {
    const std::string program = base::path_to_text(title_file(title + ".linux.elf"));
    const auto qemu = base::run_process({.program = "qemu-arm", .args = {"-cpu", "arm11mpcore", program}});
    return qemu ? qemu->output : "qemu-arm did not start";
}

/// False when the two disagree about the result.
bool compare(const std::string& title) {
    Measurement ours;
    Measurement qemu;
    u64 instructions = 0;
    for (int run = 0; run < runs; ++run) {
        const auto system = boot_title(title);
        ours.take([&] {
            run_frames(*system, std::numeric_limits<u32>::max());
            return printed_text(*system);
        });
        instructions = system->clocks.interpreted_instructions;
        qemu.take([&] { return run_qemu(title); });
    }
    const bool same = ours.output == qemu.output;
    fmt::print(
        "{:16} {:4.0f} M instructions/s, 1/{:.1f} of qemu-arm ({:.2f} s against {:.2f} s); {} result\n",
        title, static_cast<f64>(instructions) / ours.seconds / 1e6, ours.seconds / qemu.seconds, ours.seconds,
        qemu.seconds, same ? "the same" : "a DIFFERENT");
    return same;
}

/// An instruction that does nothing still costs its fetch, its entry in the trail and an indirect call.
void show_dispatch_limit() {
    constexpr u32 mov_r0_r0 = 0xE1A00000;
    constexpr u32 loop_length = 62;
    constexpr u32 branch_to_start = 0xEAFFFFFE - loop_length;
    constexpr u32 frames = 10;

    BareConsole console({.spin_detection = false});
    for (u32 index = 0; index <= loop_length; ++index) {
        write_word(console.memory, BareConsole::scratch, index,
                   index < loop_length ? mov_r0_r0 : branch_to_start);
    }
    Measurement idle;
    for (int run = 0; run < runs; ++run) {
        idle.take([&] {
            run_frames(console.system, frames);
            return std::string();
        });
    }
    const f64 instructions = static_cast<f64>(console.system.clocks.interpreted_instructions) / runs;
    fmt::print("the limit is dispatch: {:.0f} M instructions/s that do nothing and never mispredict\n",
               instructions / idle.seconds / 1e6);
}

} // namespace

int main() {
    bool same = true;
    for (const char* title : {"compute_integer", "compute_thumb", "compute_wide", "compute_float"}) {
        same &= compare(title);
    }
    show_dispatch_limit();
    return same ? 0 : 1;
}
