#include "recompiler/codegen/select.h"

#include <algorithm>

#include <fmt/format.h>

namespace recompiler {
namespace {

/// Up to this many instructions a copy is cheaper than entering the larger function through its switch.
constexpr size_t max_copied_length = 128;

using Function = FunctionMap::value_type;

bool is_candidate(const Function& function) {
    const auto& entries = function.second.entries;
    return std::binary_search(entries.begin(), entries.end(), function.first);
}

/// More instructions, or as many and a lower start: a strict order, so covering has no cycles.
bool is_larger(const Function& a, const Function& b) {
    const size_t a_size = a.second.instructions.size(), b_size = b.second.instructions.size();
    return a_size != b_size ? a_size > b_size : a.first < b.first;
}

bool covers(const Function& outer, const Function& inner) {
    const auto& within = outer.second.instructions;
    return outer.second.thumb == inner.second.thumb && is_larger(outer, inner) &&
           std::all_of(inner.second.instructions.begin(), inner.second.instructions.end(), [&](u32 address) {
               return std::binary_search(within.begin(), within.end(), address);
           });
}

/// For each function that is long enough to fold, by its start: the largest function that has this start as
/// an entry and holds all of its code. Short functions can be left out, since whatever covers a long function
/// is long itself.
std::map<u32, const Function*> find_covering(const FunctionMap& functions) {
    std::map<u32, const Function*> covering;
    for (const Function& outer : functions) {
        if (!is_candidate(outer)) continue;
        for (const u32 entry : outer.second.entries) {
            const auto inner = functions.find(entry);
            if (inner == functions.end() || inner->second.instructions.size() <= max_copied_length) continue;
            const auto best = covering.find(entry);
            if ((best == covering.end() || is_larger(outer, *best->second)) && covers(outer, *inner))
                covering[entry] = &outer;
        }
    }
    return covering;
}

u32 find_root(const std::map<u32, const Function*>& covering, u32 start) {
    for (auto link = covering.find(start); link != covering.end(); link = covering.find(start))
        start = link->second->first;
    return start;
}

} // namespace

Selection select_functions(const FunctionMap& functions, std::string_view prefix) {
    const auto covering = find_covering(functions);
    Selection selection;
    for (const Function& candidate : functions) {
        if (!is_candidate(candidate)) continue;
        const auto& [start, function] = candidate;
        const u32 root = find_root(covering, start);
        const std::string name = fmt::format("{}{}_{:08X}", prefix, function.thumb ? 't' : 'f', root);
        selection.names[start | u32{function.thumb}] = name;
        if (root == start)
            selection.kept.push_back({start, &function, name});
        else
            selection.folded[start] = root;
    }
    return selection;
}

} // namespace recompiler
