// Remembers where the interpreter had to take over from a module library, in the hints file beside it. The
// next recompile starts functions there.
#pragma once

#include <array>
#include <filesystem>
#include <memory>
#include <set>

#include "base/types.h"

namespace core {

struct HintsRecorder {
    /// Writes what is new.
    ~HintsRecorder();

    std::filesystem::path path;
    /// The executable's code. Modules move, so their addresses would say nothing.
    u32 start = 0;
    u32 end = 0;
    /// Where the interpreter took over, in earlier runs too; odd for Thumb.
    std::set<u32> addresses;
    /// How many of them the file holds.
    u64 written = 0;
    /// The latest addresses, by their low bits. They spare a search in `addresses`: a title may fall back at
    /// one place millions of times a second.
    std::array<u32, 1024> recent{};
};

std::unique_ptr<HintsRecorder> open_hints(const std::filesystem::path& library, u32 start, u32 end);

/// Call it when the interpreter takes over at `key`, which is odd for Thumb.
void note_interpreted_start(HintsRecorder& hints, u32 key);

/// Does nothing without new addresses. A failure is logged, and the next call tries again.
void write_hints(HintsRecorder& hints);

} // namespace core
