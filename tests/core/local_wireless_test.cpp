// "nwm::UDS" through its requests, with the other consoles played by the test.
#include <doctest/doctest.h>

#include "base/bytes.h"
#include "core/services/wireless/beacon.h"
#include "core/state/save_state.h"
#include "support/bare_console.h"
#include "support/fake_room.h"
#include "support/log_capture.h"

using namespace core;
using namespace core::wireless;

namespace {

using Words = std::vector<u32>;
using Bytes = std::vector<u8>;

constexpr u32 record_at = BareConsole::scratch + 0x1000, passphrase_at = record_at + 0x200;
constexpr u32 buffer_at = BareConsole::scratch + 0x2000;
constexpr u32 network_id = 0x12345678;
const Bytes passphrase = {'p', 'w'};

// Bytes left zero here are for the service to complete: a host's welcome later has the node count
// at 0x1C. The id is swapped so that its highest byte comes first, as a beacon shows it.
Bytes network_record(const MacAddress& host, u8 max_nodes) {
    Bytes record(264);
    base::store(&record[0], host);
    base::store(&record[0x18], base::byte_swap(network_id));
    record[0x1D] = max_nodes;
    return record;
}

/// A console in a room, with the service initialised.
struct Radio : BareConsole {
    Radio() {
        set_room_link(system, room.join());
        mac = system.room_link->client->mac;
        // The node's 40 bytes begin at the third word, so 'A' is byte 8 of the node, where the
        // join case looks for it.
        status_event = ask({0x001B0302, 0, 0x11111111, 0x22222222, 'A', 0, 0, 0, 0, 0, 0, 0}).at(3);
        write_bytes(passphrase_at, passphrase);
        set_receive_buffer(buffer_at, 0x1000);
    }

    Words ask(const Words& words) { return request("nwm::UDS", words); }
    u32 result_of(const Words& words) { return ask(words).at(1); }

    void host(u8 max_nodes) {
        write_bytes(record_at, network_record({}, max_nodes));
        REQUIRE(ask({0x001D0044, 2, 0, record_at, 0, passphrase_at}) == Words{0x001D0040, 0});
    }
    // The reply holds 0xC92113FE from the start. A welcome replaces it with 0 and a failure leaves
    // it, so the value does not tell a pending join from a failed one.
    void start_join(const Station& host, u32 type = 1) {
        write_bytes(record_at, network_record(host.mac, 4));
        REQUIRE(ask({0x001E0084, type, 2, 0, record_at, 0, passphrase_at}) == Words{0x001E0040, 0xC92113FE});
    }
    // Brings the console into the network as node 2. Rescheduling makes the waiting thread current
    // again, so that it can send further requests, and the last line throws away what the host has
    // heard, so a case sees just what follows the join.
    void join(const Station& host, u32 type = 1) {
        start_join(host, type);
        hear(host, Welcome{2, network_record(host.mac, 4), {{1, host.mac}, {2, mac}}});
        reschedule(system);
        host.heard();
    }
    void admit(const Station& station, bool spectator = false) {
        hear(station, Join{network_id, spectator, passphrase, counting_bytes(40)});
    }
    void hear(const Station& station, const WirelessMessage& message) {
        station.send(mac, message);
        uds_pump(system);
    }
    Handle bind(u32 id, u32 channel, u32 node) { return ask({0x00120100, id, 1524, channel, node}).at(3); }

    /// Four words of the reply: the status, the reason, the node with the changes, and the counts with the
    /// mask.
    Words status() {
        // Asking clears the changes in the upper half of the node's word: after 0x10001 the next
        // call gives 1, and some cases call this for that effect alone. In the last word the
        // lowest byte counts the nodes, the next one is the limit, and the upper half has bit n -
        // 1 set for node n. So 0x00050402 means two nodes of at most four, numbers 1 and 3.
        const Words reply = ask({0x000B0000});
        return {reply.at(2), reply.at(3), reply.at(4), reply.at(13)};
    }
    bool take_signal(Handle event) { return std::exchange(kernel.resolve<Event>(event)->signaled, false); }
    size_t live_objects() const { return kernel.objects.slots.size() - kernel.objects.free_ids.size(); }

    FakeRoom room;
    MacAddress mac{};
    Handle status_event = 0;
};

} // namespace

