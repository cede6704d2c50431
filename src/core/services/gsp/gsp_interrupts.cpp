// What goes out through the page that gsp::Gpu shares with the title: a queue of interrupts for each slot.
#include "core/kernel/shared_block.h"
#include "core/services/gsp/gsp.h"

#include "core/system.h"

namespace core {

namespace {

constexpr u32 queue_size = 0x40;

/// Byte offsets in a queue.
enum : u32 { oldest = 0, count = 1, missed = 2, ring = 12 };

constexpr u32 capacity = queue_size - ring;

} // namespace

void signal_gsp_interrupt(System& system, GspInterrupt interrupt) {
    if (system.gsp.shared_memory_address == 0) return;
    memory::Memory& memory = system.memory;
    const u32 queue = system.gsp.shared_memory_address + queue_size * system.gsp.thread_slot;
    const u8 first = bus_read8(memory, queue + oldest), pending = bus_read8(memory, queue + count);
    if (pending >= capacity) return bus_write8(memory, queue + missed, 1);

    bus_write8(memory, queue + ring + (first + pending) % capacity, static_cast<u8>(interrupt));
    bus_write8(memory, queue + count, pending + 1);
    if (system.gsp.relay_event) system.kernel.signal_event(*system.gsp.relay_event);
}

void drop_gsp_interrupts(System& system) {
    const auto* page = system.kernel.objects.get<SharedMemory>(system.gsp.shared_memory.value());
    const std::array<u8, ring> empty{};
    if (page) write_block(system.memory, *page, queue_size * system.gsp.thread_slot, empty);
}

} // namespace core
