/*
 * Connects room clients by direct calls instead of sockets. A client's send function leads to
 * `relay`, which decodes the frame and puts the payload into the queues of the receivers before it
 * returns. Joining and dropping send everybody left the new list of members. A `Station` wraps one
 * such link and translates between wireless messages and payloads.
 */
#include "support/fake_room.h"

#include <numeric>

#include "base/text.h"

using namespace core;

RoomLink FakeRoom::join() {
    const MacAddress mac = {0x02, 0x4D, 0x4B, 0, 0, ++last_number};
    // The function keeps a pointer to the room, so the room must outlive all sending by its
    // members.
    const auto send = [this, mac](std::span<const u8> frame, base::Deadline) -> base::SocketResult<size_t> {
        if (jammed) return base::SocketError{base::SocketError::Kind::timed_out};
        relay(mac, frame);
        return frame.size();
    };
    // The client is added before the announcement, so its own first list already includes it.
    clients.push_back(std::make_shared<RoomClient>(from_room::Welcome{mac, "fake"}, send));
    announce_members();
    return {clients.back()};
}

void FakeRoom::drop(const MacAddress& member) {
    std::erase_if(clients, [&](const auto& client) { return client->mac == member; });
    announce_members();
}

void FakeRoom::close() {
    // The list is emptied first, and nobody is told of new members; each client only learns that
    // it is disconnected.
    for (const auto& client : std::exchange(clients, {})) client->connected = false;
}

void FakeRoom::relay(const MacAddress& sender, std::span<const u8> frame) {
    // The frame begins with a u32 that the decoder does not take. Only `Send` is expected here,
    // and `std::get` throws on another kind.
    const auto send = std::get<to_room::Send>(*decode_member_message(frame.subspan(sizeof(u32))));
    for (const auto& client : clients)
        if (client->mac != sender && (send.to == client->mac || send.to == broadcast_mac))
            client->hear(RoomPacket{sender, send.payload});
}

void FakeRoom::announce_members() {
    from_room::Members list;
    for (const auto& client : clients) list.members.push_back({.mac = client->mac});
    for (const auto& client : clients) client->hear(list);
}

void Station::send(const MacAddress& to, const WirelessMessage& message) const {
    link_send(link, to, *encode_wireless_message(message));
}

std::vector<WirelessMessage> Station::heard() const {
    std::vector<WirelessMessage> messages;
    // Draining empties the queue, so a message is given out once, whether here or through
    // `heard_kinds`.
    const RoomArrivals arrivals = link_drain(link);
    for (const RoomPacket& packet : arrivals.packets)
        messages.push_back(*decode_wireless_message(packet.payload));
    return messages;
}

std::string Station::heard_kinds() const {
    std::string kinds;
    for (const WirelessMessage& message : heard()) {
        const std::string text = wireless_message_text(message);
        // The kind ends at the first space or parenthesis; a text with neither is kept whole.
        kinds += (kinds.empty() ? "" : " ") + text.substr(0, text.find_first_of(" ("));
    }
    return kinds;
}

std::vector<u8> from_hex(std::string_view digits) {
    std::vector<u8> bytes;
    // Trimming in each round allows spaces between pairs, not within them. A single digit left at
    // the end makes `substr(2)` throw.
    for (digits = base::trim(digits); !digits.empty(); digits = base::trim(digits.substr(2)))
        bytes.push_back(base::parse_integer<u8>(digits.substr(0, 2), 16).value());
    return bytes;
}

std::vector<u8> counting_bytes(size_t size, u32 first) {
    std::vector<u8> bytes(size);
    // Counting wraps after 255: three bytes from 254 are FE, FF, 00.
    std::iota(bytes.begin(), bytes.end(), static_cast<u8>(first));
    return bytes;
}
