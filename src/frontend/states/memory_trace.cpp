/*
 * Finds changed guest memory by comparing whole copies. At frame numbers divisible by 60 it reads
 * both regions, lists the words that differ from the copy of the last trace, and keeps the new
 * copy for the next one. The first trace has nothing to compare with and only fills the snapshots.
 */
#include "frontend/states/memory_trace.h"

#include "base/bytes.h"
#include "base/console.h"
#include "base/environment.h"
#include "base/files.h"
#include "memory/memory.h"

namespace frontend {

namespace {

constexpr u64 frames_between_traces = 60;
// Further changes in a region are dropped for good, because the snapshot is replaced whole
// afterwards.
constexpr u32 max_lines_a_region = 128;

struct TracedRegion {
    static constexpr u32 size = 16 << 20;

    u32 address;
    std::string_view line_prefix;
};
// Matched by index with MemoryTrace::snapshots, so the two must keep the same length and order.
// The second region covers 0x00100000 to 0x010FFFFF.
constexpr TracedRegion traced_regions[] = {{0x16000000, ""}, {0x00100000, "low "}};

void append_to_file(const char* name, std::string_view text) {
    if (const auto file = base::open_file(name, "ab")) base::print_text(file->get(), text);
}

std::string changed_words(const TracedRegion& region, const u8* before, const u8* now, u64 frame_number) {
    std::string text;
    for (u32 offset = 0, lines = 0; offset < region.size && lines < max_lines_a_region;
         offset += sizeof(u32)) {
        const u32 old_word = base::load<u32>(before + offset), new_word = base::load<u32>(now + offset);
        if (old_word == new_word) continue;
        text += fmt::format("{}frame={} addr=0x{:08X} old=0x{:08X} new=0x{:08X}\n", region.line_prefix,
                            frame_number, region.address + offset, old_word, new_word);
        ++lines;
    }
    return text;
}

} // namespace

void trace_memory(MemoryTrace& trace, memory::Memory& memory, u64 frame_number) {
    // The cheap test comes first, so the environment is read only at frames 0, 60, 120 and so on.
    if (frame_number % frames_between_traces != 0 || !base::environment_variable("YRB_COOP_MEM_TRACE"))
        return;
    // Written even when no word has changed.
    append_to_file("coop_emulation_frames.log", fmt::format("frame={}\n", frame_number));

    for (size_t i = 0; i < trace.snapshots.size(); ++i) {
        const TracedRegion& region = traced_regions[i];
        std::vector<u8> now(region.size);
        memory.read_bytes(region.address, now);
        if (const std::vector<u8>& before = trace.snapshots[i]; !before.empty())
            append_to_file("coop_memory_trace.log",
                           changed_words(region, before.data(), now.data(), frame_number));
        trace.snapshots[i] = std::move(now);
    }
}

} // namespace frontend
