// Finds the functions whose guest code is no longer what they were translated from.
#include <algorithm>

#include "base/hash.h"
#include "base/log/log.h"
#include "base/text.h"
#include "core/recompiled/registry.h"
#include "memory/memory.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::recompiled"};

/// The executable, whose base is 0, or one module.
struct Unit {
    const contract::Origins& origins;
    std::span<const contract::Entry> entries;
    u32 base = 0;
};

std::span<const contract::Run> runs_of(const contract::Origins& origins, u32 function) {
    return {origins.runs + origins.functions[function].first, origins.functions[function].count};
}

/// Element i counts the changed pieces before piece i.
std::vector<u32> count_changed_pieces(const Unit& unit, memory::Memory& memory) {
    const std::span pieces(unit.origins.pieces, unit.origins.piece_count);
    const u32 low = pieces.front().start;
    std::vector<u8> bytes(pieces.back().end - low);
    memory.read_bytes(unit.base + low, bytes);

    std::vector<u32> changed_before{0};
    for (const contract::Piece& piece : pieces) {
        const u64 hash = base::fnv1a(std::span(bytes).subspan(piece.start - low, piece.end - piece.start));
        changed_before.push_back(changed_before.back() + (hash != piece.hash));
    }
    return changed_before;
}

/// Marks each function as stale or not, and gives the stale ones.
std::vector<u32> mark_functions(const contract::Origins& origins, std::span<const u32> changed_before) {
    std::vector<u32> stale_functions;
    for (u32 function = 0; function < origins.count; ++function) {
        const bool stale = std::ranges::any_of(runs_of(origins, function), [&](contract::Run run) {
            return changed_before[run.first] < changed_before[run.end];
        });
        origins.stale[function] = stale;
        origins.starts[function] = stale ? contract::no_start : origins.functions[function].start;
        if (stale) stale_functions.push_back(function);
    }
    return stale_functions;
}

bool holds_address(const contract::Origins& origins, u32 function, u32 address) {
    return std::ranges::any_of(runs_of(origins, function), [&](contract::Run run) {
        return run.first < run.end && origins.pieces[run.first].start <= address &&
               address < origins.pieces[run.end - 1].end;
    });
}

/// Whether the function that starts at the address is stale. If none starts there, the functions that hold
/// the address decide.
bool is_stale_at(const contract::Origins& origins, u32 address, std::span<const u32> stale_functions) {
    const std::span functions(origins.functions, origins.count);
    const auto starts_there = [&](u32 function) { return functions[function].start == address; };
    const auto holds_it = [&](u32 function) { return holds_address(origins, function, address); };
    if (std::ranges::any_of(stale_functions, starts_there)) return true;
    return std::ranges::any_of(stale_functions, holds_it) &&
           std::ranges::count(functions, address, &contract::Origin::start) == 0;
}

/// An override has no guest code of its own. It goes stale with the function that it replaces: it would do
/// what the title no longer does, and whenever it fell back on that function, it would be started again.
bool mark_overrides(CodeRegistry& registry, const Unit& unit, std::span<const u32> stale_functions) {
    if (!unit.origins.owners) return false;
    bool any_stale = false;
    for (size_t index = 0; index < unit.entries.size(); ++index) {
        if (unit.origins.owners[index] != contract::no_origin) continue;
        const contract::Entry& entry = unit.entries[index];
        if (is_stale_at(unit.origins, entry.address & ~1u, stale_functions)) {
            registry.stale_overrides.insert(&entry);
            any_stale = true;
        } else {
            registry.stale_overrides.erase(&entry);
        }
    }
    return any_stale;
}

struct Changes {
    u64 functions = 0;
    bool overrides = false;
};

Changes recheck(CodeRegistry& registry, const Unit& unit, memory::Memory& memory) {
    if (!unit.origins.pieces || unit.origins.piece_count == 0) return {};
    const std::vector<u32> stale = mark_functions(unit.origins, count_changed_pieces(unit, memory));
    return {stale.size(), mark_overrides(registry, unit, stale)};
}

} // namespace

u64 count_changed_functions(CodeRegistry& registry, memory::Memory& memory) {
    registry.cache.clear();
    const contract::LoadedCode& code = registry.code;
    if (!code.origins) return 0;
    const Changes changes = recheck(registry, {code.origins[0], code.entries}, memory);
    // Translated callers reach a native without a look-up, so natives can only be switched off as a whole.
    if (code.natives) *code.natives = registry.natives_wanted && !changes.overrides;
    return changes.functions;
}

bool mark_changed_stale(CodeRegistry& registry, std::string_view name, u32 base, memory::Memory& memory) {
    const contract::LoadedCode& code = registry.code;
    const auto module = std::ranges::find(code.modules, name, [](const contract::Module& each) {
        return std::string_view(base::is_utf8(each.name) ? each.name : "");
    });
    if (module == code.modules.end()) return false;
    const size_t index = module - code.modules.begin();
    set_module_base(registry, index, base);
    if (base == 0) return false;

    logger.info("recompiled code for {} runs at 0x{:08X}", name, base);
    if (!code.origins) return false;
    const Unit unit{code.origins[1 + index], {module->entries, module->count}, base};
    const u64 stale = recheck(registry, unit, memory).functions;
    if (stale > 0)
        logger.warn("{} functions of {} changed since it was recompiled, they run in the interpreter", stale,
                    name);
    return stale > 0;
}

void set_module_base(CodeRegistry& registry, size_t index, u32 base) {
    contract::LoadedCode& code = registry.code;
    *code.modules[index].base = base;
    std::erase_if(code.placements,
                  [&](const contract::PlacedModule& placed) { return placed.index == index; });
    if (base != 0) code.placements.push_back({base, code.modules[index].size, index});
    registry.cache.clear();
}

} // namespace core
