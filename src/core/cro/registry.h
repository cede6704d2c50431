// The relocatable modules that are loaded, and the linker that loads them. A module is linked in place, in
// guest memory; where it lies is the business of the ldr:ro service, which is the only caller.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace memory {
struct Memory;
}

namespace core {

/// What a module offers to others, kept here because trimming may free its tables.
struct CroModule {
    std::string name;
    u32 base = 0;
    /// The size that the title gave, before any trimming.
    u32 size = 0;
    std::map<std::string, u32> named_exports;
    /// 0 for an export that lies in no segment.
    std::vector<u32> indexed_exports;
    std::vector<u32> segment_addresses;
    /// Modules that are loaded later find its exports by name. Its own imports are reset when the module that
    /// exports them is unloaded.
    bool auto_link = false;
    /// Its imports by name, sorted, each with the address of its entry. Read from the tables when another
    /// module first comes or goes, and not saved.
    std::optional<std::vector<std::pair<std::string, u32>>> named_imports;
};

struct CroRegistry {
    static constexpr size_t max_unresolved_names = 64;

    /// The base of the executable's own description, which heads the two chains of modules.
    std::optional<u32> static_module;
    /// In the order of loading.
    std::vector<CroModule> loaded;
    /// For whoever debugs a title: imports that nobody exported when their module came. They are never
    /// removed.
    std::vector<std::string> unresolved_names;

    /// Null when no module begins there.
    const CroModule* find(u32 base) const;
};

enum class CroError : u8 { NotACro = 0, BadSegment = 2 };

constexpr std::string_view error_name(CroError error) {
    return error == CroError::NotACro ? "NotACro" : "BadSegment";
}

/// Memory that the title provides for a module's variables.
struct CroBuffer {
    u32 address = 0;
    u32 size = 0;
};

struct CroLoad {
    u32 base = 0;
    u32 size = 0;
    /// The title copies the data segment's initial values here itself, out of the linked image.
    CroBuffer data;
    CroBuffer bss;
    bool auto_link = false;
    /// 1 gives up the internal relocations, 2 the imports too, 3 also the exports; any other keeps all.
    u32 trim_level = 0;
};

/// If this or `load_cro` fails, nothing is registered, but what was rebased stays rebased.
base::Result<void, CroError> register_static_module(CroRegistry& registry, memory::Memory& memory, u32 base,
                                                    u32 size);
/// Gives the size that the module still needs, or 0 when it was not trimmed.
base::Result<u32, CroError> load_cro(CroRegistry& registry, memory::Memory& memory, const CroLoad& load);

/// Leads the imports of others back to their handlers and undoes the rebasing, but no relocation. Any address
/// that is no module's base is ignored.
void unload_cro(CroRegistry& registry, memory::Memory& memory, u32 base);

} // namespace core
