// A room without sockets, threads or time: what a link sends is in the others' queues when the call returns.
#pragma once

#include "core/room/client.h"
#include "core/services/wireless/messages.h"

class FakeRoom {
public:
    /// The members' addresses end in 1, 2, 3 and so on.
    core::RoomLink join();
    /// Cuts the member's connection, as when its program is killed.
    void drop(const core::MacAddress& member);
    void close();

    /// While set, the members' connections take no byte. What piles up then is never delivered.
    bool jammed = false;

private:
    void relay(const core::MacAddress& sender, std::span<const u8> frame);
    void announce_members();

    std::vector<std::shared_ptr<core::RoomClient>> clients;
    u8 last_number = 0;
};

/// A member whose every word the test chooses.
struct Station {
    explicit Station(FakeRoom& room) : link(room.join()), mac(link.client->mac) {}

    void send(const core::MacAddress& to, const core::WirelessMessage& message) const;

    /// What came since the last call of either function.
    std::vector<core::WirelessMessage> heard() const;
    /// Their kinds, with spaces between them.
    std::string heard_kinds() const;

    core::RoomLink link;
    core::MacAddress mac;
};

/// From pairs of hexadecimal digits, with or without spaces between them.
std::vector<u8> from_hex(std::string_view digits);

/// 0, 1, 2 and so on, from `first`.
std::vector<u8> counting_bytes(size_t size, u32 first = 0);
