// A room and its members over real sockets, with members that lie, flood and stall among them.
#include <map>
#include <ranges>

#include <doctest/doctest.h>

#include "base/bytes.h"
#include "core/room/client.h"
#include "core/room/server.h"
#include "support/eventually.h"
#include "support/fake_room.h"
#include "support/log_capture.h"

using namespace core;
using namespace std::chrono_literals;

namespace {

using Connection = std::unique_ptr<RoomConnection>;

// A generous limit, so that a busy computer doesn't fail a test. A test that passes seldom waits
// long.
base::Deadline patiently() {
    return base::deadline_in(5min);
}

// Opens a room on a port that the system picks, so tests don't collide, and gives ways in at three
// depths: a full member, a bare connection, and a connection that has greeted but is read by hand.
struct OpenRoom {
    explicit OpenRoom(RoomRules rules = {}) {
        rules.interface_address = "127.0.0.1";
        room = *room_open(0, rules);
        address = fmt::format("127.0.0.1:{}", room->port());
    }

    // Sends an empty password and expects to be let in, so it suits rooms without a password.
    Connection join(std::string nickname) const { return *room_connect(address, nickname, ""); }

    base::Socket connect() const {
        return *base::Socket::connect(*base::resolve_address(address), patiently());
    }

    /// Connects and sends the greeting. Gives the socket, and the room's answer.
    std::pair<base::Socket, RoomMessage> greet(const to_room::Hello& hello) const {
        const base::Socket socket = connect();
        REQUIRE(socket.send_all(**make_frame(hello), patiently()));
        return {socket, *read_room_message(socket, patiently())};
    }

    std::unique_ptr<Room> room;
    // Stays valid after `room` is reset, so a test can also try to reach a room that has closed.
    std::string address;
};

// The list arrives over the network some time after a change, so it has to be polled.
bool comes_to_list(const Connection& connection, size_t count) {
    return eventually([&] { return room_members(*connection).size() == count; });
}

/// Whether the room hangs up on the socket, whatever it still sends before.
bool is_hung_up_on(const base::Socket& socket) {
    std::vector<u8> buffer(0x10000);
    // What arrives is thrown away until there is an error. Running out of time means that the room
    // still holds the connection, and any other error means that it has let go. The deadline is
    // made once, so arriving bytes don't extend it.
    for (const auto deadline = patiently();;)
        if (const auto got = socket.receive_some(buffer, deadline); !got)
            return got.error().kind != base::SocketError::Kind::timed_out;
}

std::vector<RoomPacket> receive(const RoomLink& link, size_t count) {
    std::vector<RoomPacket> packets;
    // Each drain empties the queue, so the packets are gathered over the polls. If time runs out
    // there are fewer than asked for, and if many come at once there are more.
    eventually([&] {
        std::ranges::move(link_drain(link).packets, std::back_inserter(packets));
        return packets.size() >= count;
    });
    return packets;
}

/// Joins a stand-in for a room, which answers the greeting with these bytes and hangs up.
std::string failure_with_answer(const std::vector<u8>& answer) {
    // The listener is open before the thread starts, so joining can't come too early. The thread
    // is declared after it and is therefore joined before the listener closes.
    const base::Listener listener = *base::Listener::open("127.0.0.1:0");
    const std::jthread room([&] {
        const base::Socket socket = *listener.accept(patiently());
        // The greeting is read before the answer is sent. Closing a socket with unread bytes can
        // reset the connection, and the answer might be lost.
        if (read_member_message(socket, patiently())) (void)socket.send_all(answer, patiently());
    });
    return room_connect(fmt::format("127.0.0.1:{}", listener.port()), "Ada", "").error().message;
}

} // namespace

