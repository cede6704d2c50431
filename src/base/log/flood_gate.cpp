#include "base/log/flood_gate.h"

#include <algorithm>
#include <utility>

namespace base {
namespace {

constexpr u32 max_passed = 40;
/// Each text that is quoted from outside is a kind of its own, so there can be any number. Kinds beyond this
/// many are counted together for each target, and `max_rest_passed` of their records pass.
constexpr size_t max_kinds = 4096;
constexpr u32 max_rest_passed = 10'000;
/// For how many seconds a kind is counted before it is summed up.
constexpr f64 shortest = 1, longest = 64;

} // namespace

bool FloodGate::admits(f64 seconds, LogLevel level, std::string_view target, std::string_view kind,
                       u64 count) {
    const std::hash<std::string_view> hash;
    const u64 key_of_rest = 7 * hash(target) + static_cast<u64>(level);
    const u64 key = 31 * hash(kind) + key_of_rest;

    const std::lock_guard lock(mutex);
    const bool is_rest = kinds.size() >= max_kinds && !kinds.contains(key);
    Kind& one = kinds[is_rest ? key_of_rest : key];
    if (one.length == 0) one = {level, std::string(target), seconds + shortest, shortest};
    if (one.passed < (is_rest ? max_rest_passed : max_passed)) {
        ++one.passed;
        return true;
    }
    one.held_back += count;
    return false;
}

std::vector<FloodGate::Summary> FloodGate::take_summaries(f64 seconds) {
    std::vector<Summary> summaries;
    if (seconds < next_check) return summaries;
    const std::lock_guard lock(mutex);
    next_check = seconds + shortest;
    for (auto entry = kinds.begin(); entry != kinds.end();) {
        Kind& kind = entry->second;
        if (seconds >= kind.until && kind.held_back == 0) {
            entry = kinds.erase(entry);
            continue;
        }
        if (seconds >= kind.until) {
            summaries.push_back({kind.level, kind.target, std::exchange(kind.held_back, 0)});
            kind.length = std::min(2 * kind.length, longest);
            kind.until = seconds + kind.length;
        }
        ++entry;
    }
    return summaries;
}

std::string grouped(u64 number) {
    std::string text = fmt::to_string(number);
    for (size_t at = text.size(); at > 3;) text.insert(at -= 3, 1, ',');
    return text;
}

} // namespace base
