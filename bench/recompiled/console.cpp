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

/// Marks every second function as stale: the even ones for a `parity` of 0, the odd ones for 1, and none for
/// any other number.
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
        u32 call = 0;
    };
    constexpr u32 yield = 1, poll = 2, work = 3, instructions_per_round = 7;
    constexpr std::string_view calls[] = {"clear an event", "ask for an id", "read the clock", "lock, unlock",
                                          "signal an event"};
    const NativeTitle title("polling");
    const auto measure = [&](const Request& request) {
        const std::span bytes(reinterpret_cast<const u8*>(&request), sizeof request);
        const Console consoles[] = {with_request(boot_title("polling"), bytes),
                                    with_request(title.boot(), bytes)};
        const auto best = best_seconds(consoles, [](size_t) {});
        return fmt::format("{:.2f} / {:.2f}", frames / 60.0 / best[0], frames / 60.0 / best[1]);
    };
    fmt::print("\ntimes full speed beside 16 blocked threads, interpreted / translated\n");
    fmt::print("yielding {}, polling {}\n", measure({.loop = yield}), measure({.loop = poll}));
    fmt::print("{:>18}{:>17}\n", "work between calls", fmt::join(calls, ""));
    for (const u32 rounds : {0, 1, 10, 100, 350, 600, 850, 10'000'000}) {
        fmt::print("{:18}", rounds * instructions_per_round);
        for (u32 call = 0; call < std::size(calls); ++call)
            fmt::print("{:>17}", measure({.loop = work, .work_between_calls = rounds, .call = call}));
        fmt::print("\n");
    }
}
