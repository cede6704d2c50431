/*
 * Keeps a chat connection to a relay alive and mirrors what it says into the shared chat state.
 * `chat_overlay_client` repeats `attempt`, which connects, subscribes and, once accepted, stays in
 * `converse` until the connection ends. That loop sends from the outbox, reads lines and hands
 * them to `take_line`. The shared state is changed only under its guard, while the replayed
 * history is built up privately and swapped in at once.
 */
#include "frontend/chat/client.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/socket.h"
#include "base/text.h"
#include "base/thread.h"
#include "core/room/protocol.h"

namespace frontend {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using History = std::deque<ChatMessage>;

constexpr size_t max_answer_size = 2048, max_line_size = 16384;
/// More than anybody can type, and not enough to cover the game.
constexpr size_t max_text_size = 1024;
/// How often the outbox is looked into.
constexpr Duration receive_step = 60ms;
/// Messages of the history count as this old, so that they are not shown over the game.
constexpr Duration age_of_history = 30s;

/// A connection, a line at a time.
struct Relay {
    base::Socket socket;
    Duration patience;
    /// Text that was received and not yet taken.
    std::string unread;

    bool send_line(const std::string& line) const {
        return socket.send_all(base::bytes_of(line + '\n'), base::deadline_in(patience)).ok();
    }

    base::SocketResult<void> receive(base::Deadline deadline) {
        std::array<u8, 1024> piece;
        const auto count = socket.receive_some(piece, deadline);
        TRY(count);
        unread.append(piece.begin(), piece.begin() + *count);
        return {};
    }

    /// Gives the next line, well-formed and trimmed.
    std::optional<std::string> take_line() {
        const size_t end = unread.find('\n');
        if (end == unread.npos) return std::nullopt;
        // Decoding waits for the whole line, so a character that was split between two reads is
        // complete by now.
        const std::string line = base::lossy_utf8(std::string_view(unread).substr(0, end));
        unread.erase(0, end + 1);
        return std::string(base::trim(line));
    }

    /// Gives an empty text when no answer comes.
    std::string wait_for_answer() {
        // One deadline covers the whole answer, so a relay that sends it in small pieces gets no
        // extra time. Lines that arrive together with the answer stay in `unread` for `converse`.
        const base::Deadline deadline = base::deadline_in(patience);
        while (unread.size() <= max_answer_size && receive(deadline))
            if (auto line = take_line()) return *line;
        return "";
    }
};

std::optional<std::string_view> after(std::string_view prefix, std::string_view line) {
    return line.starts_with(prefix) ? std::optional(line.substr(prefix.size())) : std::nullopt;
}

// Cuts three fields at single blanks and leaves the rest, blanks included, as the text: "12:30
// pong ann hi all" gives the time "12:30", the game "pong", the nickname "ann" and the text "hi
// all". With fewer than three blanks there is no message.
std::optional<ChatMessage> parse_message(std::string_view fields, std::string_view own_nickname) {
    ChatMessage message{.received = Clock::now()};
    for (std::string* field : {&message.time, &message.game, &message.nick}) {
        const size_t blank = fields.find(' ');
        if (blank == fields.npos) return std::nullopt;
        *field = core::printable(fields.substr(0, blank));
        fields.remove_prefix(blank + 1);
    }
    message.text = core::printable(fields, max_text_size);
    message.mine = base::equal_ignoring_ascii_case(message.nick, own_nickname);
    return message;
}

void append(History& history, ChatMessage message) {
    if (history.size() >= max_chat_history) history.pop_front();
    history.push_back(std::move(message));
}

// Holds references only, so everything it is built from must outlive it. It belongs to the
// client's thread, which is why `replayed` needs no guard.
struct Client {
    const ChatIdentity& identity;
    base::Guarded<ChatShared>& shared;
    const base::Channel<std::string>& outbox;
    const std::stop_token& stop;
    const ChatTimes& times;
    /// The history that the relay replays, while it does so. It then takes the place of ours.
    std::optional<History> replayed;

    void set_status(ChatStatus status, u64 users = 0) {
        // What was typed without a connection would be out of place by the time there is one.
        while (outbox.poll()) {
        }
        shared.with([&](ChatShared& chat) {
            chat.status = status;
            chat.users = users;
        });
    }

    void end_history() {
        if (!replayed) return;
        // Replaces the history instead of adding to it, or each new connection would show the old
        // messages twice.
        shared.with([&](ChatShared& chat) { chat.history = std::move(*replayed); });
        replayed.reset();
    }

