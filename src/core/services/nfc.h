// The tag reader, "nfc:u" and "nfc:m". It scans when asked to, and no tag ever comes in range.
#pragma once

#include <array>
#include <optional>

#include "core/ipc/ipc.h"

namespace core {

enum class NfcTagState : u32 { not_initialized, idle, scanning };

struct NfcState {
    NfcTagState state = NfcTagState::not_initialized;
    /// The first says that a tag came in range, the second that it left.
    std::optional<std::array<ObjectId, 2>> events;
};

bool nfc_handle(System& system, CommandBuffer request, u32 header);

} // namespace core
