/*
 * Finds the translated function for a guest address, first among the executable's entries and then
 * in the module that covers the address. The search also tells how far away the next usable
 * function is, which becomes the gap in the cache. Stale functions are passed over as if they did
 * not exist.
 */
#include "core/recompiled/registry.h"

#include <algorithm>

#include "core/kernel/svc.h"
#include "cpu/step.h"

namespace core {

namespace {

/// How far ahead of an address without code the next one with code is looked for, in bytes.
constexpr u32 look_ahead = cpu::max_stretch_length * sizeof(cpu::Thumb);

// Left at its defaults, it means that no code was found within reach. Only a distance of 0 means
// code at the address itself.
struct Found {
    /// In bytes.
    u32 distance = look_ahead;
    contract::Code code = nullptr;
};

/// The first entry at or after the address that is not stale. `origins` may be null.
Found next_live_entry(const CodeRegistry& registry, std::span<const contract::Entry> entries,
                      const contract::Origins* origins, u32 address) {
    const auto is_stale = [&](const contract::Entry& entry) {
        if (!origins || !origins->owners) return false;
        // `owners` runs parallel to the entries, so the position of an entry is its index there.
        // The span must therefore begin where the table does.
        const u32 owner = origins->owners[&entry - entries.data()];
        return owner == contract::no_origin ? registry.stale_overrides.contains(&entry)
                                            : origins->stale[owner] != 0;
    };
    // Needs entries in ascending order. None found from here on lies below the address, so the
    // subtraction in the loop cannot wrap.
    auto entry = std::ranges::lower_bound(entries, address, {}, &contract::Entry::address);
    for (; entry != entries.end() && entry->address - address < look_ahead; ++entry) {
        if (entry->code && !is_stale(*entry)) return {entry->address - address, entry->code};
    }
    return {};
}

Found next_code(const CodeRegistry& registry, u32 key) {
    const contract::LoadedCode& code = registry.code;
    const Found in_executable = next_live_entry(registry, code.entries, code.origins, key);
    if (in_executable.distance == 0) return in_executable;

    const auto placed = std::ranges::find_if(
        code.placements, [&](const contract::PlacedModule& each) { return key - each.address < each.size; });
    if (placed == code.placements.end()) return in_executable;
    const contract::Module& module = code.modules[placed->index];
    const Found in_module =
        next_live_entry(registry, {module.entries, module.count},
                        code.origins ? &code.origins[1 + placed->index] : nullptr, key - placed->address);
    return in_module.distance < in_executable.distance ? in_module : in_executable;
}

} // namespace

CodeRegistry activate_code(contract::LoadedCode code) {
    contract::apply_natives_setting(code);
    // Read after the setting was applied, and before `code` is moved away.
    const bool natives_wanted = code.natives && *code.natives != 0;
    return {.code = std::move(code),
            .natives_wanted = natives_wanted,
            .answers_in_place = svc_in_place_setting()};
}

contract::Code lookup_entry(const CodeRegistry& registry, u32 key) {
    const Found found = next_code(registry, key);
    return found.distance == 0 ? found.code : nullptr;
}

const EntryCache::Slot& lookup_and_cache(CodeRegistry& registry, u32 key) {
    // A miss is stored too, with null code, so asking again costs no search. The answer stays
    // until another key takes the slot or the cache is cleared, even if functions become stale
    // meanwhile.
    const Found found = next_code(registry, key);
    return registry.cache.slot_for(key) = {.key = key,
                                           .gap = cpu::steps_within(key, found.distance),
                                           .code = found.distance == 0 ? found.code : nullptr};
}

} // namespace core
