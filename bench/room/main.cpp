// What a room costs over the computer's own loopback: deliveries a second and their delay, against bare
// sockets that carry as many messages of the same size straight to as many readers. Then Download Play's
// throughput, and what the pump costs a console that nobody talks to.
#include <algorithm>
#include <ctime>

#include "base/bytes.h"
#include "base/files.h"
#include "base/machine.h"
#include "core/room/server.h"
#include "core/services/wireless/dlp_guest.h"
#include "support/bare_console.h"
#include "support/sandbox.h"

using namespace core;
using namespace std::chrono_literals;

namespace {

using Clock = std::chrono::steady_clock;

// The broadcast of one member therefore makes 15 deliveries, as its sender gets none.
constexpr u32 members = 16, payload_size = 200;

f64 seconds_since(Clock::time_point start) {
    return std::chrono::duration<f64>(Clock::now() - start).count();
}

// Only the first bytes carry anything: the moment of sending by the steady clock, which the
// receiver can compare with its own reading because both ends run in this process. The rest stays
// zero.
std::vector<u8> stamped_payload() {
    std::vector<u8> payload(payload_size);
    base::store(payload.data(), Clock::now());
    return payload;
}

f64 age_of(std::span<const u8> payload) {
    return seconds_since(base::load<Clock::time_point>(payload.data()));
}

struct LoopbackRoom {
    // The system picks a free port for 0, so the address is known only once the room is open:
    // `room` must stay declared before `address`.
    std::unique_ptr<Room> room = *room_open(0, {.interface_address = "127.0.0.1"});
    std::string address = fmt::format("127.0.0.1:{}", room->port());
};

/// Members that read their own sockets, so that a packet is timed as it arrives.
struct ThroughRoom : LoopbackRoom {
    ThroughRoom() {
        for (u32 member = 0; member < members; ++member) {
            // The socket must be in the list before `say` looks it up by number. The read at the
            // end waits for the room's first message to this member, so members join one after
            // another.
            sockets.push_back(*base::Socket::connect(*base::resolve_address(address), base::deadline_in(5s)));
            say(member, to_room::Hello{.nickname = std::to_string(member)});
            (void)read_room_message(sockets.back(), base::no_deadline);
        }
    }
    void say(u32 member, const MemberMessage& message) const {
        (void)sockets[member].send_all(**make_frame(message), base::no_deadline);
    }
    void broadcast(u32 member) const { say(member, to_room::Send{broadcast_mac, stamped_payload()}); }
    // Messages of other kinds are dropped, so each call accounts for exactly one delivered packet.
    f64 receive(u32 member) const {
        for (;;) {
            const RoomMessage message = *read_room_message(sockets[member], base::no_deadline);
            if (const auto* packet = std::get_if<RoomPacket>(&message)) return age_of(packet->payload);
        }
    }

    std::vector<base::Socket> sockets;
};

/// No relay and no framing: the sender writes to every reader itself.
struct BareSockets {
    BareSockets() {
        const base::Listener listener = *base::Listener::open("127.0.0.1:0");
        const auto address = *base::resolve_address(fmt::format("127.0.0.1:{}", listener.port()));
        for (u32 member = 0; member < members; ++member) {
            // The new connection waits in the listener's queue until it is accepted, so one thread
            // can do both. Accepting it at once makes `inputs[i]` and `outputs[i]` the two ends of
            // the same connection.
            inputs.push_back(*base::Socket::connect(address, base::deadline_in(5s)));
            outputs.push_back(*listener.accept(base::no_deadline));
        }
    }
    void broadcast(u32 member) const {
        // One stamp serves all 15 readers, so the delay of the last one includes the 14 writes
        // before it.
        const std::vector<u8> payload = stamped_payload();
        for (u32 other = 0; other < members; ++other)
            if (other != member) (void)inputs[other].send_all(payload, base::no_deadline);
    }
    f64 receive(u32 member) const {
        // Without framing, the fixed size is all that tells one message from the next.
        std::array<u8, payload_size> payload;
        (void)outputs[member].receive_all(payload, base::no_deadline);
        return age_of(payload);
    }