TEST_CASE("the service starts only in a room, and then outlasts it") {
    BareConsole alone;
    CHECK(alone.request("nwm::UDS", {0x001B0302}) == Words{0x001B0040, 0xC9411002});

    Radio radio;
    const Words again = radio.ask({0x00010302});
    CHECK(again == Words{0x00010042, 0, 0, again.back()});
    CHECK(radio.kernel.resolve_handle(again.back()) == radio.kernel.resolve_handle(radio.status_event));
    radio.room.close();

    // The order matters at the end. After 0x0003 the status request 0x000B gets 0xC9411002, the
    // answer of a service that was not started. The rows above are asked while the service still
    // runs, with the room already closed.
    const Words replies[] = {
        {0x00000040, 0xC9411002}, {0x00040040, 0xC8A113EA}, {0x00090040, 0xC92113FE},
        {0x00240040, 0xC9411002}, {0x00060040, 0},          {0x00150040, 0},
        {0x00160040, 0},          {0x00180040, 0},          {0x00190040, 0},
        {0x001C0040, 0},          {0x00200040, 0},          {0x00210040, 0},
        {0x00220040, 0},          {0x000C00C0, 0, 0, 0},    {0x00230080, 0, 0},
        {0x001A0080, 0, 0},       {0x00080040, 0xC8A111EA}, {0x000A0040, 0},
        {0x001D0040, 0xC8A113EA}, {0x001E0040, 0xC92113FE}, {0x00170040, 0xC8A113EA},
        {0x00110080, 0, 0},       {0x00030040, 0},          {0x000B0040, 0xC9411002},
    };
    for (const Words& reply : replies) CHECK(radio.ask({reply[0] & 0xFFFF0000}) == reply);
}

TEST_CASE("a host completes its record, and sends it in beacons on a fixed grid") {
    Radio radio;
    const Station listener(radio.room);
    radio.cpu.cycles = 1000;
    // The limit of 200 is lowered to 16, which is the 0x10 in the status and in the beacon.
    radio.host(200);
    CHECK(radio.take_signal(radio.status_event));
    CHECK(radio.ask({0x000B0000}) == Words{0x000B0340, 0, 6, 1, 0x10001, 1, 0, 0, 0, 0, 0, 0, 0, 0x00011001});
    CHECK(radio.status()[2] == 1);
    CHECK(radio.ask({0x001A0000}) == Words{0x001A0080, 0, 11});
    CHECK(radio.result_of({0x000A0000}) == 0xC8A111EA);

    // The first call sets the bits 0x0106. In the second, 0x100 counts as "no" because its lowest
    // byte is zero, so bit 0x0004 is cleared and the beacon carries 0x0102.
    radio.ask({0x00070080, 0x0106, 1});
    radio.ask({0x00070080, 0x0004, 0x100});
    // The title's data starts at 0x40 of the record, and 0x40 + 200 is 264, the record's whole
    // size. When it is read back into too few bytes, the length is 0 and no part of the data is
    // given.
    CHECK(radio.result_of({0x00100042, 201, 0, passphrase_at}) == 0xE10113E9);
    CHECK(radio.result_of({0x00100042, 2, 0, passphrase_at}) == 0);
    CHECK(radio.ask({0x00110040, 1}) == Words{0x00110080, 0, 0});
    CHECK(radio.ask({0x00110040, 2}) == Words{0x00110082, 0, 2, 2 << 14 | 2, buffer_at});
    CHECK(radio.read_bytes(buffer_at, 2) == passphrase);

    uds_pump(radio.system);
    const auto beacon = std::get<Beacon>(listener.heard().at(0));
    CHECK(beacon.channel == 11);
    CHECK(Bytes(&beacon.frame[31], &beacon.frame[51]) ==
          from_hex("DD36 001F3215 000000000000 0102 12345678 01 10"));

    constexpr u64 period = 27'454'654;
    // At 5 periods and 7 cycles one beacon goes out for the five that are due, and the next is due
    // at exactly 6 periods. Making up for the missed ones, or counting from the last one sent,
    // would break these checks.
    for (const auto& [time, heard] : std::initializer_list<std::pair<u64, const char*>>{
             {period - 1, ""}, {5 * period + 7, "Beacon"}, {6 * period - 1, ""}, {6 * period, "Beacon"}}) {
        radio.cpu.cycles = 1000 + time;
        uds_pump(radio.system);
        CHECK(listener.heard_kinds() == heard);
    }
}

