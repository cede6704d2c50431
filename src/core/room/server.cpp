/*
 * Accepts connections and runs each on a thread of its own, which reads the greeting, has `admit`
 * check it and enter the member in the roster, and then acts on each message until the connection
 * ends. The roster is reached through `with_roster`, which lets its caller append frames to
 * outboxes under the lock and flushes them after it. Shutting a socket down is how one thread
 * makes another, blocked on it, return. The accepting thread also removes the connections that
 * have finished.
 */
#include "core/room/server.h"

#include <algorithm>
#include <list>

#include "base/bytes.h"
#include "base/guarded.h"
#include "base/sha.h"
#include "base/thread.h"
#include "core/room/log.h"

namespace core {
namespace {

using namespace std::chrono_literals;

// Whoever opens the room takes a place too, so a limit of 1 would leave none for a guest.
constexpr size_t min_members = 2;
constexpr size_t max_greetings = 32;
/// After each `Playing`, all members are sent the whole list of members. So whoever floods the room with such
/// messages has to wait.
constexpr auto playing_pause = 20ms;
/// These keep the list of members, and the welcome, within what a frame holds.
constexpr size_t max_nickname_size = 128, max_text_size = 1024;

struct MemberEntry {
    Member listed;
    std::shared_ptr<Outbox> outbox;
};

struct Roster {
    /// In the order of joining.
    std::vector<MemberEntry> members;
    // May wrap at 32 bits: the low 24, which make the address, simply count on.
    u32 next_number = 1;
};

// Its thread keeps a reference to it, so it stands in a list, where it never moves while others
// come and go.
struct Connection {
    explicit Connection(base::Socket accepted) : socket(std::move(accepted)) {}

    base::Socket socket;
    /// Cleared by whoever ends the greeting first: the member's thread, or the one that needs its place.
    std::atomic<bool> greeting = true;
    std::atomic<bool> finished = false;
    // Declared last, so it is destroyed first: its destructor joins the thread while the socket
    // and the flags still exist.
    std::jthread thread;
};

} // namespace

struct RoomState {
    explicit RoomState(RoomRules room_rules) : rules(std::move(room_rules)) {}

