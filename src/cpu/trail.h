// Where the processor has been lately: for the report of a fault, and for finding loops that only wait.
#pragma once

#include <array>
#include <vector>

#include "base/types.h"

namespace cpu {

/// The addresses of the last steps, with bit 0 set for Thumb code; 0 is an empty entry.
struct InstructionTrail {
    static constexpr u32 length = 64;

    std::array<u32, length> entries{};
    /// How many steps were ever noted; the next one goes to `count % length`.
    u64 count = 0;

    void note(u32 address) { entries[count++ % length] = address; }
    /// Notes `address_of(i)` for each i below `steps`, but skips those that later ones would overwrite.
    void note_each(u64 steps, auto address_of) {
        const u64 overwritten = steps > length ? steps - length : 0;
        count += overwritten;
        for (u64 step = overwritten; step < steps; ++step) note(address_of(step));
    }
    /// The latest steps, at most `most` of them, the oldest first.
    std::vector<u32> latest(size_t most) const {
        std::vector<u32> steps;
        for (u32 age = 0; age < length; ++age) {
            if (const u32 entry = entries[(count + age) % length]) steps.push_back(entry);
        }
        if (steps.size() > most) steps.erase(steps.begin(), steps.end() - most);
        return steps;
    }
};

} // namespace cpu
