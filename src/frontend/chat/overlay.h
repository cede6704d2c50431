// What the main thread does with the chat. Nothing here waits for the network.
#pragma once

#include <optional>

#include "frontend/chat/state.h"

namespace frontend {

inline constexpr size_t max_chat_characters = 180;

/// How long a message stands over the game while the panel is closed.
inline constexpr std::chrono::duration<f32> chat_message_lifetime{7};

/// Starts the client for `chat.identity`. Without a thread for it, the chat stays offline.
void start_chat(ChatOverlay& chat);

void toggle_chat(ChatOverlay& chat);

/// Empties the input line, and sends it unless it is blank.
void send_chat_input(ChatOverlay& chat);

/// A copy for one frame. While the panel is open it has the whole history, which thereby counts as read; else
/// the few newest messages that are still to be shown. Nothing after the client has failed under the lock.
std::optional<ChatShared> look_at_chat(ChatOverlay& chat, Instant now);

} // namespace frontend
