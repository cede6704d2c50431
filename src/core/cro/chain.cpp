/*
 * Links and unlinks modules by rewriting the words in their guest memory, with no copy kept on the
 * host. A chained module has a nonzero `previous`, which is how `unchain_module` knows it. That
 * function is not told the list, so it looks at both heads.
 */
#include "core/cro/chain.h"

#include "fs/cro_format.h"
#include "memory/memory.h"

namespace core {

namespace {

using fs::cro::next_at;
using fs::cro::previous_at;

void clear_links(memory::Memory& memory, u32 module) {
    bus_write32(memory, module + next_at, 0);
    bus_write32(memory, module + previous_at, 0);
}

} // namespace

void clear_chains(memory::Memory& memory, u32 static_module) {
    clear_links(memory, static_module);
}

void chain_module(memory::Memory& memory, u32 static_module, u32 module, bool auto_link) {
    const u32 head = static_module + (auto_link ? next_at : previous_at);
    u32 first = bus_read32(memory, head);
    if (first != 0) {
        // Finds the end without a walk. When B joins A, A is both first and last, so A's next and
        // B's previous are set to each other.
        const u32 last = bus_read32(memory, first + previous_at);
        bus_write32(memory, last + next_at, module);
        bus_write32(memory, module + previous_at, last);
    } else {
        bus_write32(memory, head, module);
        first = module;
    }
    // The first module must name the new last one; a module that is alone names itself.
    bus_write32(memory, first + previous_at, module);
    bus_write32(memory, module + next_at, 0);
}

void unchain_module(memory::Memory& memory, u32 static_module, u32 module) {
    const u32 next = bus_read32(memory, module + next_at);
    const u32 previous = bus_read32(memory, module + previous_at);
    if (previous == 0) return;

    const u32 heads[] = {static_module + next_at, static_module + previous_at};
    // Right unless the module is first: then its `previous` is the list's last, and the head leads
    // to it instead.
    u32 leads_here = previous + next_at;
    for (const u32 head : heads) {
        const u32 first = bus_read32(memory, head);
        if (first == module)
            leads_here = head;
        else if (next == 0 && first != 0 && bus_read32(memory, first + previous_at) == module)
            bus_write32(memory, first + previous_at, previous);
    }
    bus_write32(memory, leads_here, next);
    if (next != 0) bus_write32(memory, next + previous_at, previous);
    // A second call then finds no `previous` and changes nothing.
    clear_links(memory, module);
}

} // namespace core
