#include "core/recompiled/registry.h"

#include <algorithm>

#include "core/kernel/svc.h"

namespace core {

namespace {

/// `origins` may be null.
contract::Code live_code(const CodeRegistry& registry, std::span<const contract::Entry> entries,
                         const contract::Origins* origins, u32 address) {
    const auto entry = std::ranges::lower_bound(entries, address, {}, &contract::Entry::address);
    if (entry == entries.end() || entry->address != address) return nullptr;
    if (!origins || !origins->owners) return entry->code;

    const u32 owner = origins->owners[entry - entries.begin()];
    const bool stale = owner == contract::no_origin ? registry.stale_overrides.contains(&*entry)
                                                    : origins->stale[owner] != 0;
    return stale ? nullptr : entry->code;
}

} // namespace

CodeRegistry activate_code(contract::LoadedCode code) {
    contract::apply_natives_setting(code);
    const bool natives_wanted = code.natives && *code.natives != 0;
    return {.code = std::move(code),
            .natives_wanted = natives_wanted,
            .answers_in_place = svc_in_place_setting()};
}

contract::Code lookup_entry(const CodeRegistry& registry, u32 key) {
    const contract::LoadedCode& code = registry.code;
    if (const contract::Code found = live_code(registry, code.entries, code.origins, key)) return found;

    const auto placed = std::ranges::find_if(
        code.placements, [&](const contract::PlacedModule& each) { return key - each.address < each.size; });
    if (placed == code.placements.end()) return nullptr;
    const contract::Module& module = code.modules[placed->index];
    return live_code(registry, {module.entries, module.count},
                     code.origins ? &code.origins[1 + placed->index] : nullptr, key - placed->address);
}

contract::Code lookup_and_cache(CodeRegistry& registry, u32 key) {
    return (registry.cache.slot_for(key) = {key, lookup_entry(registry, key)}).code;
}

} // namespace core
