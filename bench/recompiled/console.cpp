#include "console.h"

#include <algorithm>
#include <ctime>

namespace {

using Console = std::unique_ptr<core::System>;

constexpr int repeats = 5;
constexpr u32 frames = 2;
constexpr size_t mark_size = 8;

/// Overwrites the record in the title's data that begins with the same mark.
Console with_request(Console system, std::span<const u8> request) {
    const u32 address = system->title.game->exheader.data.address;
    std::vector<u8> data(memory::page_size);
    system->memory.read_bytes(address, data);
    const auto mark = std::ranges::search(data, request.first(mark_size));
    system->memory.write_bytes(address + static_cast<u32>(mark.begin() - data.begin()), request);
    return system;
}

/// Processor time.
f64 seconds_for_frames(core::System& system) {
    const std::clock_t start = std::clock();
    run_frames(system, frames);
    return static_cast<f64>(std::clock() - start) / CLOCKS_PER_SEC;
}

/// The best time of each, taken in turns so that a busy moment of the computer hits all alike.
std::vector<f64> best_seconds(std::span<const Console> consoles, auto prepare) {
    std::vector<f64> best(consoles.size(), 1e9);
    for (int repeat = 0; repeat < repeats; ++repeat) {
        for (size_t i = 0; i < consoles.size(); ++i) {
            prepare(i);
            best[i] = std::min(best[i], seconds_for_frames(*consoles[i]));
        }
    }
    return best;
}

/// Marks the functions as stale whose number has that parity; none with any other number.
void leave_out(const contract::Origins& origins, u32 parity) {
    for (u32 function = 0; function < origins.count; ++function) {
        origins.stale[function] = function % 2 == parity;
        origins.starts[function] =
            function % 2 == parity ? contract::no_start : origins.functions[function].start;
    }
}

} // namespace

void compare_on_console(std::string_view name, std::span<const u8> request, const NativeTitle& title) {
    enum { without_even, without_odd, whole, interpreted, count };
    std::array<Console, count> consoles;
    for (u32 way = 0; way < count; ++way)
        consoles[way] = with_request(way == interpreted ? boot_title(title.name) : title.boot(), request);
    const contract::Origins& origins = *consoles[whole]->recompiled.registry->code.origins;
    // The marks belong to the library, which all the consoles share.
    const auto best = best_seconds(consoles, [&](u32 way) { leave_out(origins, way); });
    // A block that is left early is charged whole, so a frame of translated code does a little less work.
    fmt::print("{:18}{:11.2f}%{:12.2f}{:14.2f}{:13.2f}\n", name, interpreted_percent(*consoles[whole]),
               best[whole] / best[interpreted], best[without_even] / best[interpreted],
               best[without_odd] / best[interpreted]);
}

void measure_system_calls() {
    /// As titles/polling/main.c has it.
    struct Request {
        char mark[mark_size] = "request";
        u32 loop = 0;
        u32 work_between_calls = 0;
    };
    constexpr u32 yield = 1, poll = 2, work = 3, instructions_per_round = 7;
    const NativeTitle title("polling");
    const auto measure = [&](std::string_view name, u32 loop, u32 rounds) {
        const Request request{.loop = loop, .work_between_calls = rounds};
        const std::span bytes(reinterpret_cast<const u8*>(&request), sizeof request);
        const Console consoles[] = {with_request(boot_title("polling"), bytes),
                                    with_request(title.boot(), bytes)};
        const auto best = best_seconds(consoles, [](size_t) {});
        fmt::print("{:30}{:13.2f}{:12.2f}\n", name, frames / 60.0 / best[0], frames / 60.0 / best[1]);
    };
    fmt::print("\n{:30}{:>13}{:>12}\n", "times full speed", "interpreter", "translated");
    measure("yielding", yield, 0);
    measure("polling", poll, 0);
    for (const u32 rounds : {1, 10, 100, 350, 600, 850, 10'000'000})
        measure(fmt::format("a call in {} instructions", rounds * instructions_per_round), work, rounds);
}