    void take_message(ChatMessage message) {
        // Replayed messages don't count as unread, since they may have been seen before the
        // connection was lost.
        if (replayed) {
            message.received -= age_of_history;
            return append(*replayed, std::move(message));
        }
        shared.with([&](ChatShared& chat) {
            if (!message.mine && chat.unread < UINT64_MAX) ++chat.unread;
            append(chat.history, std::move(message));
        });
    }

    // Other lines, such as PONG, are ignored here; their arrival alone has already shown that the
    // relay is alive. A USERS line without a valid number leaves the old count.
    void take_line(std::string_view line) {
        if (line == "HIST_END") {
            end_history();
        } else if (const auto count = after("USERS ", line)) {
            if (const auto users = base::parse_integer<u64>(base::trim(*count)))
                shared.with([&](ChatShared& chat) { chat.users = *users; });
        } else if (const auto fields = after("MSG ", line)) {
            if (auto message = parse_message(*fields, identity.nickname)) take_message(std::move(*message));
        }
    }

    /// Talks to the relay until the connection is lost.
    void converse(Relay& relay) {
        const Instant subscribed = Clock::now();
        Instant last_ping = subscribed, last_heard = subscribed;
        replayed.emplace();
        while (!stop.stop_requested()) {
            while (const auto line = relay.take_line()) take_line(*line);
            const Instant now = Clock::now();
            // Does nothing if HIST_END has come already. Messages that arrive after this are
            // treated as live ones.
            if (now - subscribed >= times.history) end_history();

            while (const auto text = outbox.poll())
                if (!relay.send_line(fmt::format("SAY {}", *text))) return;
            if (now - last_ping >= times.ping_interval) {
                last_ping = now;
                if (!relay.send_line("PING")) return;
            }

            // This wait also paces the loop, so a timeout is normal and ends the connection only
            // after a long silence. With the default times, pings go out after 25 and 50 seconds,
            // and if nothing at all comes back the relay is given up after 65.
            if (const auto received = relay.receive(base::deadline_in(receive_step)))
                last_heard = Clock::now();
            else if (received.error().kind != base::SocketError::Kind::timed_out ||
                     now - last_heard >= times.max_silence)
                return;
            // Keeps a line that never ends from taking more and more memory. Whole lines were
            // taken at the top of the loop, so this much text means one that is far too long.
            if (relay.unread.size() > max_line_size) relay.unread.clear();
        }
    }

    std::optional<Relay> connect() const {
        const auto addresses = base::resolve_address(identity.relay);
        if (!addresses) return std::nullopt;
        auto socket = base::Socket::connect(*addresses, base::deadline_in(times.patience), stop);
        if (!socket) return std::nullopt;
        return Relay{std::move(*socket), times.patience};
    }

    struct Outcome {
        ChatStatus status;
        /// The time until the next attempt.
        Duration pause;
    };

    /// One connection, from its start to its end.
    Outcome attempt() {
        // An outdated relay stays marked as such during the next attempt, so the status doesn't
        // flicker between the two.
        shared.with([](ChatShared& chat) {
            if (chat.status != ChatStatus::Outdated) chat.status = ChatStatus::Connecting;
        });
        std::optional<Relay> relay = connect();
        if (!relay) return {ChatStatus::Offline, times.after_failure};
        // Stopping shuts the socket down, so that a wait on the relay needn't run to its deadline.
        // Declared after `relay`, the callback is destroyed first and can't reach a socket that is
        // gone.
        const std::stop_callback hang_up(stop, [&] { relay->socket.shut_down(); });
        if (!relay->send_line(fmt::format("CHAT_SUB {} {}", identity.nickname, identity.game)))
            return {ChatStatus::Offline, times.after_loss};

        const std::string answer = relay->wait_for_answer();
        if (const auto count = after("OK ", answer)) {
            // Without a readable number, at least this user is counted.
            set_status(ChatStatus::Online, base::parse_integer<u64>(base::trim(*count)).value_or(1));
            converse(*relay);
            return {ChatStatus::Offline, times.after_loss};
        }
        if (answer.find("UNKNOWN_CMD") != answer.npos) return {ChatStatus::Outdated, times.after_outdated};
        return {ChatStatus::Offline, times.after_failure};
    }
};

} // namespace

void chat_overlay_client(const ChatIdentity& identity, base::Guarded<ChatShared>& shared,
                         const base::Channel<std::string>& outbox, const std::stop_token& stop,
                         const ChatTimes& times) {
    Client client{identity, shared, outbox, stop, times};
    while (!stop.stop_requested()) {
        const auto [status, pause] = client.attempt();
        // Empties the outbox and sets the users to zero. Going online empties it once more, so
        // text typed during the pause is dropped too.
        client.set_status(status);
        base::rest(pause, stop);
    }
}

} // namespace frontend
