/*
 * The main thread's side of the chat: it starts the client's thread, puts typed lines into the
 * outbox, and copies the shared state for drawing. Everything both threads touch goes through the
 * guarded `shared` or the `outgoing` channel; the other fields of the overlay belong to the
 * caller's thread.
 */
#include "frontend/chat/overlay.h"

#include <algorithm>

#include "base/text.h"
#include "base/thread.h"
#include "frontend/chat/client.h"

namespace frontend {

namespace {

// Takes the last four messages first and then drops those that are too old. With messages 9, 6 and
// 3 seconds old, the last two are returned. The `min` keeps the start inside a history shorter
// than four.
std::deque<ChatMessage> recent_messages(const std::deque<ChatMessage>& history, Instant now) {
    constexpr size_t max_recent = 4;
    std::deque<ChatMessage> recent;
    std::copy_if(history.end() - std::min(history.size(), max_recent), history.end(),
                 std::back_inserter(recent),
                 [&](const ChatMessage& message) { return now - message.received < chat_message_lifetime; });
    return recent;
}

} // namespace

void start_chat(ChatOverlay& chat) {
    // The thread gets copies and no reference to `chat`; its share of the pointer keeps the state
    // alive.
    const auto body = [identity = chat.identity, shared = chat.shared, outbox = chat.outgoing](
                          std::stop_token stop) { chat_overlay_client(identity, *shared, outbox, stop); };
    if (auto thread = base::start_thread("morvek-chat", body))
        chat.client = std::move(*thread);
    else
        chat.shared->with([](ChatShared& shared) { shared.status = ChatStatus::Offline; });
}

void toggle_chat(ChatOverlay& chat) {
    chat.chat_open = !chat.chat_open;
    if (!chat.chat_open) return;
    chat.focus_request = true;
    chat.shared->with([](ChatShared& shared) { shared.unread = 0; });
}

void send_chat_input(ChatOverlay& chat) {
    // The field is emptied here, even when the line turns out to be blank.
    std::string line = std::exchange(chat.input_line, "");
    // A line break would end the message, and make a command of its rest.
    std::ranges::replace_if(
        line, [](char one) { return one == '\n' || one == '\r' || one == '\t'; }, ' ');
    // Counted in code points, so the limit never cuts through a UTF-8 sequence.
    const std::u32string characters = base::to_code_points(base::trim(line));
    if (!characters.empty()) chat.outgoing.send(base::to_utf8(characters.substr(0, max_chat_characters)));
}

std::optional<ChatShared> look_at_chat(ChatOverlay& chat, Instant now) {
    if (chat.shared->poisoned()) return std::nullopt;
    return chat.shared->with([&](ChatShared& shared) {
        // Cleared before the copy is made, so this frame already shows no unread messages.
        if (chat.chat_open) shared.unread = 0;
        return ChatShared{chat.chat_open ? shared.history : recent_messages(shared.history, now),
                          shared.users, shared.unread, shared.status};
    });
}

} // namespace frontend
