/*
 * Reads and edits the raw network record, looks up peers, and makes the changes to a network that
 * commands and pump have in common. On a host the peer table comes first: after a change to it,
 * recount_nodes derives the status and the record's node count, and then the stations are told and
 * the title is signalled. Messages leave through uds_send, which encodes them for the room link.
 * An ending has two layers: uds_network_down tells the other side while its addresses are still
 * known, and leave_network then clears the local state.
 */
#include "core/services/wireless/network.h"

#include <algorithm>
#include <bit>

#include "base/bytes.h"
#include "core/ipc/answers.h"

#include "core/system.h"

namespace core {
namespace {

void send_to_stations(System& system, const WirelessMessage& message) {
    // The host stands in its own table as node 1, so it is skipped here.
    for (const Peer& peer : system.uds.peers)
        if (peer.node_id != host_node) uds_send(system, peer.mac, message);
    for (const MacAddress& spectator : system.uds.spectators) uds_send(system, spectator, message);
}

} // namespace

u8 record_byte(std::span<const u8> network, size_t offset) {
    return base::ByteReader(network).at<u8>(offset);
}

u32 network_id_of(std::span<const u8> network) {
    return base::ByteReader(network).big_endian_at<u32>(network_record::network_id);
}

std::span<const u8> application_data_of(std::span<const u8> network) {
    // The record's own size byte is capped, so a claim of 255 gives at most 200 bytes. In a full
    // record 0x40 + 200 is 0x108, exactly its end.
    const u8 size =
        std::min(record_byte(network, network_record::application_data_size), max_application_data_size);
    return base::ByteReader(network).bytes_at(network_record::application_data, size);
}

void replace_application_data(std::span<u8> network, std::span<const u8> data) {
    // The length of the data is the caller's to check: set_application_data refuses more than 200
    // bytes, which is all the room behind offset 0x40.
    if (network.size() != network_record_size) return;
    network[network_record::application_data_size] = static_cast<u8>(data.size());
    std::ranges::copy(data, &network[network_record::application_data]);
}

std::array<u8, node_record_size> node_info_of(const Peer& peer) {
    std::array<u8, node_record_size> record{};
    std::copy_n(peer.node.begin(), std::min(peer.node.size(), record.size()), record.begin());
    // Written after the copy, so the table's number replaces whatever the console put there
    // itself.
    base::store(&record[node_id_offset], peer.node_id);
    return record;
}

// The result points into the caller's table and must not be used after that table changes.
const Peer* find_node(std::span<const Peer> peers, u16 node_id) {
    const auto peer = std::ranges::find(peers, node_id, &Peer::node_id);
    return peer == peers.end() ? nullptr : &*peer;
}

const Peer* find_station(std::span<const Peer> peers, const MacAddress& mac) {
    const auto peer = std::ranges::find(peers, mac, &Peer::mac);
    return peer == peers.end() ? nullptr : &*peer;
}

bool is_hosting(const UdsState& uds) {
    return uds.connection.status == NetworkStatus::hosting;
}

bool has_joined(const UdsState& uds) {
    return uds.connection.status == NetworkStatus::client ||
           uds.connection.status == NetworkStatus::spectator;
}

bool is_connected(const UdsState& uds) {
    return is_hosting(uds) || has_joined(uds);
}

void uds_send(System& system, const MacAddress& to, const WirelessMessage& message) {
    if (!system.room_link) return;
    auto bytes = encode_wireless_message(message);
    if (!bytes)
        return uds_logger.warn("uds: could not write {}, {}", wireless_message_text(message), bytes.error());
    link_send(*system.room_link, to, std::move(*bytes));
}

void signal_status(System& system) {
    if (system.uds.status_event) system.kernel.signal_event(*system.uds.status_event);
}

void rebuild_node_status(StatusRecord& status, std::span<const Peer> peers) {
    const u16 before = std::exchange(status.node_bitmask, 0);
    status.nodes = {};
    for (const Peer& peer : peers) {
        // Only 1 to 16 have an entry and a bit; id 0 would index before the array.
        if (peer.node_id < host_node || peer.node_id > max_network_nodes) continue;
        status.nodes[peer.node_id - 1] = peer.node_id;
        status.node_bitmask |= static_cast<u16>(1 << (peer.node_id - 1));
    }
    status.total_nodes = static_cast<u8>(std::popcount(status.node_bitmask));
    // Or-ed in, so that changes gather until get_status clears them. A mask that goes from 0b0011
    // to 0b0101 adds 0b0110: node 2 went and node 3 came.
    status.changed_nodes |= before ^ status.node_bitmask;
}

void recount_nodes(UdsState& uds) {
    rebuild_node_status(uds.connection, uds.peers);
    if (uds.network.size() > network_record::total_nodes)
        uds.network[network_record::total_nodes] = uds.connection.total_nodes;
}

void broadcast_peers(System& system) {
    send_to_stations(system, wireless::Peers{system.uds.peers});
}

// The address is taken by value because eject_client passes one that lies inside the peer table,
// which the erasing below rearranges.
void remove_node(System& system, MacAddress mac) {
    UdsState& uds = system.uds;
    std::erase(uds.spectators, mac);
    const auto leaves = [&](const Peer& peer) { return peer.mac == mac && peer.node_id != host_node; };
    // A spectator has no node number, so its leaving changes no table and nobody is told.
    if (std::erase_if(uds.peers, leaves) == 0) return;
    recount_nodes(uds);
    broadcast_peers(system);
    signal_status(system);
}

void end_pending_join(System& system) {
    const auto join = std::exchange(system.uds.pending_join, std::nullopt);
    if (!join) return;
    // Signalled before the release, because the join's reference may be the last one.
    system.kernel.signal_event(join->event);
    system.kernel.objects.release(join->event);
}

void leave_network(System& system, StatusReason reason) {
    UdsState& uds = system.uds;
    end_pending_join(system);
    uds.peers.clear();
    uds.spectators.clear();
    uds.host_mac.reset();
    uds.next_beacon.reset();
    uds.passphrase.clear();
    for (BoundChannel& binding : uds.bindings) binding.packets.clear();

    // Joining counts as up too, so a join that is given up also signals the title.
    const bool was_up = uds.connection.status != NetworkStatus::not_connected;
    uds.connection = {.reason = reason, .node_id = uds.connection.node_id};
    if (was_up) signal_status(system);
}

void uds_network_down(System& system, StatusReason reason) {
    const UdsState& uds = system.uds;
    if (is_hosting(uds)) {
        send_to_stations(system, wireless::Leave{});
        uds_logger.debug("uds: the network is down");
    } else if (uds.connection.status != NetworkStatus::not_connected && uds.host_mac) {
        // This also reaches a host that has not yet answered a join, since host_mac is set as soon
        // as the join is sent.
        uds_send(system, *uds.host_mac, wireless::Leave{});
    }
    leave_network(system, reason);
}

} // namespace core
