/*
 * Passes the addresses of freshly mapped blocks to the services that use them, and forgets the GSP
 * one on unmapping.
 */
#include "core/services/mapped_blocks.h"

#include "core/services/shared_font/shared_font.h"

#include "core/system.h"

namespace core {

void announce_mapping(System& system, const SharedMemory& block) {
    if (block.name == "GSP") system.gsp.shared_memory_address = *block.mapped_at;
    if (block.name == "HID") {
        system.hid.shared_memory_address = *block.mapped_at;
        system.hid.shared_memory_physical = block.physical_address;
    }
    if (block.name == "SharedFont")
        relocate_shared_font(system.memory, *block.mapped_at, block.physical_address, block.size);
}

void announce_unmapping(System& system, u32 address, u32 size) {
    u32& gsp_page = system.gsp.shared_memory_address;
    // The unsigned difference checks both ends: an address below the range wraps to a large number
    // and is kept.
    if (gsp_page - address < size) gsp_page = 0;
}

} // namespace core
