/*
 * Runs one cheat's lines against guest memory. `run_cheat_lines` fetches a line at a time and
 * hands it to `execute`, or to `skip` while a failed condition is open. Both work on one `Run`:
 * its offset is added to the address of each read and write, and loops and patches move its
 * `next_line`. `lines_seen` grows with each fetched line, so even a very long loop comes to an
 * end.
 */
#include "core/cheats/program.h"

#include <algorithm>

namespace core {

namespace {

// clang-format off
enum Kind : u8 {
    write32 = 0x0,         write16,         write8,
    if_less32 = 0x3,       if_greater32,    if_equal32,   if_different32,
    if_less16 = 0x7,       if_greater16,    if_equal16,   if_different16,
    load_offset = 0xB,     loop,            patch = 0xE,
    end_if = 0xD0,         end_loop,        end_all,
    set_offset = 0xD3,     add_to_data,     set_data,
    store_data32 = 0xD6,   store_data16,    store_data8,
    load_data32 = 0xD9,    load_data16,     load_data8,
    add_to_offset = 0xDC,  if_held,
};
// clang-format on

bool is_condition(u8 kind) {
    // Relies on the numbers from `if_less32` to `if_different16` being consecutive.
    return (kind >= if_less32 && kind <= if_different16) || kind == if_held;
}

// Kept apart from `Run` so that `finish_all` can reset them in one assignment without touching the
// position or the line count.
struct Registers {
    u32 offset = 0;
    u32 data = 0;
    u32 loop_counter = 0;
    u64 loop_start = 0;
    /// Whether the last loop line has rounds left.
    bool looping = false;
    /// While lines are skipped, the number of open conditions from the failed one on; else 0.
    u32 skip_depth = 0;
};

struct Run : Registers {
    System& system;
    CheatContext& context;
    std::span<const CheatLine> lines;
    u32 pad = 0;
    u64 next_line = 0;
    u32 lines_seen = 0;

    u32 read(u32 address, u32 size) const { return cheat_read(system, address + offset, size); }
    void write(u32 address, u32 size, u32 value) const {
        cheat_write(system, context, address + offset, size, value);
    }
};

// Called only while no lines are skipped. Conditions that hold are not counted: their `end_if` has
// no case in `execute` and does nothing.
void require(Run& run, bool condition) {
    run.skip_depth = condition ? 0 : 1;
}

// Moves the offset on, so that repeated stores fill memory in a row: from offset 0, two 4-byte
// stores to 0x100 go to 0x100 and 0x104.
void store_data(Run& run, u32 address, u32 size) {
    run.write(address, size, run.data);
    run.offset += size;
}

void finish_loop(Run& run) {
    if (run.looping)
        run.next_line = run.loop_start;
    else
        run.loop_counter = 0;
}

/// Ends the open conditions too, so that a loop's next round tests its own.
void finish_all(Run& run) {
    run.skip_depth = 0;
    // With rounds left, offset, data and counter carry over into the next round; otherwise all
    // registers go back to zero.
    if (run.looping)
        run.next_line = run.loop_start;
    else
        static_cast<Registers&>(run) = {};
}

/// Writes `line.value` bytes from the lines that follow, eight from each; beyond the last line they are 0.
void run_patch_code(Run& run, const CheatLine& line) {
    const u64 first = run.next_line, data_lines = align_up(line.value, 8) / 8;
    // Done even for a skipped patch, whose data would otherwise be taken for code lines. A patch
    // of 13 bytes has two data lines.
    run.next_line += data_lines;
    if (run.skip_depth > 0) return;

    const u32 allowed_lines = static_cast<u32>(std::min<u64>(data_lines, max_cheat_lines - run.lines_seen));
    run.lines_seen += allowed_lines;
    const u32 count = std::min(line.value, 8 * allowed_lines);
    for (u32 done = 0; done < count;) {
        const CheatLine source =
            first + done / 8 < run.lines.size() ? run.lines[first + done / 8] : CheatLine{};
        const u32 word = done % 8 < 4 ? source.word : source.value;
        // Whole words first, then single bytes: 7 bytes are one write of 4 and three of 1.
        const u32 size = count - done >= 4 ? 4 : 1;
        run.write(line.address + done, size, word >> done % 4 * 8);
        done += size;
    }
}

void execute(Run& run, const CheatLine& line) {
    const u32 x = line.address, y = line.value, low = y & 0xFFFF;
    // The upper half of `y` holds the bits to ignore: with `y` 0x00FF0100, a guest value of 0x0180
    // becomes 0x0100 and equals the lower half.
    const auto masked = [&] { return run.read(x, 2) & ~(y >> 16); };
    switch (line.kind) {
    case write32: return run.write(x, 4, y);
    case write16: return run.write(x, 2, y);
    case write8: return run.write(x, 1, y);

    case if_less32: return require(run, run.read(x, 4) < y);
    case if_greater32: return require(run, run.read(x, 4) > y);
    case if_equal32: return require(run, run.read(x, 4) == y);
    case if_different32: return require(run, run.read(x, 4) != y);
    case if_less16: return require(run, masked() < low);
    case if_greater16: return require(run, masked() > low);
    case if_equal16: return require(run, masked() == low);
    case if_different16: return require(run, masked() != low);
    case if_held: return require(run, (run.pad & y) == y);

    case loop:
        // The start is the loop line itself, so that every round comes past the count again. The
        // counter is compared before it goes up: with `y` 2, 0 and 1 leave rounds to go and 2 does
        // not, which makes three rounds.
        run.loop_start = run.next_line - 1;
        run.looping = run.loop_counter++ < y;
        return;
    case end_loop: return finish_loop(run);
    case end_all: return finish_all(run);
    case patch: return run_patch_code(run, line);

    // Reads through the old offset, so several of these in a row follow a chain of pointers. An
    // unmapped place gives offset 0.
    case load_offset: run.offset = run.read(x, 4); return;
    case set_offset: run.offset = y; return;
    case add_to_offset: run.offset += y; return;

    case set_data: run.data = y; return;
    case add_to_data: run.data += y; return;
    case load_data32: run.data = run.read(y, 4); return;
    case load_data16: run.data = run.read(y, 2); return;
    case load_data8: run.data = run.read(y, 1); return;
    case store_data32: return store_data(run, y, 4);
    case store_data16: return store_data(run, y, 2);
    case store_data8: return store_data(run, y, 1);
    }
}

void skip(Run& run, const CheatLine& line) {
    // Inner conditions are counted so that only the failed one's own `end_if` resumes the cheat:
    // an inner condition takes the depth from 1 to 2, its `end_if` back to 1, and the next to 0.
    if (is_condition(line.kind)) ++run.skip_depth;
    if (line.kind == end_if) --run.skip_depth;
    if (line.kind == end_all) finish_all(run);
    if (line.kind == patch) run_patch_code(run, line);
}

} // namespace

void run_cheat_lines(System& system, CheatContext& context, std::span<const CheatLine> lines, u32 pad) {
    Run run{{}, system, context, lines, pad};
    while (run.next_line < lines.size() && run.lines_seen < max_cheat_lines) {
        // Moved on before the line runs, as `loop` and `patch` reckon from the line after their
        // own.
        const CheatLine& line = lines[run.next_line++];
        ++run.lines_seen;
        if (line.ok) (run.skip_depth > 0 ? skip : execute)(run, line);
    }
}

} // namespace core