TEST_CASE("a host admits, refuses and loses stations") {
    Radio radio;
    radio.host(3);
    uds_pump(radio.system);
    const Station first(radio.room), second(radio.room), third(radio.room), watcher(radio.room);
    radio.hear(first, Join{network_id + 1, false, passphrase});
    radio.hear(first, Join{network_id, false, {'p', 'w', 0}});
    CHECK(first.heard_kinds() == "Refused Refused");

    // A spectator is welcomed as node 0 and takes no seat. The three seats go to the console,
    // `first` and `second`, so `third` is refused.
    radio.admit(watcher, true);
    CHECK(std::get<Welcome>(watcher.heard().at(0)).node_id == 0);
    // Of these 60,000 bytes the service keeps 40. The request 0x000D below shows them with the
    // node's number laid over bytes 32 and 33, which gives 0x23220002.
    radio.hear(first, Join{network_id, false, passphrase, counting_bytes(60'000)});
    radio.admit(second);
    radio.admit(third);
    CHECK(third.heard_kinds() == "Refused");
    CHECK(first.heard_kinds() == "Welcome Peers Peers");
    CHECK(radio.status() == Words{6, 1, 0x70001, 0x00070303});
    CHECK(radio.ask({0x000D0040, 2}) == Words{0x000D02C0, 0, 0x03020100, 0x07060504, 0x0B0A0908, 0x0F0E0D0C,
                                              0x13121110, 0x17161514, 0x1B1A1918, 0x1F1E1D1C, 0x23220002,
                                              0x27262524});
    CHECK(radio.ask({0x000D0040, 4}) == Words{0x000D0040, 0xE10113FA});

    radio.admit(first);
    const auto welcome = std::get<Welcome>(first.heard().at(0));
    CHECK(welcome.node_id == 2);
    CHECK(welcome.network[0x1C] == 3);
    CHECK(welcome.peers.at(1) == Peer{2, first.mac, counting_bytes(40)});

    // Node 1 is the console itself, and expelling it has no effect. Expelling node 2 frees that
    // number for `third`, who was refused before.
    radio.ask({0x00050040, 1});
    radio.ask({0x00050040, 2});
    CHECK(first.heard_kinds() == "Leave");
    radio.admit(third);
    CHECK(std::get<Welcome>(third.heard().at(0)).node_id == 2);
    radio.status();
    radio.take_signal(radio.status_event);
    watcher.heard();

    SUBCASE("one says goodbye") {
        radio.hear(second, Leave{});
    }
    SUBCASE("one is killed") {
        radio.room.drop(second.mac);
        uds_pump(radio.system);
    }
    CHECK(radio.take_signal(radio.status_event));
    CHECK(radio.status() == Words{6, 1, 0x40001, 0x00030302});
    CHECK(radio.result_of({0x00080000}) == 0);
    CHECK(watcher.heard_kinds() == "Peers Leave");
    CHECK(third.heard_kinds() == "Peers Leave");
    CHECK(radio.status() == Words{3, 1, 1, 0});
}

TEST_CASE("a join holds its thread until the host has answered, or five seconds have passed") {
    Radio radio;
    const Station host(radio.room), stranger(radio.room);
    const size_t objects = radio.live_objects();
    const CommandBuffer buffer = radio.command_buffer();
    radio.start_join(host);
    const auto join = std::get<Join>(host.heard().at(0));
    CHECK((join.network_id == network_id && join.passphrase == passphrase && join.node.at(8) == 'A'));

    const Welcome welcome{3, network_record(host.mac, 4), {{1, host.mac}, {3, radio.mac}}};
    // This stops one cycle short of five seconds. The three answers come from a station that was
    // not asked, so they must neither wake the thread nor end its wait.
    radio.cpu.cycles += 1'340'559'279;
    for (const auto& message : std::vector<WirelessMessage>{welcome, Refused{}, Leave{}})
        radio.hear(stranger, message);
    reschedule(radio.system);
    REQUIRE_FALSE(radio.kernel.current);

    u32 result = 0xC92113FE;
    Words status = {3, 0, 0, 0};
    SUBCASE("welcomed") {
        radio.hear(host, welcome);
        result = 0;
        status = {9, 1, 0x50003, 0x00050402};
    }
    SUBCASE("welcomed with a record of no bytes and too many nodes") {
        // Nodes are numbered from 1 to 16, so 17 sets no bit in the mask. The list is cut to 16
        // entries and the record still has its 264 bytes, whatever the host sent.
        radio.hear(host, Welcome{3, {}, std::vector<Peer>(1000, {17})});
        CHECK(radio.system.uds.network.size() == 264);
        CHECK(radio.system.uds.peers.size() == 16);
        result = 0;
        status = {9, 1, 3, 0};
    }
    SUBCASE("refused") {
        radio.hear(host, Refused{});
        status[1] = 1;
    }
    SUBCASE("the room closes") {
        radio.room.close();
        uds_pump(radio.system);
        status[1] = 4;
    }
    SUBCASE("no answer, as from a paused host, who must not admit this console later") {
        // This cycle completes the five seconds. The host is told that the console gave up, or it
        // would find the join in its queue later and keep a seat for a station that no longer
        // waits.
        ++radio.cpu.cycles;
        uds_pump(radio.system);
        CHECK(host.heard_kinds() == "Leave");
    }
    SUBCASE("a late welcome leaves the thread's next request alone") {
        // Here the thread wakes by its timeout and puts 0xABCD into its command buffer, as a next
        // request would. The welcome that comes afterwards must not write its 0 over that, and the
        // host must hear that the seat is not wanted.
        ++radio.cpu.cycles;
        reschedule(radio.system);
        buffer.set(1, result = 0xABCD);
        radio.hear(host, welcome);
        CHECK(host.heard_kinds() == "Leave");
    }
    reschedule(radio.system);
    REQUIRE(radio.kernel.current);
    CHECK(radio.read_words(buffer.address(), 2) == Words{0x001E0040, result});
    CHECK(radio.status() == status);
    CHECK(radio.live_objects() == objects);
}

TEST_CASE("titles of the console's first year put the network's record into the request itself") {
    Radio radio;
    const Station other(radio.room);
    const auto ask_with_record = [&](u32 header, const MacAddress& host, const Words& rest) {
        Words words(16);
        const Bytes record = network_record(host, 4);
        std::memcpy(&words[1], record.data(), 60);
        words[0] = header;
        words.insert(words.end(), rest.begin(), rest.end());
        return radio.ask(words);
    };
    CHECK(ask_with_record(0x00040402, {}, {2, 0, passphrase_at}) == Words{0x00040040, 0});
    radio.admit(other);
    CHECK(other.heard_kinds() == "Welcome Peers Beacon");
    CHECK(radio.status() == Words{6, 1, 0x30001, 0x00030402});
    radio.ask({0x00080000});
    other.heard();

    const CommandBuffer buffer = radio.command_buffer();
    CHECK(ask_with_record(0x00090442, other.mac, {2, 2, 0, passphrase_at}) == Words{0x00090040, 0xC92113FE});
    const auto join = std::get<Join>(other.heard().at(0));
    CHECK((join.network_id == network_id && join.passphrase == passphrase && join.spectator));
    radio.hear(other, Welcome{0, network_record(other.mac, 4), {{1, other.mac}}});
    CHECK(radio.read_words(buffer.address(), 2) == Words{0x00090040, 0});
}

TEST_CASE("hosting ends a pending join, and joining ends the beacons") {
    Radio radio;
    const Station other(radio.room);
    radio.start_join(other);
    radio.host(1);
    CHECK(other.heard_kinds() == "Join Leave");
    // Six seconds go past the five of the join, so a join that was still pending would end now and
    // disturb the hosted network. The status also shows that the limit of 1 was raised to 2.
    radio.cpu.cycles += 6 * cycles_per_second;
    uds_pump(radio.system);
    CHECK(radio.status() == Words{6, 1, 0x10001, 0x00010201});

    radio.join(other);
    radio.cpu.cycles += cycles_per_second;
    uds_pump(radio.system);
    CHECK(other.heard_kinds() == "");
}

TEST_CASE("a client follows its host's list, and is told however the network ends") {
    Radio radio;
    const Station host(radio.room), stranger(radio.room);
    radio.join(host);
    radio.hear(stranger, Peers{});
    CHECK(radio.status() == Words{9, 1, 0x30002, 0x00030402});
    radio.hear(host, Peers{{{1, host.mac}, {2, radio.mac}, {16, stranger.mac}}});
    CHECK(radio.status() == Words{9, 1, 0x80000002, 0x80030403});
    radio.take_signal(radio.status_event);

    SUBCASE("the host says so") {
        host.send(radio.mac, Leave{});
    }
    SUBCASE("the host is killed") {
        radio.room.drop(host.mac);
    }
    SUBCASE("a state is loaded whose host has gone since") {
        const Bytes state = *save_state(radio.system, StateRegions::compressed);
        // The running console learns of the drop here, before the load. The loaded state still
        // counts on its host and has to find out anew that the host has gone.
        radio.room.drop(host.mac);
        uds_pump(radio.system);
        REQUIRE(load_state(radio.system, state));
    }
    SUBCASE("the room closes") {
        radio.room.close();
    }
    SUBCASE("the player leaves the room") {
        set_room_link(radio.system, std::nullopt);
        CHECK(host.heard_kinds() == "Leave");
    }
    uds_pump(radio.system);
    CHECK(radio.take_signal(radio.status_event));
    CHECK(radio.status() == Words{3, 4, 2, 0});
}

TEST_CASE(
    "a loaded state learns who came and left since, and only those who are no part of it are sent away") {
    Radio radio;
    const Station first(radio.room), second(radio.room), third(radio.room), watcher(radio.room);
    SUBCASE("as a host") {
        radio.host(4);
        radio.admit(first);
        radio.admit(second);
        radio.status();
        const Bytes state = *save_state(radio.system, StateRegions::compressed);
        radio.hear(first, Leave{});
        radio.admit(third);
        radio.admit(watcher, true);
        for (const Station* station : {&first, &second, &third, &watcher}) station->heard();
        radio.take_signal(radio.status_event);

        REQUIRE(load_state(radio.system, state));
        CHECK(radio.take_signal(radio.status_event));
        // Bit 1 of the changes is node 2, `first`, who left after the save. The mask 5 leaves
        // nodes 1 and 3. `third` is unknown to the state and is sent away, while the spectator
        // stays and gets the new list, though it also came after the save.
        CHECK(radio.status() == Words{6, 1, 0x00020001, 0x00050402});
        CHECK(first.heard_kinds() == "");
        CHECK(second.heard_kinds() == "Peers");
        CHECK(third.heard_kinds() == "Leave");
        CHECK(watcher.heard_kinds() == "Peers");
    }
    SUBCASE("as a client") {
        radio.join(first);
        const Bytes state = *save_state(radio.system, StateRegions::compressed);
        radio.hear(first, Peers{{{1, first.mac}, {2, radio.mac}, {3, third.mac}}});
        radio.status();
        radio.take_signal(radio.status_event);

        REQUIRE(load_state(radio.system, state));
        CHECK(radio.take_signal(radio.status_event));
        CHECK(first.heard_kinds() == "");
        // Bit 2 of the changes is node 3, whom the saved state lacks but the host's latest list
        // names.
        CHECK((radio.status().at(2) >> 16 & 4) == 4);
    }
    SUBCASE("while it asks to join") {
        const Bytes state = *save_state(radio.system, StateRegions::compressed);
        radio.start_join(first);
        REQUIRE(load_state(radio.system, state));
        CHECK(first.heard_kinds() == "Join Leave");
    }
}

TEST_CASE("a client learns from beacons what its host tells later") {
    Radio radio;
    const Station host(radio.room), stranger(radio.room);
    radio.join(host);
    Bytes record = network_record(host.mac, 4);
    std::ranges::copy(from_hex("001F3215"), &record[0x0C]);
    record[0x3F] = 3;
    std::ranges::copy(from_hex("0A0B0C"), &record[0x40]);
    const Beacon beacon{1, uds_build_beacon(record, {})};

    // The network's id is right in both beacons, so it is the sender that decides whether the data
    // is taken over.
    radio.hear(stranger, beacon);
    CHECK(radio.ask({0x00110040, 200}).at(2) == 0);
    radio.hear(host, beacon);
    CHECK(radio.ask({0x00110040, 200}).at(2) == 3);
    CHECK(radio.read_bytes(buffer_at, 3) == from_hex("0A0B0C"));
}

TEST_CASE("packets that come to nothing cost a station's hearers a few lines of log") {
    Radio radio;
    radio.host(4);
    const Station stranger(radio.room);
    const LogCapture log;
    for (u32 i = 0; i < 1000; ++i) {
        link_send(stranger.link, radio.mac, {0xFF});
        stranger.send(radio.mac, Join{.network_id = 1});
    }
    uds_pump(radio.system);
    CHECK(log.has("sent something unreadable"));
    CHECK(log.messages().size() < 20);
}

TEST_CASE("a scan takes the newest beacon of fifteen hosts, as far as they fit, and 0.3 seconds") {
    Radio radio;
    std::vector<Station> hosts;
    // The hosts' addresses end in 02, 03 and so on, after the console's 01. Fifteen beacons are
    // kept, so the one from the sixteenth host pushes out the first.
    for (u8 i = 0; i < 16; ++i) radio.hear(hosts.emplace_back(radio.room), Beacon{1, {i}});
    radio.hear(hosts[5], Beacon{6, {0xAA, 0xBB}});
    radio.hear(hosts[5], Beacon{6, Bytes(796)});
    const auto scan = [&](u32 size, u32 filter_low, u32 filter_high) {
        Words request = {0x000F0404, size, 0, 0, filter_low, filter_high};
        request.resize(20);
        request.push_back(buffer_at);
        radio.write_words(buffer_at, {9, 9, 9});
        CHECK(radio.ask(request) == Words{0x000F0040, 0});
        return radio.read_words(buffer_at, 3);
    };

    // The filter is the address of `hosts[0]`, whose beacon was pushed out, so the scan gives its
    // 12 bytes of head and a count of 0.
    CHECK(scan(100, 0x004B4D02, 0x0200) == Words{100, 12, 0});
    CHECK(radio.kernel.current_thread()->deadline == radio.cpu.cycles + 80'433'556);
    // One entry fits exactly: 12 bytes of head, 28 before the frame and 2 of frame are 42. The
    // frame is AABB because the later one, of 796 bytes, was too long to be kept. The 0xFFFF in
    // the filter lies outside the address and is ignored.
    CHECK(scan(42, 0x004B4D02, 0xFFFF0700) == Words{42, 42, 1});
    CHECK(radio.read_bytes(buffer_at + 12, 30) ==
          from_hex("1E000000 00 06 0000 024D4B000007 000000000000 1E000000 1C000000 AABB"));
    // A beacon with a one-byte frame takes 29 bytes. The size lacks one byte for fourteen of them,
    // so thirteen are given and no entry is cut.
    CHECK(scan(12 + 14 * 29 - 1, ~0u, ~0u) == Words{417, 12 + 13 * 29, 13});
    CHECK(scan(4, ~0u, ~0u) == Words{4, 9, 9});
    CHECK(radio.system.uds.beacons.empty());
}

TEST_CASE("bindings are limited, and give their events back") {
    Radio radio;
    const size_t objects = radio.live_objects();
    CHECK(radio.result_of({0x00120100, 0, 0, 1}) == 0xE10113EA);
    CHECK(radio.result_of({0x00120100, 1, 0, 0x100}) == 0xE10113EA);
    CHECK(radio.result_of({0x00120100, 1, 1523, 1}) == 0xE10113E9);
    // `id + !id` runs through 1, 1, 2, 3 and so on to 16. Binding 1 twice must leave one event,
    // not two. The handles are closed at once, so that the bindings alone keep the events alive.
    for (u32 id = 0; id <= 16; ++id)
        radio.kernel.handles.close(radio.kernel.objects, radio.bind(id + !id, 1, 1));
    // With sixteen bindings the limit is checked before the size, since a size of 0 would
    // otherwise get 0xE10113E9.
    CHECK(radio.result_of({0x00120100, 1, 0, 1}) == 0xC86113F3);
    radio.ask({0x00130040, 3});
    CHECK(radio.live_objects() == objects + 15);
    radio.ask({0x00020000});
    CHECK(radio.live_objects() == objects);
}

TEST_CASE("data reaches the bindings that want it, from the network's own stations") {
    Radio radio;
    const Station host(radio.room), stranger(radio.room);
    const Handle all = radio.bind(1, 7, 0xFFFF), only_node_3 = radio.bind(2, 7, 3),
                 other = radio.bind(3, 8, 1);
    CHECK(radio.result_of({0x001400C0, 1, 1, 4}) == 0xC8A113EA);
    radio.join(host);

    const LogCapture log;
    link_send(stranger.link, radio.mac, {0x11});
    radio.hear(stranger, Data{network_id, 7, 1, 2, {1}});
    radio.hear(host, Data{network_id + 1, 7, 1, 2, {1}});
    radio.hear(host, Data{network_id, 7, 1, 3, {1}});
    radio.hear(host, Data{network_id, 7, 1, 2, Bytes(1479)});
    CHECK(log.count("uds: 02:4D:4B:00:00:03 sent something unreadable, ") == 1);
    radio.write_words(buffer_at, {9, 9});
    CHECK(radio.ask({0x001400C0, 1, 1, 4}) == Words{0x001400C2, 0, 0, 0, 4 << 14 | 2, buffer_at});
    CHECK(radio.read_words(buffer_at, 2) == Words{0, 9});

    // A binding holds 256 packets, and this is one more. The oldest, with i = 0, is dropped, so
    // the first one read below starts with the byte 01. Packets to node 2 and to everyone take
    // turns, and both kinds arrive.
    for (u32 i = 0; i < 257; ++i)
        radio.hear(host, Data{network_id, 7, 1, u16(i % 2 ? 2 : 0xFFFF), counting_bytes(6, i)});
    CHECK((radio.take_signal(all) && !radio.take_signal(only_node_3) && !radio.take_signal(other)));
    CHECK(radio.result_of({0x001400C0, 1, 1, 5}) == 0xE10113E9);
    // The failed request before this one left the packet in its queue. The length given is the
    // packet's 6, but the 1 asks for a buffer of one word, so four bytes are written and the 9
    // stays.
    CHECK(radio.ask({0x001400C0, 1, 1, 6}) == Words{0x001400C2, 0, 6, 1, 4 << 14 | 2, buffer_at});
    CHECK(radio.read_words(buffer_at, 2) == Words{0x04030201, 9});
    // The buffer's size in words is limited to 1480 bytes here, where ~0u times four would
    // overflow.
    CHECK(radio.ask({0x001400C0, 1, ~0u, 6}).at(4) == (1480 << 14 | 2));
    CHECK(radio.read_words(buffer_at, 2) == Words{0x05040302, 0x0706});
}

TEST_CASE("a client cannot speak under another node's number") {
    Radio radio;
    const Station second(radio.room), third(radio.room);
    radio.host(4);
    radio.admit(second);
    radio.admit(third);
    const Handle only_node_3 = radio.bind(1, 7, 3);
    // `second` is node 2 and claims to be node 3. The number in a packet counts only if it belongs
    // to the station that sent it.
    radio.hear(second, Data{network_id, 7, 3, 1, {1}});
    CHECK_FALSE(radio.take_signal(only_node_3));
    radio.hear(third, Data{network_id, 7, 3, 1, {1}});
    CHECK(radio.take_signal(only_node_3));
}

TEST_CASE("data goes to one node or to all, and not from a spectator") {
    Radio radio;
    const Station host(radio.room), bystander(radio.room);
    const auto send = [&](u32 node, u32 size, u32 flags = 0) {
        return radio.result_of({0x00170182, 0, node, 7, 0, size, flags, 0, passphrase_at});
    };
    radio.join(host);
    // The first two nodes are refused whatever the size or flag: 0 is no node, and 2 is the
    // console itself. For node 3 the size is checked first, and then that nobody has that number.
    CHECK(send(0, 1479) == 0xC90113FA);
    CHECK(send(2, 1, 2) == 0xC90113FA);
    CHECK(send(3, 1479) == 0xE10113E9);
    CHECK(send(3, 1) == 0xC90113FA);
    CHECK(send(1, 1478) == 0);
    CHECK(host.heard_kinds() == "Data");
    // Flag 2 addresses everyone, so node 3 need not exist. The bystander hears it without being in
    // the network, and as its first message, so the packet to node 1 did not reach it.
    CHECK(send(3, 2, 2) == 0);
    CHECK(wireless_message_text(bystander.heard().at(0)) ==
          "Data { network_id: 305419896, channel: 7, from: 2, to: 65535, payload: [112, 119] }");

    radio.join(host, 2);
    CHECK(radio.status()[0] == 10);
    CHECK(send(1, 1) == 0xC8A113EA);
}
