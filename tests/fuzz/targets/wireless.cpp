// A hostile room against a console and a Download Play guest, with a title that asks whatever it likes in
// between. The input is a series of steps: a byte for the kind, a byte for the size, and that many bytes.
// Watches: core/room/*.cpp core/services/wireless/*.cpp base/compact.cpp
#include "core/services/wireless/dlp_guest.h"
#include "fuzz/target.h"
#include "support/bare_console.h"
#include "support/packaged.h"

using namespace core;

namespace {

// A step's kind byte is taken modulo `step_count`, so all 256 values mean something, and what is
// left of the byte serves as a parameter. With six kinds, byte 13 is a `packet` (13 % 6 = 1) from
// station 2 (13 / 6 = 2).
enum Step : u8 { frame_body, packet, uds_request, dlp_request, time_passes, guest_joins, step_count };

// Addresses differ in their last byte alone. Station 9 is the console's own and also the guest's,
// since both links come from `make_link`.
constexpr MacAddress station(u8 number) {
    return {0, 0, 0, 0, 0, number};
}

// A link with no socket behind it: what is sent is checked on the spot and then reported as sent
// in full.
RoomLink make_link() {
    const auto send = [](std::span<const u8> frame, base::Deadline) -> base::SocketResult<size_t> {
        // The frame starts with a `u32` that is not part of the message, so it is skipped before
        // decoding. `everybody_leaves` cuts off the same four bytes.
        const auto message = decode_member_message(frame.subspan(sizeof(u32)));
        promised(message && decode_wireless_message(std::get<to_room::Send>(*message).payload),
                 "what the console says can be read");
        return frame.size();
    };
    return {std::make_shared<RoomClient>(from_room::Welcome{station(9)}, send)};
}

/// Makes a request from the bytes. Most become small numbers, which mean something more often than random
/// words do; the highest become -1 or an address.
void ask(BareConsole& console, std::string_view service, std::span<const u8> bytes) {
    if (bytes.empty() || !console.kernel.current) return;
    // The first byte goes into the upper half of the header word, so 0x12 asks with header
    // 0x00120000. Bytes after the 21st are ignored, and words without a byte stay 0. An argument
    // of 0xF3 becomes `scratch + 3`, one of 0xEF stays 239.
    std::vector<u32> words(21);
    words[0] = u32{bytes[0]} << 16;
    for (size_t i = 1; i < std::min(bytes.size(), words.size()); ++i)
        words[i] = bytes[i] == 0xFF   ? ~0u
                   : bytes[i] >= 0xF0 ? BareConsole::scratch + bytes[i] % 16
                                      : bytes[i];
    console.request(service, words);
}

// Runs after each step, so a broken promise points at the step that broke it.
void check_bounds(const System& system) {
    const UdsState& uds = system.uds;
    promised(uds.network.empty() || uds.network.size() == network_record_size, "a network is whole");
    promised(uds.peers.size() <= max_network_nodes && uds.beacons.size() <= max_received_beacons &&
                 system.dlp.guest_records.size() <= max_dlp_guests,
             "lists are bounded");
    for (const Peer& peer : uds.peers)
        promised(peer.node.size() <= node_record_size, "a node fits its record");
    promised(uds.pending_join.has_value() == (uds.connection.status == NetworkStatus::joining),
             "a join has a thread that waits");
}

// The console lives on from one input to the next, whereas the guest and both links are new. The
// lines before the loop therefore bring the console back to a common start, so that an input's
// outcome depends less on those before it.
void play_steps(BareConsole& console, Input steps) {
    System& system = console.system;
    DlpGuest guest(make_link());
    set_room_link(system, make_link());
    // The last input may have left the thread waiting in a request. Its wait is ended as if by a
    // timeout, since requests need a thread that runs.
    console.kernel.end_wait(0, WaitTimedOut{});
    reschedule(system);
    console.write_bytes(BareConsole::scratch, std::vector<u8>(0x1000));
    console.request("dlp:SRVR", {0x00020000});
    // The fourth word of the reply is a handle. It is closed at once, or each input would leave
    // one more open.
    console.kernel.handles.close(console.kernel.objects, console.request("nwm::UDS", {0x00010000}).at(3));

    // The console and the guest sit in the same room, so both hear whatever the room says.
    const auto hear = [&](const RoomMessage& message) {
        system.room_link->client->hear(message);
        guest.link.client->hear(message);
    };
    // `ok()` is asked between steps, so the step in which the bytes run out is still carried out.
    for (base::ByteReader input(steps); input.ok();) {
        const u8 kind = input.read<u8>();
        const std::span<const u8> bytes = input.take(input.read<u8>());
        switch (kind % step_count) {
        // The same bytes are tried as a member's message and as a room's, but just the latter is
        // delivered. The text is made for the sake of running `printable`; its result is dropped.
        case frame_body:
            if (const auto message = decode_member_message(bytes))
                promised(make_frame(*message).ok(), "a message can be passed on");
            if (const auto message = decode_room_message(bytes)) hear(*message);
            printable(base::text_of(bytes));
            break;
        case packet:
            if (const auto message = decode_wireless_message(bytes)) wireless_message_text(*message);
            // The packet is delivered even if it could not be decoded, because the receivers have
            // to cope with that themselves.
            hear(RoomPacket{station(kind / step_count), {bytes.begin(), bytes.end()}});
            break;
        case uds_request: ask(console, "nwm::UDS", bytes); break;
        case dlp_request: ask(console, "dlp:SRVR", bytes); break;
        // The whole byte counts here, not the quotient: kind 4 lets 100 ms pass, kind 10 lets 250
        // ms pass, and the highest, 250, makes it 6250 ms.
        case time_passes: console.cpu.cycles += ms_to_ticks(kind * 25); break;
        // The top bit of the kind is the last argument: clear in kind 5, set in kind 131.
        case guest_joins: dlp_guest_join(guest, station(0), {}, bit(kind, 7)); break;
        }
        // Threads get their turn first, then both services and the guest work off what the step
        // has brought, and the bounds are checked last, on the settled state.
        reschedule(system);
        uds_pump(system);
        dlp_tick(system);
        dlp_guest_poll(guest, {});
        check_bounds(system);
    }
}

using Bytes = std::vector<u8>;

// The size is read before the two bytes go in, so it counts the payload alone. It has to fit a
// byte, which limits a seed's step to 255 bytes.
Bytes step(int kind, Bytes bytes = {}) {
    bytes.insert(bytes.begin(), {static_cast<u8>(kind), static_cast<u8>(bytes.size())});
    return bytes;
}

// The inverse of what `play_steps` does with a packet's kind: station 2 gives 1 + 6 * 2 = 13.
Bytes from(u8 station, const WirelessMessage& message) {
    return step(packet + step_count * station, *encode_wireless_message(message));
}

Bytes joined(std::initializer_list<Bytes> steps) {
    Bytes all;
    for (const Bytes& one : steps) all.insert(all.end(), one.begin(), one.end());
    return all;
}

/// As a network's host and client, and as Download Play's host and guest.
Seeds whole_sessions() {
    namespace w = wireless;
    const auto uds = [](Bytes words) { return step(uds_request, std::move(words)); };
    const auto dlp = [](Bytes words) { return step(dlp_request, std::move(words)); };
    // `ask` turns this byte into the start of the scratch memory.
    constexpr u8 address = 0xF0;
    const std::vector<Peer> peers = {{1, station(0), {1, 2}}, {2, station(9), {}}};
    // The list names station 7 alone, which takes part in none of the sessions, so the stations
    // they talked to are gone.
    const RoomFrame others = *make_frame(from_room::Members{{{"a", station(7), "b"}}});
    const Bytes everybody_leaves = step(frame_body, {others->begin() + sizeof(u32), others->end()});
    const Bytes traffic = joined({uds({0x12, 1, 0xFF, 1, 0xFF}), from(0, w::Data{0, 1, 1, 0xFFFF, {1, 2}}),
                                  uds({0x14, 1, 9, 9}), uds({0x17, 0, 3, 1, 0, 4, 2, 0, address}),
                                  uds({0x0D, 2}), uds({0x1A}), uds({0x11, 9})});
    Bytes scan = {0x0F, 99, 0, 0, 0xFF, 0xFF};
    // Fills the words from the seventh to the last that `ask` reads with addresses.
    scan.resize(21, address);
    return {joined({uds({0x1D, 0, 0, address}), from(0, w::Join{.node = {1}}),
                    from(1, w::Join{.spectator = true}), uds({0x10, 4, 0, address}), traffic,
                    step(time_passes + step_count), uds({5, 2}), from(1, w::Leave{}), everybody_leaves}),
            joined({uds({0x1E, 1, 0, 0, address}), from(0, w::Welcome{2, Bytes(70), peers}),
                    from(0, w::Peers{peers}), traffic, from(2, w::Beacon{1, {1, 2}}), uds(scan),
                    everybody_leaves}),
            joined({dlp({1, 0, 3}), dlp({5, 1, 0}), from(0, w::DlpJoin{Bytes(41)}), dlp({9, 2}), dlp({7}),
                    from(0, w::DlpNeed{true}), dlp({13, 2}), dlp({12, 2}), from(0, w::DlpReady{}), dlp({8}),
                    everybody_leaves}),
            joined({from(0, w::DlpOffer{{1, {}, 2, 0, 1, true}}), step(guest_joins), from(0, w::DlpTaken{2}),
                    from(0, w::DlpStart{}), from(0, w::DlpPiece{0, 2, {1}}), from(0, w::DlpPiece{1, 2, {2}}),
                    from(0, w::DlpBegin{{1, 2}}), everybody_leaves})};
}

// Holds the one console that all inputs share; `play_steps` relies on getting it back as the last
// input left it.
struct Wireless : FuzzTarget {
    Seeds seeds() override { return whole_sessions(); }
    void feed(Input input) override { play_steps(console, input); }

    /// Any small file will do as the child.
    BareConsole console{{.dlp_child_file = packaged_file("patches/before.bin")}};
};

const Listed<Wireless> listed("wireless");

} // namespace
