/*
 * Finds the newer of the two shared regions by their frame counters, and converts numbers between
 * the sound processor's order of halves and the host's.
 */
#include "core/services/dsp/dsp_memory.h"

#include <bit>
#include <cmath>

#include "base/log/log.h"
#include "memory/memory.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::dsp_voices"};

// Gives 1 when the counters are equal. With 0xFFFF and 0 the plain comparison would choose the
// first, though the second has just wrapped, hence the special cases.
u32 newer_of(u16 first, u16 second) {
    // 0xFFFF is the older one when its neighbour has wrapped around.
    if (first == 0xFFFF && second != 0xFFFE) return 1;
    if (second == 0xFFFF && first != 0xFFFE) return 0;
    return first <= second ? 1 : 0;
}

} // namespace

DspRegion pick_dsp_region(memory::Memory& memory) {
    const u16 first = bus_read16(memory, DspRegion{0}.at(dsp_word::frame_counter));
    const u16 second = bus_read16(memory, DspRegion{1}.at(dsp_word::frame_counter));
    const DspRegion region{newer_of(first, second)};
    logger.trace("dsp: tick, frame counters {} / {}, reading region {}", first, second, region.number);
    return region;
}

u32 read_dsp_u32(memory::Memory& memory, u32 address) {
    // Swaps the halves: 0x56781234 as read becomes 0x12345678.
    return std::rotl(bus_read32(memory, address), 16);
}

void write_dsp_u32(memory::Memory& memory, u32 address, u32 value) {
    bus_write32(memory, address, std::rotl(value, 16));
}

f32 read_dsp_gain(memory::Memory& memory, u32 address) {
    const auto gain = std::bit_cast<f32>(bus_read32(memory, address));
    return std::isfinite(gain) ? gain : 0;
}

} // namespace core
