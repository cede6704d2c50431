// Keeps one kind of record from filling the log. A title's loop, or a member of a room, can bring about the
// same line a million times a second; after some tens of them one line sums up the rest.
#pragma once

#include <atomic>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/log/log.h"

namespace base {

class FloodGate {
public:
    struct Summary {
        LogLevel level;
        std::string target;
        /// How many records were held back.
        u64 count;
    };

    /// Whether a record may pass. Records are of one kind when they share level, target and `kind`. If this
    /// one is held back, it counts as `count` records.
    bool admits(f64 seconds, LogLevel level, std::string_view target, std::string_view kind, u64 count = 1);

    /// Sums up the kinds whose time is over. The longer a kind goes on, the less often it is summed up.
    std::vector<Summary> take_summaries(f64 seconds);

private:
    struct Kind {
        LogLevel level{};
        std::string target;
        f64 until = 0, length = 0;
        u32 passed = 0;
        u64 held_back = 0;
    };

    std::mutex mutex;
    /// Keyed by a hash of what the records of a kind share.
    std::unordered_map<u64, Kind> kinds;
    std::atomic<f64> next_check = 0;
};

/// "180,000".
std::string grouped(u64 number);

} // namespace base
