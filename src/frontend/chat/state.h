// The chat overlay's side of `App`.
#pragma once

#include "frontend/chat/identity.h"

namespace frontend {

struct ChatOverlay {
    ChatIdentity identity;
    /// The input line is open and takes the keyboard.
    bool chat_open = false;
    std::string input_line;
};

} // namespace frontend
