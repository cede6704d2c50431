/*
 * Joins a room over a socket, then passes messages between the callers and two threads.
 * `room_connect` finishes the greeting before it starts the threads, so that until then it alone
 * reads and writes. What the room says goes through `RoomClient::hear` into a locked inbox, which
 * `link_drain` empties; what a member says is framed and put into the outbox, which the sending
 * thread writes out. Shutting down the socket ends both threads, while the RoomClient lives on for
 * as long as a link holds it.
 */
#include "core/room/client.h"

#include <algorithm>

#include "base/thread.h"
#include "core/room/log.h"

namespace core {
namespace {

constexpr std::chrono::seconds connecting_time{5};

base::Result<base::Socket> reach(std::string_view address, const std::stop_token& stop) {
    const auto addresses = base::resolve_address(address);
    if (!addresses) return base::fail("{} is not an address, {}", address, addresses.error());
    if (addresses->empty()) return base::fail("{} is not an address", address);
    auto socket = base::Socket::connect(*addresses, base::deadline_in(connecting_time), stop);
    if (!socket) return base::fail("could not reach {}, {}", address, socket.error().message);
    return std::move(*socket);
}

base::Result<void> write_member_message(const base::Socket& socket, const MemberMessage& message) {
    const auto frame = make_frame(message);
    TRY(frame);
    if (const auto sent = socket.send_all(**frame, base::deadline_in(greeting_time)); !sent)
        return base::Error{sent.error().message};
    return {};
}

base::Result<from_room::Welcome> greet(const base::Socket& socket, const to_room::Hello& hello,
                                       const std::stop_token& stop) {
    // A stop request shuts down the socket from the requesting thread, so a blocked write or read
    // below fails at once instead of waiting for its deadline. The callback is removed on return,
    // and a later request no longer touches the connection.
    const std::stop_callback give_up(stop, [&] { socket.shut_down(); });
    if (const auto greeted = write_member_message(socket, hello); !greeted)
        return base::fail("could not greet the room, {}", greeted.error());

    auto answer = read_room_message(socket, base::deadline_in(greeting_time));
    if (!answer) return base::fail("the room did not answer, {}", answer.error());
    if (auto* welcome = std::get_if<from_room::Welcome>(&*answer)) return std::move(*welcome);
    if (const auto* refused = std::get_if<from_room::Refused>(&*answer))
        return base::fail("the room turned you away, {}", printable(refused->reason));
    return base::fail("the room answered something else");
}

/// When either thread ends, it closes the connection, and that ends the other thread.
base::Result<void> start_threads(RoomConnection& connection) {
    // The threads go on after this function returns and use these two objects inside the
    // connection. So the connection must stay where it is in memory, and its threads must remain
    // its last members, which are destroyed, and thereby joined, first.
    RoomClient& client = *connection.client;
    const base::Socket& socket = connection.socket;
    auto sending = base::start_thread("room sending", [&](std::stop_token stop) {
        base::run_guarded([&] { client.outbox.write_out(stop); });
        socket.shut_down();
    });
    TRY(sending);
    // Stored before the next thread is started: if that fails, `room_connect` drops the
    // connection, whose destructor shuts down the socket and then joins this thread.
    connection.sending = std::move(*sending);

    auto receiving = base::start_thread("room receiving", [&](std::stop_token stop) {
        base::run_guarded([&] {
            while (auto message = read_room_message(socket, base::no_deadline)) {
                if (stop.stop_requested()) return;
                client.hear(std::move(*message));
            }
        });
        client.connected = false;
        socket.shut_down();
        room_logger.info("left the room");
    });
    TRY(receiving);
    connection.receiving = std::move(*receiving);
    return {};
}

void make_room(std::deque<RoomPacket>& incoming) {
    // Without a momentary packet the oldest of all goes, so one place always comes free. The queue
    // must not be empty.
    const auto first = std::ranges::find_if(incoming, is_momentary, &RoomPacket::payload);
    incoming.erase(first == incoming.end() ? incoming.begin() : first);
}

} // namespace

bool Allowance::take(std::chrono::steady_clock::time_point now) {
    // Time refills the allowance, 5 packets for 5 milliseconds, up to the cap. `since` moves on
    // even when the packet is refused, and the fraction gained is kept, so no time is lost or
    // counted twice. The first call sees a huge elapsed time, which the cap absorbs.
    const std::chrono::duration<f64> elapsed = now - std::exchange(since, now);
    packets = std::min(packets + elapsed.count() * packets_a_second, most);
    if (packets < 1) return false;
    --packets;
    return true;
}

void TransferPace::next_step(bool line_is_full, std::chrono::steady_clock::time_point now) {
    constexpr std::chrono::milliseconds patience{150};
    // At 200 steps a second, the first growth doubles the pace in about 70 steps, a third of a
    // second. Once a limit has been met, doubling takes about 700 steps.
    constexpr f64 first_growth = 1.01, growth = 1.001;
    constexpr f64 slowest = 0x80, fastest = 0x40000, least_reserve = 0x1000;
    // A line that has been full for less than `patience` changes nothing: what is left of
    // `allowed` may still be sent.
    if (!line_is_full) {
        free_at = now;
        has_slowed_down = false;
        bytes_a_step = std::min(bytes_a_step * (has_met_limit ? growth : first_growth), fastest);
        // Unspent bytes add up to two steps' worth at most, or to 0x2000 when a step is smaller
        // than the reserve.
        allowed = std::min(allowed + bytes_a_step, 2 * std::max(bytes_a_step, least_reserve));
    } else if (!has_slowed_down && now - free_at >= patience) {
        // The first time it has gone far beyond what the line carries.
        bytes_a_step = std::max(bytes_a_step / (has_met_limit ? 2 : 4), slowest);
        // What was saved up is forfeited too, and nothing is added until the line has room again.
        allowed = 0;
        // Allows one cut for each time the line fills up. A pace of 0x4000 drops to 0x1000 the
        // first time, but to 0x2000 on later occasions.
        has_met_limit = has_slowed_down = true;
    }
}

bool RoomArrivals::has_left(const MacAddress& station) const {
    // Without a list nobody counts as gone.
    return members && std::ranges::find(*members, station, &Member::mac) == members->end();
}

void RoomClient::hear(RoomMessage message) {
    inbox.with([&](Inbox& box) {
        std::visit(overloaded{
                       [](from_room::Welcome&) {},
                       [](from_room::Refused&) {},
                       [&](from_room::Members& list) {
                           // A new list replaces the old one and is never changed, so whoever took
                           // the earlier pointer can go on reading it without the lock.
                           box.members = std::make_shared<const std::vector<Member>>(std::move(list.members));
                       },
                       [&](RoomPacket& packet) {
                           if (box.incoming.size() >= max_incoming) make_room(box.incoming);
                           box.incoming.push_back(std::move(packet));
                       },
                   },
                   message);
        has_news = true;
    });
}

RoomConnection::~RoomConnection() {
    // Links may outlive the connection, and learn from this that it is gone.
    client->connected = false;
    // The members' destructors join the threads, and the receiving one waits without a deadline.
    // The shutdown has to come first to end that wait.
    socket.shut_down();
}

base::Result<std::unique_ptr<RoomConnection>> room_connect(std::string_view address, std::string nickname,
                                                           std::string password,
                                                           const std::stop_token& stop) {
    const auto socket = reach(address, stop);
    TRY(socket);
    // The nickname is copied, since the log line below still needs it.
    auto welcome = greet(*socket, {.nickname = nickname, .password = std::move(password)}, stop);
    TRY(welcome);
    watch_connection(*socket);

    auto connection = std::make_unique<RoomConnection>(
        *socket, std::make_shared<RoomClient>(std::move(*welcome), sending_through(*socket)));
    TRY(start_threads(*connection));
    room_logger.info("joined the room {} as {}", printable(connection->client->room_name), nickname);
    return connection;
}

std::vector<Member> room_members(const RoomConnection& connection) {
    // Only the pointer is copied under the lock; the list itself is copied after it is released.
    const auto members =
        connection.client->inbox.with([](const RoomClient::Inbox& box) { return box.members; });
    return members ? *members : std::vector<Member>{};
}

void room_set_playing(const RoomConnection& connection, std::string text) {
    Outbox& outbox = connection.client->outbox;
    if (const auto frame = make_frame(to_room::Playing{std::move(text)})) outbox.append_latest(*frame);
    outbox.flush();
}

RoomLink room_link(const RoomConnection& connection) {
    // The list of members stays, so that a later drain can still deliver it.
    connection.client->inbox.with([](RoomClient::Inbox& box) { box.incoming.clear(); });
    return {connection.client};
}

bool is_live(const std::optional<RoomLink>& link) {
    return link && link->client->connected;
}

void link_send(const RoomLink& link, const MacAddress& to, std::vector<u8> payload) {
    Outbox& outbox = link.client->outbox;
    // Asked before the payload is moved into the message.
    const bool momentary = is_momentary(payload);
    // Only momentary packets use up the allowance, and one beyond it is dropped silently.
    if (momentary && !link.client->allowance.take(std::chrono::steady_clock::now())) return;
    if (const auto frame = make_frame(to_room::Send{to, std::move(payload)}))
        outbox.append(*frame, momentary);
    outbox.flush();
}

u64 link_unsent(const RoomLink& link) {
    return link.client->outbox.unsent();
}

RoomArrivals link_drain(const RoomLink& link) {
    RoomClient& client = *link.client;
    // A message that arrives just after this check is left for the next drain.
    if (!client.has_news) return {};
    return client.inbox.with([&](RoomClient::Inbox& box) {
        // Cleared under the same lock in which `hear` sets it, so a message that comes after this
        // drain raises it again and cannot be overlooked.
        client.has_news = false;
        RoomArrivals arrivals{
            {std::move_iterator(box.incoming.begin()), std::move_iterator(box.incoming.end())}, box.members};
        // The packets were moved from but still stand in the queue.
        box.incoming.clear();
        return arrivals;
    });
}

void link_repeat_members(const RoomLink& link) {
    // With the flag up, the drain goes to the inbox, and returns its list even beside an empty
    // queue.
    link.client->has_news = true;
}

} // namespace core
