// A member's side of a room. The front end keeps the `RoomConnection`, and gives a `RoomLink` to whoever
// plays the console's radio: the running console, or else the Download Play guest. The threads "room
// receiving" and "room sending" do all the waiting; except for `room_connect`, nothing here waits for the
// network.
#pragma once

#include <atomic>
#include <chrono>
#include <optional>
#include <thread>

#include "base/guarded.h"
#include "core/room/link.h"
#include "core/room/outbox.h"

namespace core {

using RoomPacket = from_room::Packet;

/// What has come from the room since it was last asked for.
struct RoomArrivals {
    /// Oldest first.
    std::vector<RoomPacket> packets;
    /// Who was in the room after the last of them. Null when nothing has come, or no list yet.
    std::shared_ptr<const std::vector<Member>> members;

    bool has_left(const MacAddress& station) const;
};

/// How many momentary packets may still go out. No title at its own speed comes near the limit; a
/// fast-forward would send a hundred times the usual, and crowd out the others.
struct Allowance {
    static constexpr f64 packets_a_second = 1000, most = 1000;

    bool take(std::chrono::steady_clock::time_point now);

    f64 packets = most;
    std::chrono::steady_clock::time_point since{};
};

/// How fast a long transfer may go beside a match. A line that is kept full takes its bytes in lumps, and all
/// else that is sent waits for the next of them. So a transfer slows down when the line has been full for a
/// while, and then feels its way up again.
struct TransferPace {
    /// Call it about 200 times a second, and subtract from `allowed` what is then sent.
    void next_step(bool line_is_full, std::chrono::steady_clock::time_point now);

    f64 bytes_a_step = 0x200, allowed = 0;
    /// When the line last had room.
    std::chrono::steady_clock::time_point free_at{};
    bool has_met_limit = false, has_slowed_down = false;
};

/// What a connection, its threads and its links share.
struct RoomClient {
    static constexpr size_t max_incoming = 4096;

    struct Inbox {
        /// When this is full, the oldest momentary packet is dropped. The others are kept, so that after a
        /// pause nobody has left unnoticed.
        std::deque<RoomPacket> incoming;
        std::shared_ptr<const std::vector<Member>> members;
    };

    RoomClient(from_room::Welcome welcome, SendSome send_some)
        : room_name(std::move(welcome.text)), mac(welcome.mac), outbox(std::move(send_some)) {}

    /// Takes in what the room has said.
    void hear(RoomMessage message);

    const std::string room_name;
    /// This member's address.
    const MacAddress mac;
    /// True until the connection is known to be gone.
    std::atomic<bool> connected = true;
    base::Guarded<Inbox> inbox;
    /// Spares the console the lock, 200 times a second, while nothing comes.
    std::atomic<bool> has_news = false;
    Outbox outbox;
    /// Both are used by whoever plays the radio, since nobody else sends.
    Allowance allowance;
    TransferPace pace;
};

/// The member leaves the room as soon as this ends.
struct RoomConnection {
    RoomConnection(base::Socket connected, std::shared_ptr<RoomClient> welcomed)
        : socket(std::move(connected)), client(std::move(welcomed)) {}
    RoomConnection(const RoomConnection&) = delete;
    ~RoomConnection();

    const base::Socket socket;
    const std::shared_ptr<RoomClient> client;
    std::jthread sending, receiving;
};

/// Takes as long as looking up the name, and up to ten seconds more: call it on a worker. The error is a
/// phrase for the player.
base::Result<std::unique_ptr<RoomConnection>> room_connect(std::string_view address, std::string nickname,
                                                           std::string password,
                                                           const std::stop_token& stop = {});

/// The members in the room's order. Empty until the room has sent its first list.
std::vector<Member> room_members(const RoomConnection& connection);

/// Empty says that no game runs.
void room_set_playing(const RoomConnection& connection, std::string text);

/// Packets that came before this call are never delivered.
RoomLink room_link(const RoomConnection& connection);

/// Whether there is a link, and its room is still there.
bool is_live(const std::optional<RoomLink>& link);

/// A payload of more than `max_room_payload` bytes is lost.
void link_send(const RoomLink& link, const MacAddress& to, std::vector<u8> payload);

/// About how many bytes wait for the line.
u64 link_unsent(const RoomLink& link);

RoomArrivals link_drain(const RoomLink& link);

/// The next `link_drain` gives the list of members even if nothing has come, for whoever has just learned of
/// stations that may be gone.
void link_repeat_members(const RoomLink& link);

} // namespace core
