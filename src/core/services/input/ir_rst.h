// The service of the built-in C-stick and of ZL and ZR, "ir:rst": a ring in shared memory, written at a
// period that the title chooses.
#pragma once

#include <optional>

#include "core/ipc/ipc.h"
#include "core/kernel/page_pool.h"
#include "core/services/input/input_ring.h"

namespace core {

struct IrRstState {
    /// These two are made together.
    std::optional<ServiceBlock> shared_memory;
    std::optional<ObjectId> update_event;
    /// In cycles; set while the service is initialised.
    std::optional<u64> update_period;
    u64 next_update = 0;
    /// The entry that is written next.
    u32 ring_index = 0;
    u32 last_buttons = 0;
    RingTicks ring_ticks;
};

bool ir_rst_handle(System& system, CommandBuffer request, u32 header);

/// Every service period; writes one entry at most.
void ir_rst_periodic(System& system);

} // namespace core
