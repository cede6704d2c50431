// The translated code that runs in place of the title's own: which function stands for a guest address, where
// the title's relocatable modules lie, and which functions no longer match the guest's bytes. Nothing here
// may change while that code runs. Emulation thread only.
#pragma once

#include <memory>
#include <optional>
#include <set>
#include <string_view>
#include <vector>

#include "core/recompiled/hints.h"
#include "core/recompiled/spin.h"
#include "recompiler/abi/library.h"

namespace memory {
struct Memory;
}

namespace core {

/// The latest answers of `lookup_entry`, misses too.
class EntryCache {
public:
    struct Slot {
        u32 key = contract::no_start;
        /// How many instructions in a row, from this one on, are known to have no code.
        u32 gap = 1;
        contract::Code code = nullptr;
    };

    /// Neighbouring instructions get neighbouring slots.
    static size_t index_of(u32 key) { return (key >> 1 ^ key >> (slot_bits + 1)) % (1u << slot_bits); }

    Slot& slot_for(u32 key) { return slots[index_of(key)]; }
    /// They stay where they are for as long as the cache lives.
    const Slot* data() const { return slots.data(); }
    void clear() { slots.assign(slots.size(), Slot{}); }

private:
    static constexpr u32 slot_bits = 16;

    std::vector<Slot> slots = std::vector<Slot>(size_t{1} << slot_bits);
};

/// Where the code may answer a system call itself: the address after it, odd for Thumb. 0 until one is seen.
struct LearnedSites {
    u32 tick = 0;
    u32 wait = 0;
    u32 release = 0;
};

struct CodeRegistry {
    contract::LoadedCode code;
    EntryCache cache;
    LearnedSites sites;

    /// Entries of hand-written code, natives among them, whose guest code has changed.
    std::set<const contract::Entry*> stale_overrides;
    /// Whether natives are to be used while no override is stale.
    bool natives_wanted = false;
    /// When false, every system call ends the run.
    bool answers_in_place = true;

    /// Instructions that the code handed to the interpreter.
    u64 interpreted = 0;
    /// System calls that did not end a run, skipped ones included.
    u64 answered_calls = 0;
};

struct RecompiledState {
    /// Without it, everything is interpreted.
    std::optional<CodeRegistry> registry;
    /// Present while the code comes from a library.
    std::unique_ptr<HintsRecorder> hints;
    SpinDetector spin;
};

CodeRegistry activate_code(contract::LoadedCode code);

/// The function for a key, which is a guest address with bit 0 set for Thumb. Null when there is none, or
/// only a stale one.
contract::Code lookup_entry(const CodeRegistry& registry, u32 key);

/// `lookup_entry`, with the answer left in the cache.
const EntryCache::Slot& lookup_and_cache(CodeRegistry& registry, u32 key);

inline contract::Code cached_code(CodeRegistry& registry, u32 key) {
    const EntryCache::Slot& slot = registry.cache.slot_for(key);
    if (slot.key != key) [[unlikely]] {
        return lookup_and_cache(registry, key).code;
    }
    return slot.code;
}

// Changed code (stale.cpp). Each check starts afresh, so a function whose bytes are back runs again.

/// Checks the executable's functions against guest memory, and gives the number of stale ones. Whoever
/// changes its code calls this.
u64 count_changed_functions(CodeRegistry& registry, memory::Memory& memory);

/// Places the named module at `base`, checks its functions and tells whether any is stale; base 0 takes it
/// away. A module that was not recompiled is ignored.
bool mark_changed_stale(CodeRegistry& registry, std::string_view module, u32 base, memory::Memory& memory);

/// Places a module, known by its index, without checking it.
void set_module_base(CodeRegistry& registry, size_t index, u32 base);

} // namespace core