TEST_CASE(
    "a greeting is checked for its version, its password, a free place and its nickname, in that order") {
    const LogCapture log(base::LogLevel::trace);
    // A limit of 0 still leaves places for two, as the checks below show.
    const OpenRoom open({.name = "Den", .password = "secret", .most = 0});
    const auto refusal = [&](const to_room::Hello& hello) {
        const auto [socket, answer] = open.greet(hello);
        CHECK(is_hung_up_on(socket));
        return std::get<from_room::Refused>(answer).reason;
    };
    const Connection ada = *room_connect(open.address, "Ada", "secret");
    CHECK(ada->client->room_name == "Den");
    // One place is still free here, so the nickname is what is refused.
    CHECK(refusal({.nickname = "Ada", .password = "secret"}) == "someone in the room has that nickname");
    // Nicknames differ by case, so "ada" may join beside "Ada" and takes the last place.
    Connection other = *room_connect(open.address, "ada", "secret");
    // Now both the nickname and the lack of a place are against it, and the place is named, being
    // checked earlier.
    CHECK(refusal({.nickname = "Ada", .password = "secret"}) == "the room is full");
    // The room is full and the nickname taken as well, yet the password is named. The wrong ones
    // include a shorter, a longer and a differently written form of the right one.
    for (const char* wrong : {"", "secre", "secrets", "Secret"})
        CHECK(refusal({.nickname = "Ada", .password = wrong}) == "the password is wrong");
    CHECK(refusal({room_protocol_version + 1, "Ada", ""}) == "the room is for another version of Morvek");

    other.reset();
    // The room learns of a leaving member from its connection, a little later. Joining before that
    // would find the room full.
    REQUIRE(eventually([&] { return log.has("ada left the room"); }));
    other = *room_connect(open.address, "ada", "secret");
    // The third member to be let in gets the number 3, though the second has left. Addresses are
    // not given out again, and those who were refused used up none.
    CHECK(format_mac(other->client->mac) == "02:4D:4B:00:00:03");
    CHECK(log.has("Ada joined the room from 127.0.0.1:"));
    // The start of the password is looked for, so a shortened form in the log would be found too,
    // even at the most detailed level.
    CHECK_FALSE(log.has("secre"));
}

TEST_CASE("why joining fails") {
    OpenRoom open({.password = "secret"});
    CHECK(room_connect(open.address, "Ada", "").error().message ==
          "the room turned you away, the password is wrong");
    CHECK(room_connect("127.0.0.1", "Ada", "").error().message.starts_with("127.0.0.1 is not an address, "));
    // The port is taken by the room that is still open.
    CHECK_FALSE(room_open(open.room->port(), {.interface_address = "127.0.0.1"}));
    open.room.reset();
    CHECK(room_connect(open.address, "Ada", "").error().message.starts_with("could not reach 127.0.0.1:"));

    // An answer starts with its length in four bytes, lowest first, and then its kind. This one is
    // two bytes long and of a kind that neither welcomes nor refuses.
    CHECK(failure_with_answer(from_hex("02000000 02 00")) == "the room answered something else");
    // The reason is three bytes of text, "a", a line break and "b". The line break is replaced, so
    // a room can't put extra lines into the message.
    CHECK(failure_with_answer(from_hex("05000000 01 03 61 0A 62")) == "the room turned you away, a\uFFFDb");
    // Five bytes are promised, but the connection ends after one.
    CHECK(failure_with_answer(from_hex("05000000 01")) ==
          "the room did not answer, failed to fill whole buffer");
    // The length reads as 0x00010001, which is 65,537. It is refused from the length alone, before
    // any content arrives.
    CHECK(failure_with_answer(from_hex("01000100")) ==
          "the room did not answer, a message too large for a room");
}

TEST_CASE("packets reach those that they are for, and closing the room ends every connection") {
    OpenRoom open;
    const Connection a = open.join("a"), b = open.join("b"), c = open.join("c");
    const RoomLink from_a = room_link(*a), from_b = room_link(*b), from_c = room_link(*c);
    // Four packets: to the sender itself, to an address that nobody has, to `b` with the largest
    // payload allowed, and to everyone.
    link_send(from_a, a->client->mac, {1});
    link_send(from_a, {9, 9, 9, 9, 9, 9}, {2});
    link_send(from_a, b->client->mac, counting_bytes(max_room_payload));
    link_send(from_a, broadcast_mac, {4});
    // This follows the packets on the same connection. Once the list shows it, the room has dealt
    // with all four.
    room_set_playing(*a, "Markers");

    REQUIRE(
        eventually([&] { return room_members(*a).size() == 3 && room_members(*a)[0].playing == "Markers"; }));
    // Neither the packet to itself nor its own broadcast comes back to the sender.
    CHECK(link_drain(from_a).packets.empty());
    const auto to_b = receive(from_b, 2), to_c = receive(from_c, 1);
    CHECK(to_b.at(0).payload == counting_bytes(max_room_payload));
    // The broadcast is the first thing that `c` hears, so none of the three earlier packets went
    // astray to it.
    CHECK(to_c.at(0).payload == std::vector<u8>{4});
    CHECK(to_c.at(0).from == a->client->mac);

    const u16 port = open.room->port();
    open.room.reset();
    CHECK(eventually([&] { return !is_live(from_a) && !is_live(from_b) && !is_live(from_c); }));
    // Sending on a dead link must return quietly, since a title may not have noticed yet.
    link_send(from_a, broadcast_mac, {5});
    CHECK(room_open(port, {.interface_address = "127.0.0.1"}));
}

