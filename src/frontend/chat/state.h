// The chat overlay's side of `App`. The client's thread (`client.h`) shares only `ChatShared` and the outbox
// with the main thread.
#pragma once

#include <deque>
#include <memory>
#include <thread>

#include "base/channel.h"
#include "base/guarded.h"
#include "base/types.h"
#include "frontend/chat/identity.h"
#include "frontend/host_clock.h"

namespace frontend {

/// `Outdated` is a relay too old to know the subscription.
enum class ChatStatus : u8 { Connecting, Online, Outdated, Offline };

/// Its texts are well-formed, and free of control characters.
struct ChatMessage {
    std::string time, game, nick, text;
    Instant received;
    bool mine = false;
};

inline constexpr size_t max_chat_history = 80;

struct ChatShared {
    /// Oldest first.
    std::deque<ChatMessage> history;
    /// 0 while not connected.
    u64 users = 0;
    /// Other people's messages since the panel was last open.
    u64 unread = 0;
    ChatStatus status = ChatStatus::Connecting;
};

struct ChatOverlay {
    ChatIdentity identity;
    /// The panel is shown and takes the keyboard.
    bool chat_open = false;
    /// The panel's field gets the keyboard in the next frame.
    bool focus_request = false;
    std::string input_line;

    std::shared_ptr<base::Guarded<ChatShared>> shared = std::make_shared<base::Guarded<ChatShared>>();
    base::Channel<std::string> outgoing;
    std::jthread client;
};

} // namespace frontend
