// The configuration page and the shared page as a title finds them at its start.
#include "base/bytes.h"
#include "core/loader/loader.h"

#include "core/system.h"

namespace core {

namespace {

// The high byte is the major version and the low byte the minor one: 0x34 is 52.
constexpr u16 kernel_version = 0x0234; // 2.52
constexpr u32 system_core_version = 2;
constexpr u32 system_build = 0xF297;

// The width of each store follows from the value's type, so changing the type of a constant or
// field here would also change how many bytes of the page are written.
void write_config_page(u8* page, const System& system, MemoryMode mode) {
    constexpr u16 environment = 0x0101;
    const memory::PhysicalMemory& physical = system.memory.physical;
    base::store(page + 0x02, kernel_version);
    base::store(page + 0x10, system_core_version);
    base::store(page + 0x14, environment);
    base::store(page + 0x18, system_build);
    base::store(page + 0x30, mode.number);
    base::store(page + 0x40, mode.application_size);
    // The page counts are turned into bytes, and the explicit type keeps the field at four bytes.
    base::store<u32>(page + 0x44, physical.system_area.page_count * memory::page_size);
    base::store<u32>(page + 0x48, physical.base_area.page_count * memory::page_size);

    // The versions stand there twice.
    base::store(page + 0x62, kernel_version);
    base::store(page + 0x64, system_core_version);
    base::store(page + 0x68, system_build);
}

void write_shared_page(u8* page, const System& system) {
    constexpr u8 hardware_kind = 1;
    constexpr u64 network_state = 0x020301000007F440;
    constexpr u8 power_state = 0x15;
    base::store(page + 0x04, hardware_kind);
    base::store<u8>(page + 0x05, system.config.new3ds ? 2 : 1);
    // Both clock records get the same time and tick rate, so a title finds a valid one whichever
    // it reads.
    for (u8* clock_record : {page + 0x20, page + 0x40}) {
        base::store<u64>(clock_record, system.clocks.clock_base_ms);
        base::store<u64>(clock_record + 0x10, cycles_per_second);
    }
    base::store(page + 0x60, network_state);
    base::store(page + 0x85, power_state);
}

} // namespace

// Prepares the two pages through host memory, then maps them for the title together with VRAM and
// DSP memory. The shared page has to follow the configuration page directly, since one pointer
// covers both.
void init_config_and_shared_page(System& system, MemoryMode mode) {
    memory::Memory& memory = system.memory;
    u8* const pages = memory.physical.host_pointer(config_page_address, 2 * memory::page_size);
    // Clearing comes first: fields that the writers don't set must read as zero, and a later fill
    // would wipe theirs.
    std::fill_n(pages, 2 * memory::page_size, u8{0});
    write_config_page(pages, system, mode);
    write_shared_page(pages + memory::page_size, system);
    write_3d_slider(system);

    // Virtual and physical addresses are the same here. The title may only read these pages; the
    // emulator writes them through host pointers.
    for (const u32 address : {config_page_address, shared_page_address})
        memory.map_physical(address, address, memory::page_size, memory::permission::read,
                            memory::MemoryState::Static);
    memory.map_physical(memory::vram_virtual_base, memory::vram_base, memory::vram_size,
                        memory::permission::read_write, memory::MemoryState::Static);
    memory.map_physical(memory::dsp_ram_base, memory::dsp_ram_base, memory::dsp_ram_size,
                        memory::permission::read_write, memory::MemoryState::Static);
}

void write_3d_slider(System& system) {
    constexpr u8 led_off = 0;
    u8* const page = system.memory.physical.host_pointer(shared_page_address, memory::page_size);
    base::store<f32>(page + 0x80, std::clamp(system.config.depth_3d, 0.0f, 1.0f));
    base::store(page + 0x84, led_off);
}

} // namespace core
