// The background download service, "boss:U" and "boss:P". It keeps the list of the title's tasks and runs
// none.
#pragma once

#include <optional>
#include <vector>

#include "core/ipc/ipc.h"

namespace core {

struct BossState {
    u8 optout_flag = 0;
    std::optional<ObjectId> task_finish_event;
    /// Whether the title has asked to receive something at once. A loaded state forgets it.
    bool received_in_vain = false;
    /// In order of registration, each once.
    std::vector<u64> task_ids;
};

bool boss_handle(System& system, CommandBuffer request, u32 header);

} // namespace core