TEST_CASE("a link that is not drained keeps the newest 4,096 packets, and a new link none") {
    const OpenRoom open;
    const Connection sender = open.join("a"), receiver = open.join("b");
    // The mark is sent after the packets and takes the same way. When it shows in the receiver's
    // list, the packets before it have arrived, so draining afterwards needs no waiting.
    const auto send = [&](u32 count, std::string mark) {
        for (u32 i = 0; i < count; ++i) link_send({sender->client}, broadcast_mac, {1, u8(i), u8(i >> 8)});
        room_set_playing(*sender, mark);
        REQUIRE(comes_to_list(receiver, 2));
        REQUIRE(eventually([&] { return room_members(*receiver)[0].playing == mark; }));
    };
    // This packet arrives before the link is made, and must not turn up in it.
    send(1, "before");
    const RoomLink link = room_link(*receiver);
    CHECK(link_drain(link).packets.empty());
    // One packet more than fits. The oldest, number 0, is dropped, so the first one left is number
    // 1, with the payload 1, 1, 0.
    send(4097, "after");
    const auto packets = link_drain(link).packets;
    REQUIRE(packets.size() == 4096);
    CHECK(packets.front().payload == std::vector<u8>{1, 1, 0});
}

TEST_CASE("after a long pause a player still hears who left, whatever was said for the moment since") {
    FakeRoom room;
    const Station paused(room), other(room);
    // The oldest message of all, and so the first to go if the queue simply dropped from its
    // front.
    other.send(paused.mac, wireless::Leave{});
    for (u32 i = 0; i < 5000; ++i) {
        // Delivered by hand, since one title may not send this many.
        const WirelessMessage data = wireless::Data{.payload = {u8(i)}};
        paused.link.client->hear(RoomPacket{other.mac, *encode_wireless_message(data)});
        // One beacon for every eighth data message gives 625 beyond the 5000, so messages of both
        // kinds press on the queue.
        if (i % 8 == 0) other.send(paused.mac, wireless::Beacon{});
    }
    const auto heard = paused.heard();
    CHECK(heard.size() == RoomClient::max_incoming);
    // The queue is full and still starts with the farewell, so data and beacons were dropped in
    // its place. Without it, the player would go on believing that the other is there.
    CHECK(std::holds_alternative<wireless::Leave>(heard.at(0)));
}

