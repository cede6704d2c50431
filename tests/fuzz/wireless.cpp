// A hostile room against a console and a Download Play guest, with a title that asks whatever it likes in
// between. The input is a series of steps: a byte for the kind, a byte for the size, and that many bytes.
#include <cstdlib>

#include "base/bytes.h"
#include "core/services/wireless/dlp_guest.h"
#include "support/bare_console.h"

using namespace core;

namespace {

enum Step : u8 { frame_body, packet, uds_request, dlp_request, time_passes, guest_joins, step_count };

constexpr MacAddress station(u8 number) {
    return {0, 0, 0, 0, 0, number};
}

void must(bool holds) {
    if (!holds) std::abort();
}

/// Whatever the console says, a room must be able to read.
RoomLink make_link() {
    const auto send = [](std::span<const u8> frame, base::Deadline) -> base::SocketResult<size_t> {
        const auto message = decode_member_message(frame.subspan(sizeof(u32)));
        must(message && decode_wireless_message(std::get<to_room::Send>(*message).payload));
        return frame.size();
    };
    return {std::make_shared<RoomClient>(from_room::Welcome{station(9)}, send)};
}

/// Small words are likelier to mean something than any four bytes; the highest stand for addresses.
void ask(BareConsole& console, std::string_view service, std::span<const u8> bytes) {
    if (bytes.empty() || !console.kernel.current) return;
    std::vector<u32> words(21);
    words[0] = u32{bytes[0]} << 16;
    for (size_t i = 1; i < std::min(bytes.size(), words.size()); ++i)
        words[i] = bytes[i] == 0xFF   ? ~0u
                   : bytes[i] >= 0xF0 ? BareConsole::scratch + bytes[i] % 16
                                      : bytes[i];
    console.request(service, words);
}

void check_bounds(const System& system) {
    const UdsState& uds = system.uds;
    must(uds.network.empty() || uds.network.size() == network_record_size);
    must(uds.peers.size() <= max_network_nodes && uds.beacons.size() <= max_received_beacons);
    for (const Peer& peer : uds.peers) must(peer.node.size() <= node_record_size);
    must(uds.pending_join.has_value() == (uds.connection.status == NetworkStatus::joining));
    must(system.dlp.guest_records.size() <= max_dlp_guests);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    // Any small file will do as the child.
    static BareConsole console({.dlp_child_file = __FILE__});
    System& system = console.system;
    DlpGuest guest(make_link());
    set_room_link(system, make_link());
    console.kernel.end_wait(0, WaitTimedOut{});
    reschedule(system);
    console.write_bytes(BareConsole::scratch, std::vector<u8>(0x1000));
    console.request("dlp:SRVR", {0x00020000});
    console.kernel.handles.close(console.kernel.objects, console.request("nwm::UDS", {0x00010000}).at(3));

    const auto hear = [&](const RoomMessage& message) {
        system.room_link->client->hear(message);
        guest.link.client->hear(message);
    };
    for (base::ByteReader input({data, size}); input.ok();) {
        const u8 kind = input.read<u8>();
        const std::span<const u8> bytes = input.take(input.read<u8>());
        switch (kind % step_count) {
        case frame_body:
            if (const auto message = decode_member_message(bytes)) must(make_frame(*message).ok());
            if (const auto message = decode_room_message(bytes)) hear(*message);
            printable(base::text_of(bytes));
            break;
        case packet:
            if (const auto message = decode_wireless_message(bytes)) wireless_message_text(*message);
            hear(RoomPacket{station(kind / step_count), {bytes.begin(), bytes.end()}});
            break;
        case uds_request: ask(console, "nwm::UDS", bytes); break;
        case dlp_request: ask(console, "dlp:SRVR", bytes); break;
        case time_passes: console.cpu.cycles += ms_to_ticks(kind * 25); break;
        case guest_joins: dlp_guest_join(guest, station(0), {}, bit(kind, 7)); break;
        }
        reschedule(system);
        uds_pump(system);
        dlp_tick(system);
        dlp_guest_poll(guest, {});
        check_bounds(system);
    }
    return 0;
}
