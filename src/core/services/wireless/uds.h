// Local wireless, "nwm::UDS". The consoles of one room are its stations: one hosts a network, owns its node
// table and sends beacons; the others join and keep a copy of the table. All of it runs on the main thread
// and by the console's clock.
//   uds.cpp       the command table; setting up, hosting, joining    uds_data.cpp  scanning, binding, data
//   uds_pump.cpp  what arrives from the room, and what is due        network.cpp   what these three share
#pragma once

#include <deque>
#include <map>
#include <optional>

#include "core/ipc/ipc.h"
#include "core/room/link.h"
#include "core/services/wireless/peer.h"

namespace core {

inline constexpr size_t network_record_size = 0x108;
inline constexpr size_t max_passphrase_size = 255;
inline constexpr size_t max_uds_bindings = 16;
inline constexpr size_t max_bound_packets = 256;
inline constexpr size_t max_received_beacons = 15;

/// The numbers are those that the title reads, here and below.
enum class NetworkStatus : u32 { not_connected = 3, hosting = 6, joining = 7, client = 9, spectator = 10 };

/// Why the status last changed.
enum class StatusReason : u32 { none = 0, answered = 1, network_ended = 4 };

struct StatusRecord {
    NetworkStatus status = NetworkStatus::not_connected;
    StatusReason reason = StatusReason::none;
    /// This console's number, which outlasts the network.
    u16 node_id = 0;
    /// Bit n - 1: node n came or went since the title last read the status.
    u16 changed_nodes = 0;
    /// Entry n - 1 holds n while that node is present.
    std::array<u16, max_network_nodes> nodes{};
    u8 total_nodes = 0;
    u8 max_nodes = 0;
    u16 node_bitmask = 0;
};

struct BoundPacket {
    u16 from = 0;
    std::vector<u8> payload;
};

/// A data channel on which the title listens.
struct BoundChannel {
    u32 bind_id = 0;
    u8 channel = 0;
    /// The one node that is listened to, or `every_node`.
    u16 node_filter = 0;
    /// Signalled by each packet. The binding holds a reference.
    ObjectId event = 0;
    /// Oldest first.
    std::deque<BoundPacket> packets;
};

struct ReceivedBeacon {
    MacAddress mac{};
    u8 channel = 0;
    std::vector<u8> frame;
};

/// A thread that waits for a host's answer.
struct PendingJoin {
    ThreadSlot thread = 0;
    /// What it waits on. The join holds a reference.
    ObjectId event = 0;
    u64 deadline = 0;
    bool spectator = false;
};

/// The members stand in the order of a saved state, as do those of the records above.
struct UdsState {
    bool initialized = false;
    /// Made by the first initialisation, and kept.
    std::optional<ObjectId> status_event;
    /// This console's node record; empty before the first initialisation.
    std::vector<u8> node_info;
    StatusRecord connection;
    /// The record of the network last hosted or joined: `network_record_size` bytes, or none before the
    /// first.
    std::vector<u8> network;
    /// The host's address, which is this console's own while it hosts.
    std::optional<MacAddress> host_mac;
    /// Only a host keeps it.
    std::vector<u8> passphrase;
    /// The node table, with the host and this console.
    std::vector<Peer> peers;
    std::vector<BoundChannel> bindings;
    /// Oldest first, one for each sender.
    std::deque<ReceivedBeacon> beacons;
    std::optional<u64> next_beacon;
    std::optional<PendingJoin> pending_join;

    /// Not saved. They are no nodes, but the host tells them of the nodes and of the network's end.
    std::vector<MacAddress> spectators;
    /// Not saved. How many packets of each station came to nothing.
    std::map<MacAddress, u64> useless_packets;
};

/// Until the title has initialised it, the service declines everything outside a room.
bool uds_handler(System& system, CommandBuffer request, u32 header);

/// Once in a service period: takes what the room has brought, for Download Play too, and sends what is due.
void uds_pump(System& system);

/// Puts the console into a room, or takes it out. Addresses mean nothing in another room, so a network or a
/// Download Play session ends here, and both the title and the other consoles are told.
void set_room_link(System& system, std::optional<RoomLink> link);

} // namespace core
