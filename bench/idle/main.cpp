// What the run loop saves: ten seconds of the title `threads` with and without skipping idle time, and bursts
// against single steps.
#include <chrono>

#include "support/titles.h"

namespace {

f64 seconds_for(core::System& system, u32 frames) {
    const auto start = std::chrono::steady_clock::now();
    run_frames(system, frames);
    return std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
}

bool compare_skipping() {
    constexpr u32 frames = 600;
    const auto skipping = boot_title("threads");
    const auto spinning = boot_title("threads", {.spin_detection = false});
    const f64 fast = seconds_for(*skipping, frames);
    const f64 slow = seconds_for(*spinning, frames);
    const bool same = printed_text(*skipping) == printed_text(*spinning);
    fmt::print(
        "{} frames of threads: {:.3f} s with idle skipping, {:.3f} s without: {:.0f} times; {} output\n",
        frames, fast, slow, slow / fast, same ? "the same" : "DIFFERENT");
    fmt::print("a frame of waiting: {:.1f} microseconds\n", seconds_for(*skipping, frames) / frames * 1e6);
    return same;
}

void compare_bursts() {
    constexpr u32 frames = 20;
    const auto bursts = boot_title("compute_integer");
    const auto single_steps = boot_title("compute_integer");
    start_profile(*single_steps);
    const f64 fast = seconds_for(*bursts, frames);
    const f64 slow = seconds_for(*single_steps, frames);
    const f64 millions = static_cast<f64>(bursts->clocks.interpreted_instructions) / 1e6;
    fmt::print(
        "compute: {:.0f} M instructions/s in bursts, {:.0f} M in profiled single steps: {:.1f} times\n",
        millions / fast, millions / slow, slow / fast);
}

} // namespace

int main() {
    const bool same = compare_skipping();
    compare_bursts();
    return same ? 0 : 1;
}
