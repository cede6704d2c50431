/*
 * Divides FCRAM into areas and translates between physical addresses and host pointers. The
 * constructor sizes the buffers, then lays the application, system and base areas end to end. Both
 * directions of translation search the same list of windows, so one undoes the other.
 */
#include "memory/physical.h"

#include <algorithm>
#include <cstdint>
#include <utility>

namespace memory {

namespace {

constexpr u32 max_system_area_size = 32u << 20;
/// Thread storage and the services' blocks come from the base area, so it is served before the system area.
constexpr u32 min_base_area_size = 16u << 20;

struct Window {
    u32 base;
    std::span<const u8> bytes;
};

std::array<Window, 4> windows_of(const PhysicalMemory& physical) {
    return {{
        {vram_base, physical.vram.span()},
        {dsp_ram_base, physical.dsp_ram.span()},
        {axi_wram_base, physical.axi_wram.span()},
        {fcram_base, physical.fcram.span()},
    }};
}

} // namespace

PhysicalMemory::PhysicalMemory(u8 model, u32 application_size)
    : fcram(model == 0 ? first_model_fcram_size : 2 * first_model_fcram_size), vram(vram_size),
      dsp_ram(dsp_ram_size), axi_wram(axi_wram_size), fcram_pages(fcram.size() / page_size) {
    const u32 total = static_cast<u32>(fcram.size());
    const u32 application = std::min(application_size, total);
    const u32 rest = total - application;
    // The base area's minimum is set aside first, and the system area gets what is left up to its
    // cap. Of 128 MiB with 96 for the application, 32 remain, so system and base get 16 each; with
    // 64, they get 32 each.
    const u32 system = std::min(rest - std::min(rest, min_base_area_size), max_system_area_size);

    application_area = {0, application / page_size};
    system_area = {application_area.page_count, system / page_size};
    const u32 first_base_page = system_area.first_page + system_area.page_count;
    base_area = {first_base_page, total / page_size - first_base_page};
}

const u8* PhysicalMemory::host_pointer(u32 address, u64 length) const {
    for (const Window& window : windows_of(*this)) {
        // An address below the window wraps to a huge offset and fails the test.
        const u64 offset = u64{address} - window.base;
        if (offset < window.bytes.size()) {
            // Windows may adjoin in physical addresses but not on the host, so a range that
            // crosses into the next one gives null.
            return length <= window.bytes.size() - offset ? window.bytes.data() + offset : nullptr;
        }
    }
    return nullptr;
}

u8* PhysicalMemory::host_pointer(u32 address, u64 length) {
    return const_cast<u8*>(std::as_const(*this).host_pointer(address, length));
}

u32 PhysicalMemory::physical_of(const u8* pointer) const {
    for (const Window& window : windows_of(*this)) {
        // Compared as integers, since C++ defines no difference between pointers into separate
        // buffers.
        const auto offset =
            reinterpret_cast<std::uintptr_t>(pointer) - reinterpret_cast<std::uintptr_t>(window.bytes.data());
        if (offset < window.bytes.size()) {
            return window.base + static_cast<u32>(offset);
        }
    }
    return no_physical_address;
}

} // namespace memory
