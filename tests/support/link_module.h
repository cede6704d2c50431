// Loads any bytes as the executable's description and as two modules, links them with each other and unloads
// them: for the fuzzer, and for the tests.
#pragma once

#include <span>

#include "core/cro/registry.h"
#include "memory/memory.h"

/// Says whether every module is gone in the end.
inline bool link_module(std::span<const u8> file) {
    constexpr u32 room = 0x4000;
    constexpr u32 bases[] = {0x100000, 0x200000, 0x300000};
    constexpr core::CroBuffer variables{0x400000, room};
    file = file.first(std::min<size_t>(file.size(), room));
    const auto size = static_cast<u32>(file.size());

    // Making a new one takes longer than all the rest.
    static memory::Memory memory;
    memory.unmapped_accesses = {};
    u32 pages = memory::fcram_base;
    for (const u32 address : {bases[0], bases[1], bases[2], variables.address}) {
        memory.map_physical(address, pages += room, room, memory::permission::read_write,
                            memory::MemoryState::Code);
        memory.write_bytes(address, std::vector<u8>(room));
        memory.write_bytes(address, file);
    }

    core::CroRegistry registry;
    (void)register_static_module(registry, memory, bases[0], size);
    (void)load_cro(registry, memory, {bases[1], size, variables, variables, true, 0});
    (void)load_cro(registry, memory, {bases[2], size, variables, variables, false, size % 4});
    for (const u32 base : {bases[2], bases[1], bases[0]}) unload_cro(registry, memory, base);
    return registry.loaded.empty();
}