TEST_CASE("a title that runs away does not crowd out the others") {
    using namespace std::chrono;
    Allowance allowance;
    steady_clock::time_point now{hours{1}};
    u32 sent = 0;
    // Time is passed in, so nothing waits. The 60,000 tries lie 100 microseconds apart and cover
    // six seconds, and at most 7,000 of them may pass.
    for (u32 i = 0; i < 60'000; ++i, now += microseconds{100}) sent += allowance.take(now);
    CHECK((sent > 6900 && sent <= 7000));
    now += seconds{1};
    // After a second of rest, 15 packets in each of 600 frames make about 900 a second for ten
    // seconds. That is ordinary use, and not one may be refused, though each frame's packets come
    // at the same instant.
    for (u32 frame = 0; frame < 600; ++frame, now += microseconds{16'667})
        for (u32 packet = 0; packet < 15; ++packet) CHECK(allowance.take(now));

    // Beacons are limited too: they are larger than most data, and a fast-forward also sends more of them.
    FakeRoom room;
    const Station fast(room), other(room);
    for (u32 i = 0; i < 4000; ++i) fast.send(broadcast_mac, wireless::Beacon{});
    CHECK(other.heard().size() < 4000);
}

TEST_CASE("a long transfer uses a slow line, and seldom keeps it full") {
    // The line carries 250 KB/s. Once its buffers are full, they take nothing until half of them has gone.
    constexpr f64 line_rate = 1250, buffers = 0x20000;
    constexpr u32 steps = 6000;
    TransferPace pace;
    f64 waiting = 0, sent = 0;
    u32 full_steps = 0;
    bool full = false;
    for (u32 step = 0; step < steps; ++step) {
        waiting = std::max(waiting - line_rate, 0.0);
        // Once full, the buffers count as full until less than 65,536 of their 131,072 bytes are
        // left.
        full = waiting >= (full ? buffers / 2 : buffers);
        full_steps += full;
        // The pace is told in each step whether the line is full, also when nothing can be sent.
        // That is how it learns to slow down.
        pace.next_step(full, std::chrono::steady_clock::time_point(step * 5ms));
        if (full) continue;
        waiting += pace.allowed;
        // Everything allowed is sent at once and the allowance set to zero, so no byte is sent
        // twice.
        sent += std::exchange(pace.allowed, 0);
    }
    // The line could carry 7.5 million bytes in this time, and at least nine tenths of that must
    // be used. Being full in fewer than 1200 of the 6000 steps keeps waits short for other
    // traffic.
    CHECK(sent > 0.9 * line_rate * steps);
    CHECK(full_steps < steps / 5);
}

TEST_CASE("no member can make the others' list unreadable, or keep a player out") {
    const OpenRoom open;
    const Connection honest = open.join("honest");
    // One byte and then characters of two bytes, so that a cut at an even length would split a
    // character.
    std::string long_text = "x";
    while (long_text.size() < 40'000) long_text += "\u00E9";
    const Connection first = open.join("1" + long_text), second = open.join("22" + long_text);
    room_set_playing(*first, long_text);
    room_set_playing(*second, long_text);
    REQUIRE(eventually([&] {
        // 1023 bytes are the "x" and 511 whole characters.
        return std::ranges::count(room_members(*honest), cut_text(long_text, 1023), &Member::playing) == 2;
    }));
    // With "1" in front, the characters start at even offsets and 128 bytes end on a whole one.
    // With "22" they start at odd offsets, so the last is left out and 127 remain. Half a
    // character would spoil the list for everyone.
    CHECK(room_members(*honest)[1].nickname.size() == 128);
    CHECK(room_members(*honest)[2].nickname.size() == 127);

    // A length of 65,537, an empty message, and a message of the single byte 3, each sent after a
    // proper greeting. The room must drop the sender and keep the others.
    for (const char* garbage : {"01000100", "00000000", "01000000 03"}) {
        const base::Socket socket = open.greet({.nickname = garbage}).first;
        REQUIRE(socket.send_all(from_hex(garbage), patiently()));
        CHECK(is_hung_up_on(socket));
    }

    std::vector<base::Socket> silent;
    while (silent.size() < 40) silent.push_back(open.connect());
    // Forty connections that say nothing are waiting, and a player who greets still gets in.
    const Connection late = open.join("late");
    CHECK(comes_to_list(honest, 4));
    // The oldest of the silent connections had to make way, so they can't fill up the places for
    // greeting.
    CHECK(std::ranges::all_of(silent | std::views::take(8), is_hung_up_on));
}

TEST_CASE("whoever takes too long for the whole greeting is hung up on") {
    // The time covers the whole greeting and isn't renewed by a byte that arrives, or a slow
    // sender could hold its place for as long as it liked.
    const OpenRoom open({.greeting_time = 100ms});
    const base::Socket silent = open.connect(), slow = open.connect();
    // One byte in time is no greeting.
    (void)slow.send_all(from_hex("07"), patiently());
    CHECK(is_hung_up_on(silent));
    CHECK(is_hung_up_on(slow));
}

TEST_CASE("sixteen members talk at once, and one that stops reading is not noticed") {
    constexpr u32 talkers = 15, packets_each = 200, payload_size = 1400;
    // The stall time is longer than the tests wait, so the deaf member is not dropped and stays a
    // burden for the whole test.
    OpenRoom open({.outbox_limits = {.stall = 10min}});
    // It joins first and so has the address ending in 1, to which the flood below is sent.
    const base::Socket deaf = open.greet({.nickname = "deaf"}).first;
    std::vector<Connection> members;
    while (members.size() < talkers) members.push_back(open.join(fmt::format("{}", members.size())));
    // The deaf member and the 15 talkers make 16, which fills a room with default rules.
    CHECK(room_connect(open.address, "17th", "").error().message.ends_with("the room is full"));
    // These packets are more than the system's buffers hold, so that all later ones meet a full connection.
    for (u32 i = 0; i < 300; ++i)
        link_send({members[0]->client}, {0x02, 0x4D, 0x4B, 0, 0, 1}, std::vector<u8>(max_room_payload, 1));

    // These packets are not momentary ones, which a busy computer may lose.
    const auto packet_of = [](u32 number) { return counting_bytes(payload_size, data_kind + 1 + number); };
    // Declared after `packet_of`, which the threads use by reference, so they are joined before it
    // goes.
    std::vector<std::jthread> threads;
    for (const Connection& member : members)
        threads.emplace_back([&packet_of, link = RoomLink{member->client}] {
            for (u32 number = 0; number < packets_each; ++number) {
                link_send(link, broadcast_mac, packet_of(number));
                // About 200 packets a second from each talker, which stays below the limit on a
                // runaway title.
                std::this_thread::sleep_for(5ms);
            }
        });
    for (const Connection& member : members) {
        // Holds the number expected next from each sender. Order matters within one sender, not
        // between senders.
        std::map<MacAddress, u32> heard;
        u32 in_order = 0;
        // Each hears 14 * 200 = 2800 packets. That is below the 4,096 that a link keeps, so those
        // whose turn comes late lose nothing while they wait.
        for (const RoomPacket& packet : receive({member->client}, (talkers - 1) * packets_each))
            in_order += packet.payload == packet_of(heard[packet.from]++);
        REQUIRE(in_order == (talkers - 1) * packets_each);
    }
    CHECK(room_members(*members[0]).size() == 16);
    // Closing must also end the connection to the deaf member, although much is still waiting to
    // be sent to it.
    open.room.reset();
    CHECK(is_hung_up_on(deaf));
}

TEST_CASE("a member that takes no byte is dropped, and can come back") {
    const OpenRoom open({.outbox_limits = {.stall = 200ms}});
    const Connection talker = open.join("talker");
    const base::Socket deaf = open.greet({.nickname = "deaf"}).first;
    // The deaf member must be in the list first, or a list of one would pass for its removal.
    REQUIRE(comes_to_list(talker, 2));
    CHECK(eventually([&] {
        // Sending is repeated with each look, since the stall begins once the system's buffers for
        // the deaf member are full.
        link_send({talker->client}, broadcast_mac, std::vector<u8>(max_room_payload, 1));
        return room_members(*talker).size() == 1;
    }));
    // The nickname is free again, so dropping a member also clears its place in the room.
    CHECK(room_connect(open.address, "deaf", ""));
}

TEST_CASE("an outbox loses what is too much or too late, and writes the rest in order with the latest list") {
    std::vector<u8> written;
    // Takes at most three bytes a call, so the outbox has to go on in the middle of a frame, many
    // times over.
    const auto nibble = [&](std::span<const u8> bytes, base::Deadline) -> base::SocketResult<size_t> {
        bytes = bytes.first(std::min<size_t>(bytes.size(), 3));
        written.insert(written.end(), bytes.begin(), bytes.end());
        return bytes.size();
    };
    const auto frame = [](u8 value) { return std::make_shared<const std::vector<u8>>(1000, value); };
    // With a freshness of 0 a momentary frame is too old as soon as it is to be written. That is
    // how frame 3 is lost, while 4 and 5 are lost to the limit of 3,000 bytes.
    Outbox outbox(nibble, {.queued_bytes = 3000, .freshness = 0ms});
    outbox.append(frame(1));
    outbox.append_latest(frame(2));
    outbox.append(frame(3), true);
    for (const u8 value : {4, 5}) outbox.append(frame(value));
    // Each list takes the place of the one before, starting with frame 2. These 95 would come to
    // 95,000 bytes if they were queued.
    for (u8 value = 6; value <= 100; ++value) outbox.append_latest(frame(value));
    CHECK(outbox.unsent() < 5000);

    outbox.flush();
    std::stop_source stop;
    // The stop is requested before writing starts, so `write_out` returns instead of waiting for
    // more, but what was flushed is still written.
    stop.request_stop();
    outbox.write_out(stop.get_token());
    std::vector<u8> expected;
    // Frame 1 comes first and then the latest list, both whole.
    for (const u8 value : {1, 100}) expected.insert(expected.end(), 1000, value);
    CHECK(written == expected);
}
