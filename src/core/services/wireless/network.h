// What the commands and the pump of "nwm::UDS" share: the layout of a network record, the service's results,
// and the changes to a network that both make.
#pragma once

#include <span>

#include "base/log/log.h"
#include "core/room/client.h"
#include "core/services/wireless/messages.h"
#include "core/services/wireless/uds.h"

namespace core {

inline constexpr base::Log uds_logger{"morvek_core::services::uds"};

/// Offsets in a network record. Its other bytes are the title's own, and travel unchanged.
namespace network_record {
inline constexpr size_t host_mac = 0x00;
inline constexpr size_t channel = 0x06;
/// The organisation's identifier and a type, with which the record's part of a beacon begins.
inline constexpr size_t vendor = 0x0C;
/// These two are big-endian.
inline constexpr size_t attributes = 0x16;
inline constexpr size_t network_id = 0x18;
inline constexpr size_t total_nodes = 0x1C;
inline constexpr size_t max_nodes = 0x1D;
inline constexpr size_t application_data_size = 0x3F;
inline constexpr size_t application_data = 0x40;
} // namespace network_record

inline constexpr u8 max_application_data_size = 200;
inline constexpr u32 max_data_size = 1478;

namespace uds_result {
inline constexpr ResultCode wrong_role{0xC8A111EA};
inline constexpr ResultCode wrong_status{0xC8A113EA};
inline constexpr ResultCode out_of_range{0xE10113E9};
inline constexpr ResultCode zero_argument{0xE10113EA};
inline constexpr ResultCode node_not_found{0xE10113FA};
inline constexpr ResultCode too_many_bindings{0xC86113F3};
inline constexpr ResultCode no_such_destination{0xC90113FA};
inline constexpr ResultCode not_welcomed{0xC92113FE};
} // namespace uds_result

// Reading a network record of any length: what it lacks is zero.

u8 record_byte(std::span<const u8> network, size_t offset);
u32 network_id_of(std::span<const u8> network);
std::span<const u8> application_data_of(std::span<const u8> network);

/// Does nothing before the first network, which has no record yet.
void replace_application_data(std::span<u8> network, std::span<const u8> data);

/// The node's whole record, with its id in place.
std::array<u8, node_record_size> node_info_of(const Peer& peer);

const Peer* find_node(std::span<const Peer> peers, u16 node_id);
const Peer* find_station(std::span<const Peer> peers, const MacAddress& mac);

bool is_hosting(const UdsState& uds);
/// Whether this console is in a network as a client or a spectator.
bool has_joined(const UdsState& uds);
bool is_connected(const UdsState& uds);

/// Does nothing outside a room.
void uds_send(System& system, const MacAddress& to, const WirelessMessage& message);

/// Signals the title's status event. Called after each change that a title would want to see.
void signal_status(System& system);

/// Brings the status in line with the node table, and marks the nodes that came or went.
void rebuild_node_status(StatusRecord& status, std::span<const Peer> peers);

/// Rebuilds a host's status, and the count of nodes in its network record.
void recount_nodes(UdsState& uds);

/// Sends the host's node table to its clients and spectators.
void broadcast_peers(System& system);

/// Takes a client or a spectator out of the hosted network.
void remove_node(System& system, MacAddress mac);

/// Wakes the thread that waits for a host's answer, if one does.
void end_pending_join(System& system);

/// Ends the network here, and tells nobody but the title. The bindings stay, without their packets.
void leave_network(System& system, StatusReason reason);

/// Tells the other side, and then leaves the network.
void uds_network_down(System& system, StatusReason reason);

} // namespace core
