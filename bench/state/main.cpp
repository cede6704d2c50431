// How long a state holds the title still, against one plain copy of the console's memory. The memory is
// filled as a large title's is: with code, with numbers, with pictures and with what is compressed already.
#include <chrono>
#include <random>

#include "base/files.h"
#include "core/state/regions.h"
#include "core/state/save_state.h"
#include "support/sandbox.h"
#include "support/states.h"
#include "support/titles.h"

using namespace core;

namespace {

/// The best of several runs, since the computer has other things to do. `prepare` is not timed.
f64 milliseconds(
    const std::function<void()>& work, const std::function<void()>& prepare = [] {}, int runs = 7) {
    f64 best = 1e9;
    for (int run = 0; run < runs; ++run) {
        // This runs before each repetition and not just once, because the work may use up or undo
        // what was prepared.
        prepare();
        const auto start = std::chrono::steady_clock::now();
        work();
        best = std::min(
            best, std::chrono::duration<f64, std::milli>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

void fill_like_a_title(std::span<u8> memory, System& system) {
    constexpr size_t run_size = 256 << 10;
    std::mt19937 random(1);
    const std::vector<u8> code = *base::read_file("/proc/self/exe");
    // The picture is copied out before the loop overwrites any memory.
    const std::vector<u8> picture = software_screen_pixels(system, Screen::top);
    // Runs of 256 KiB take the four kinds in turn, so 80 MiB get 80 runs of each. A remainder
    // shorter than a run stays as it was.
    for (size_t at = 0; at + run_size <= memory.size(); at += run_size) {
        u8* const run = &memory[at];
        switch (at / run_size % 4) {
        // Each run is cut from a random place. The source must be longer than a run, here and for
        // the picture, or the remainder would be taken by zero or by a wrapped-around size.
        case 0: std::copy_n(&code[random() % (code.size() - run_size)], run_size, run); break;
        case 1: std::copy_n(&picture[random() % (picture.size() - run_size)], run_size, run); break;
        case 2: std::generate_n(run, run_size, [&] { return static_cast<u8>(random()); }); break;
        default:
            // About two numbers in three are zero. The others are eighths from 0 to 124.75: a draw
            // of 10 gives 1.25.
            for (size_t i = 0; i < run_size; i += 4)
                base::store(run + i, random() % 3 ? 0.0f : random() % 999 / 8.0f);
        }
    }
}

} // namespace

int main() {
    const TempFolder folder;
    const auto system = boot_title("errands", {.data_dir = folder.path});
    play_frames(*system, 50);
    // It runs once, and before the memory is filled: a second run would no longer be a first save.
    const f64 first_save =
        milliseconds([&] { (void)save_state(*system, StateRegions::compressed); }, [] {}, 1);
    // This is the stretch from 8 to 88 MiB. No frame is played after it is overwritten.
    const std::span<u8> used = system->memory.physical.fcram.span().subspan(8 << 20, 80 << 20);
    fill_like_a_title(used, *system);

    const auto regions = regions_of(system->memory.physical);
    RegionBuffers buffers;
    // After the first run the buffers have their full size, so the best run copies without
    // allocating.
    const f64 one_copy = milliseconds([&] {
        for (size_t i = 0; i < regions.size(); ++i) buffers[i].assign(regions[i].begin(), regions[i].end());
    });
    const auto report = [&](std::string_view what, f64 time) {
        fmt::print("{:<36}{:7.1f} ms {:6.2f} copies\n", what, time, time / one_copy);
    };
    report("one copy of the four memories", one_copy);
    report("first save, of mostly untouched ones", first_save);

    std::vector<u8> file;
    // Assigning a new vector gives the old memory back, which `clear` would not, so each save
    // starts without a buffer and the release is not timed.
    const auto drop_file = [&] { file = std::vector<u8>(); };
    // Changes 20 of the 80 MiB, so that a load has something to restore. The load also brings back
    // the filled memory for the next save.
    const auto change_memory = [&] { std::ranges::fill(used.first(used.size() / 4), 1); };
    // The last run leaves its file for the load that follows, so each load must stay right after
    // its own save.
    report("save, raw", milliseconds([&] { file = *save_state(*system, StateRegions::raw); }, drop_file));
    report("load, raw", milliseconds([&] { (void)load_state(*system, file); }, change_memory));
    report("save, compressed",
           milliseconds([&] { file = *save_state(*system, StateRegions::compressed); }, drop_file));
    report("load, compressed", milliseconds([&] { (void)load_state(*system, file); }, change_memory));

    RawPartsState parts;
    // Moves the buffers out of the last capture, which cannot be loaded until the next one
    // replaces it. The first call relies on `parts` from the measurement before.
    const auto take_buffers_back = [&] {
        for (size_t i = 0; i < regions.size(); ++i)
            buffers[i] = std::move(const_cast<std::vector<u8>&>(*parts.regions[i]));
    };
    report("capture, into new buffers",
           milliseconds([&] { parts = *capture_raw_parts_state(*system); }, [&] { parts = {}; }));
    report("capture, into the last one's",
           milliseconds([&] { parts = *capture_raw_parts_state(*system, std::move(buffers)); },
                        take_buffers_back));
    report("load of raw parts",
           milliseconds([&] { (void)load_raw_parts_state(*system, parts); }, change_memory));

    std::vector<u8> machine_state;
    report("of each: writing the machine state",
           milliseconds([&] { machine_state = *capture_machine_state(*system); }));
    report("of each: reading it", milliseconds([&] { (void)decode_machine_state(machine_state); }));
    fmt::print("{} MiB in use give a file of {} MiB, with {} KiB of machine state\n", used.size() >> 20,
               file.size() >> 20, machine_state.size() >> 10);
    // The timed loads ignore their results, so both kinds are loaded once more here, and a failure
    // of either gives exit code 1.
    return load_state(*system, file) && load_raw_parts_state(*system, parts) ? 0 : 1;
}
