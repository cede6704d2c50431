// The service for messages between consoles that pass each other, "cecd:u" and "cecd:s". Nobody ever passes.
#pragma once

#include <array>
#include <optional>

#include "core/ipc/ipc.h"

namespace core {

/// What every command on a title's message boxes answers, as on a console whose user has never opened one.
inline constexpr ResultCode no_such_message_box{0xC8810BEF};

enum class CecdActivity : u32 { started, stopped };

struct CecdState {
    /// Only stored: either way the service is idle.
    CecdActivity state = CecdActivity::started;
    /// The first says that there is news, the second that the state has changed.
    std::optional<std::array<ObjectId, 2>> events;
};

bool cecd_handle(System& system, CommandBuffer request, u32 header);

} // namespace core
