// The infrared port, "ir:USER". A Circle Pad Pro is always in reach: it answers the title's requests and
// sends the C-stick, ZL and ZR as packets into a ring in the title's own memory block.
#pragma once

#include <array>
#include <optional>

#include "core/ipc/ipc.h"

namespace core {

struct IrReceiveBuffer {
    /// In bytes: the slots, and behind them the packets' data.
    u32 size = 0;
    u32 capacity = 0;
    /// The slots of the oldest packet and of the next one to come.
    u32 first = 0;
    u32 next = 0;
    u32 count = 0;
};

struct IrUserState {
    /// Holds a reference: if the title closed its handle, the reports would go to whichever block got the id.
    std::optional<ObjectId> shared_memory;
    /// Receive, send, connection status.
    std::optional<std::array<ObjectId, 3>> events;
    /// Only a title that shares its receive buffer can be connected.
    std::optional<IrReceiveBuffer> receive_buffer;
    bool connected = false;
    /// In cycles; set while the title wants reports.
    std::optional<u64> report_period;
    u64 next_report = 0;
};

bool ir_user_handle(System& system, CommandBuffer request, u32 header);

/// Every service period; sends one report at most.
void ir_user_periodic(System& system);

} // namespace core
