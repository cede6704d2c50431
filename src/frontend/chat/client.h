// The chat's client: one TCP connection to a relay, made again whenever it is lost. It tells of failures
// through `ChatShared::status` alone. The protocol is lines of UTF-8:
//
//   to the relay                 from the relay
//   CHAT_SUB nickname game       OK users, or a line with UNKNOWN_CMD; then the history, and HIST_END
//   SAY text                     MSG time game nickname text
//   PING                         PONG
//                                USERS count
#pragma once

#include <stop_token>

#include "frontend/chat/state.h"

namespace frontend {

struct ChatTimes {
    /// How long connecting may take, and each write, and the answer to the subscription.
    Duration patience = std::chrono::seconds(3);
    /// A history without an end mark ends after this.
    Duration history = std::chrono::milliseconds(450);
    Duration ping_interval = std::chrono::seconds(25);
    /// A relay that says nothing for so long is gone.
    Duration max_silence = std::chrono::seconds(65);

    // The time until the next attempt.
    Duration after_loss = std::chrono::seconds(3);
    Duration after_failure = std::chrono::seconds(4);
    Duration after_outdated = std::chrono::seconds(15);
};

/// A thread's body, which ends when it is asked to. What is put into the outbox while the client is not
/// online is never sent.
void chat_overlay_client(const ChatIdentity& identity, base::Guarded<ChatShared>& shared,
                         const base::Channel<std::string>& outbox, const std::stop_token& stop,
                         const ChatTimes& times = {});

} // namespace frontend