    const RoomRules rules;
    base::Guarded<Roster> roster;
    std::atomic<bool> closing = false;
    /// Oldest first. Only the accepting thread touches the list while it runs.
    std::list<Connection> connections;
    std::jthread accepting;
};

Room::Room(std::unique_ptr<RoomState> opened, u16 port) : state(std::move(opened)), bound_port(port) {}

Room::~Room() {
    state->closing = true;
    // Asks the accepting thread to stop and joins it. Only then may this thread walk the list.
    state->accepting = {};
    // Cuts all connections before the first join below. Members are read without a deadline, so a
    // join without this could wait forever.
    for (const Connection& connection : state->connections) connection.socket.shut_down();
    state->connections.clear();
}

namespace {

void room_broadcast_members(const Roster& roster) {
    from_room::Members list;
    for (const MemberEntry& member : roster.members) list.members.push_back(member.listed);
    const auto frame = make_frame(std::move(list));
    if (!frame) return room_logger.warn("the list of members cannot be sent, {}", frame.error());
    for (const MemberEntry& member : roster.members) member.outbox->append_latest(*frame);
}

/// Under the lock, frames are only put in order. They are written without it, by as many threads as send.
void with_roster(RoomState& room, auto append_frames) {
    // Collected after the change, so a newcomer's outbox is among them. The shared pointers keep
    // each outbox alive for the flush, even if its member leaves meanwhile.
    const auto outboxes = room.roster.with([&](Roster& roster) {
        append_frames(roster);
        std::vector<std::shared_ptr<Outbox>> all;
        all.reserve(roster.members.size());
        for (const MemberEntry& member : roster.members) all.push_back(member.outbox);
        return all;
    });
    for (const auto& outbox : outboxes) outbox->flush();
}

/// Compares digests, so that the time taken tells nothing of how much was right.
bool is_password(std::string_view given, std::string_view password) {
    return base::sha256(base::bytes_of(given)) == base::sha256(base::bytes_of(password));
}

// The password is checked before the places and the nicknames, so whoever lacks it does not learn
// from the answer who is in the room.
std::optional<std::string> reason_to_refuse(const RoomRules& rules, const Roster& roster,
                                            const to_room::Hello& hello) {
    const auto has_nickname = [&](const MemberEntry& member) {
        return member.listed.nickname == hello.nickname;
    };
    if (hello.version != room_protocol_version) return "the room is for another version of Morvek";
    if (!rules.password.empty() && !is_password(hello.password, rules.password))
        return "the password is wrong";
    if (roster.members.size() >= rules.most) return "the room is full";
    if (std::ranges::any_of(roster.members, has_nickname)) return std::string(from_room::nickname_taken);
    return std::nullopt;
}

/// The numbers start over after 24 bits; then 0, and those of members who are still here, are passed over.
MacAddress next_address(Roster& roster) {
    for (;;) {
        const u32 number = bits(roster.next_number++, 0, 24);
        // Number 0x010203 gives 02:4D:4B:01:02:03.
        const MacAddress mac = {0x02, 0x4D, 0x4B, u8(number >> 16), u8(number >> 8), u8(number)};
        const auto has_it = [&](const MemberEntry& member) { return member.listed.mac == mac; };
        if (number != 0 && std::ranges::none_of(roster.members, has_it)) return mac;
    }
}

// Empty if the newcomer was refused. The check and the entry happen under one lock, so two
// newcomers cannot both get the last place or the same nickname.
std::optional<MacAddress> admit(RoomState& room, const to_room::Hello& hello,
                                const std::shared_ptr<Outbox>& outbox) {
    std::optional<MacAddress> mac;
    with_roster(room, [&](Roster& roster) {
        if (const auto reason = reason_to_refuse(room.rules, roster, hello))
            return outbox->append(*make_frame(from_room::Refused{*reason}));
        mac = next_address(roster);
        // Goes into the outbox before the member is in the roster, so nothing, neither a list nor
        // a packet, can come ahead of the welcome.
        outbox->append(*make_frame(from_room::Welcome{*mac, room.rules.name}));
        roster.members.push_back({{hello.nickname, *mac}, outbox});
        room_broadcast_members(roster);
    });
    return mac;
}

void set_playing(RoomState& room, const MacAddress& mac, std::string_view text) {
    with_roster(room, [&](Roster& roster) {
        for (MemberEntry& member : roster.members)
            if (member.listed.mac == mac) member.listed.playing = cut_text(text, max_text_size);
        room_broadcast_members(roster);
    });
}

void relay(RoomState& room, const MacAddress& sender, to_room::Send& send) {
    // Has to be found out before the payload is moved into the packet.
    const bool momentary = is_momentary(send.payload);
    const auto frame = make_frame(from_room::Packet{sender, std::move(send.payload)});
    if (!frame) return;
    with_roster(room, [&](const Roster& roster) {
        // The sender does not get its own broadcast back, and a payload for an address that nobody
        // has goes nowhere.
        for (const auto& [member, outbox] : roster.members)
            if (member.mac != sender && (send.to == member.mac || send.to == broadcast_mac))
                outbox->append(*frame, momentary);
    });
}

void room_remove_member(RoomState& room, const MacAddress& mac) {
    with_roster(room, [&](Roster& roster) {
        std::erase_if(roster.members, [&](const MemberEntry& member) { return member.listed.mac == mac; });
        if (!room.closing) room_broadcast_members(roster);
    });
}

/// Returns when the connection ends, or the member says something that is no message.
void listen_to_member(RoomState& room, const base::Socket& socket, const MacAddress& mac) {
    // A member may be silent for as long as it likes; `watch_connection` finds those whose line is
    // dead.
    while (auto message = read_member_message(socket, base::no_deadline)) {
        if (room.closing) return;
        std::visit(overloaded{
                       [](to_room::Hello&) {},
                       [&](to_room::Playing& playing) {
                           set_playing(room, mac, playing.text);
                           // Sleeps without the lock, so only this member's reading is held up, to
                           // at most 50 such messages a second.
                           std::this_thread::sleep_for(playing_pause);
                       },
                       [&](to_room::Send& send) { relay(room, mac, send); },
                   },
                   *message);
    }
}

void room_member_thread(RoomState& room, Connection& connection) {
    const base::Socket& socket = connection.socket;
    const std::string peer = socket.peer_text();
    auto first = read_member_message(socket, base::deadline_in(room.rules.greeting_time));
    to_room::Hello* hello = first ? std::get_if<to_room::Hello>(&*first) : nullptr;
    // The exchange stands first so that the greeting ends even if no `Hello` came. If it was false
    // already, `limit_greetings` has taken this connection's place and is closing it.
    if (!connection.greeting.exchange(false) || !hello) return;
    hello->nickname = cut_text(hello->nickname, max_nickname_size);

    const auto outbox = std::make_shared<Outbox>(sending_through(socket), room.rules.outbox_limits);
    // Declared after the outbox, so on return it is stopped and joined while the outbox still
    // exists. If writing fails or the peer stalls, its shutdown also wakes the reader below.
    const auto writer = base::start_thread("room writer", [&](std::stop_token stop) {
        outbox->write_out(stop);
        socket.shut_down();
    });
    if (!writer) return;
    const auto mac = admit(room, *hello, outbox);
    // A refused newcomer is not in the roster, so `with_roster` did not flush its outbox. What the
    // flush cannot send, the writer still does before it is joined.
    if (!mac) return outbox->flush();

    watch_connection(socket);
    room_logger.info("{} joined the room from {}", printable(hello->nickname), peer);
    base::run_guarded([&] { listen_to_member(room, socket, *mac); });
    room_remove_member(room, *mac);
    // A writer stuck on a slow peer fails now, instead of keeping the join waiting until the peer
    // has stalled.
    socket.shut_down();
    room_logger.info("{} left the room", printable(hello->nickname));
}

/// When too many connections have not greeted the room yet, the oldest is closed, so that those which say
/// nothing cannot keep a player out.
void limit_greetings(std::list<Connection>& connections) {
    const auto greets = [](const Connection& connection) { return connection.greeting.load(); };
    // With 32 still greeting, one has to go before the next is added.
    if (std::cmp_less(std::ranges::count_if(connections, greets), max_greetings)) return;
    // One that completes its greeting meanwhile has cleared the flag itself, so it is passed over
    // for the next oldest.
    for (Connection& connection : connections)
        if (connection.greeting.exchange(false)) return connection.socket.shut_down();
}

void start_member_thread(RoomState& room, base::Socket socket) {
    limit_greetings(room.connections);
    Connection& connection = room.connections.emplace_back(std::move(socket));
    auto thread = base::start_thread("room member", [&room, &connection](std::stop_token) {
        base::run_guarded([&] { room_member_thread(room, connection); });
        connection.socket.shut_down();
        // Comes last, since the accepting thread may then erase the connection. That joins this
        // thread, which has nothing left to do.
        connection.finished = true;
    });
    if (thread)
        connection.thread = std::move(*thread);
    else
        room.connections.pop_back();
}

void room_accept_thread(RoomState& room, const base::Listener& listener, const std::stop_token& stop) {
    using Kind = base::SocketError::Kind;
    while (!stop.stop_requested()) {
        // Returns after a second at the latest, so finished connections are removed even when
        // nobody new comes. A timeout just leads to the next round.
        auto socket = listener.accept(base::deadline_in(1s), stop);
        room.connections.remove_if([](const Connection& connection) { return connection.finished.load(); });
        if (socket)
            start_member_thread(room, std::move(*socket));
        else if (socket.error().kind == Kind::passing)
            std::this_thread::sleep_for(50ms);
        else if (socket.error().kind == Kind::broken)
            return room_logger.warn("the room stopped taking members, {}", socket.error().message);
    }
}

} // namespace

base::Result<std::unique_ptr<Room>> room_open(u16 port, RoomRules rules) {
    const auto listener = base::Listener::open(fmt::format("{}:{}", rules.interface_address, port));
    TRY(listener);
    rules.name = cut_text(rules.name, max_text_size);
    rules.most = std::max(rules.most, min_members);

    auto state = std::make_unique<RoomState>(std::move(rules));
    // The state is on the heap, so this reference still holds once the pointer has moved into the
    // `Room`.
    auto thread = base::start_thread("room", [&room = *state, listener = *listener](std::stop_token stop) {
        room_accept_thread(room, listener, stop);
    });
    TRY(thread);
    state->accepting = std::move(*thread);
    room_logger.info("room {} open on port {}", printable(state->rules.name), listener->port());
    return std::make_unique<Room>(std::move(state), listener->port());
}

} // namespace core