    std::vector<base::Socket> inputs, outputs;
};

// `cores` is processor time divided by time on the clock: 1.5 means one and a half processors kept
// busy.
struct Figures {
    f64 per_second, delay_p99_ms, cores;
};

/// Each member broadcasts once a `period`, spread evenly over it.
template <class Network> Figures measure(u32 rounds, Clock::duration period) {
    // The members connect here, before either clock starts.
    const Network network;
    // With 600 rounds each member receives 600 * 15 = 9000 packets, and `delays` holds 144'000.
    // The readers wait for exactly this many without a deadline, so too high a count would keep
    // them waiting for ever.
    const u32 each = rounds * (members - 1);
    std::vector<f64> delays(members * each);
    const auto start = Clock::now();
    const std::clock_t processor_start = std::clock();
    {
        // Leaving this block joins the readers, so all delays are written before they are sorted.
        // Each thread fills a stretch of its own and needs no lock.
        std::vector<std::jthread> readers;
        for (u32 member = 0; member < members; ++member)
            readers.emplace_back([&, member] {
                for (f64& delay : std::span(delays).subspan(member * each, each))
                    delay = network.receive(member);
            });
        for (u32 turn = 0; turn < rounds * members; ++turn) {
            // Times count from `start`, so one late wake-up does not push back the turns after it.
            // With 5 ms, turn 1 is due at 0.3125 ms and turn 16, member 0's second, at 5 ms. With
            // a period of 0 nothing sleeps.
            std::this_thread::sleep_until(start + period * turn / members);
            network.broadcast(turn % members);
        }
    }
    const f64 seconds = seconds_since(start);
    std::ranges::sort(delays);
    // Of 144'000 sorted delays this takes the one at index 142'560, and turns seconds into
    // milliseconds.
    return {f64(delays.size()) / seconds, 1000 * delays[delays.size() * 99 / 100],
            f64(std::clock() - processor_start) / CLOCKS_PER_SEC / seconds};
}

void compare_relaying() {
    const Figures room = measure<ThroughRoom>(600, 5ms), bare = measure<BareSockets>(600, 5ms);
    fmt::print("16 members, 200 packets a second each: {:.0f} deliveries/s\n", room.per_second);
    fmt::print("  99th percentile of the delay: {:.2f} ms, bare sockets {:.2f} ms: {:.2f} times\n",
               room.delay_p99_ms, bare.delay_p99_ms, room.delay_p99_ms / bare.delay_p99_ms);
    fmt::print("  cores, with all 16 members': {:.2f}, bare sockets {:.2f}: {:.2f} times\n", room.cores,
               bare.cores, room.cores / bare.cores);
    // These are 2000 * 16 * 15 = 480'000 deliveries. Only the rate is used, since packets sent
    // without a pause queue up and their delay would depend on the length of the run.
    const f64 fastest = measure<ThroughRoom>(2000, 0ms).per_second;
    const f64 fastest_bare = measure<BareSockets>(2000, 0ms).per_second;
    fmt::print("flat out: {:.0f} deliveries/s, bare sockets {:.0f}: {:.2f} times\n", fastest, fastest_bare,
               fastest / fastest_bare);
}

/// The host's steps follow each other at once; in a game they come 204 times a second.
void measure_download() {
    constexpr u32 guest_count = 3;
    const TempFolder folder;
    (void)base::set_file_size(folder / "child.cia", max_dlp_child_size);
    const LoopbackRoom loopback;
    BareConsole host({.dlp_child_file = folder / "child.cia"});
    std::vector<std::unique_ptr<RoomConnection>> connections;
    // Connection 0 is the host's and 1 to 3 are the guests', hence `<=`.
    for (u32 i = 0; i <= guest_count; ++i)
        connections.push_back(*room_connect(loopback.address, std::to_string(i), ""));
    set_room_link(host.system, room_link(*connections[0]));
    host.request("dlp:SRVR", {0x00010080, 0, guest_count});
    host.request("dlp:SRVR", {0x00050080, 0, 0});

    // Unlike a vector, a deque leaves the guests that have joined where they are when another is
    // added.
    std::deque<DlpGuest> guests;
    for (u32 i = 1; i <= guest_count; ++i)
        dlp_guest_join(guests.emplace_back(room_link(*connections[i])), connections[0]->client->mac, {},
                       false);
    while (host.system.dlp.guest_records.size() < guest_count) uds_pump(host.system);

    // All guests are in the host's records by now, so joining is not timed.
    const auto start = Clock::now();
    host.request("dlp:SRVR", {0x00070000});
    // Host and guests take turns on this one thread without sleeping, and the host's state alone
    // ends the loop. Each poll is handed the same time point, `start`.
    while (host.system.dlp.state != DlpServerState::ready) {
        uds_pump(host.system);
        dlp_tick(host.system);
        for (DlpGuest& guest : guests) dlp_guest_poll(guest, start);
    }
    // The rate is the sum over the guests: 3 * 64 MiB are 201 million bytes, so 2 seconds would
    // print as 101 MB/s.
    fmt::print("Download Play, 64 MiB to {} guests: {:.0f} MB/s\n", guest_count,
               guest_count * max_dlp_child_size / seconds_since(start) / 1e6);
}

void measure_idle_pump() {
    constexpr u32 calls = 10'000'000;
    BareConsole console;
    const auto nanoseconds_a_call = [&] {
        const auto start = Clock::now();
        for (u32 i = 0; i < calls; ++i) uds_pump(console.system);
        return seconds_since(start) / calls * 1e9;
    };
    // This has to run before the link is set below, since both measurements use the same console.
    const f64 outside = nanoseconds_a_call();
    const LoopbackRoom loopback;
    const auto connection = *room_connect(loopback.address, "alone", "");
    set_room_link(console.system, room_link(*connection));
    fmt::print("the pump: {:.1f} ns outside a room, {:.1f} ns in a quiet one\n", outside,
               nanoseconds_a_call());
}

} // namespace

int main() {
    base::keep_freed_memory();
    compare_relaying();
    measure_download();
    measure_idle_pump();
}
