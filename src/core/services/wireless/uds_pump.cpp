// The periodic half of "nwm::UDS". Messages come from strangers: each counts only in the status and from the
// station that it belongs to, and is cut to size before it is kept.
#include <algorithm>
#include <bit>

#include "core/services/wireless/beacon.h"
#include "core/services/wireless/dlp_traffic.h"
#include "core/services/wireless/network.h"

#include "core/system.h"

namespace core {
namespace {

/// 102.4 ms.
constexpr u64 beacon_period = 27'454'654;
/// More than a room has members.
constexpr size_t max_spectators = 64;

bool is_host(const UdsState& uds, const MacAddress& sender) {
    return uds.host_mac == sender;
}

std::vector<Peer> bounded(std::vector<Peer> peers) {
    if (peers.size() > max_network_nodes) peers.resize(max_network_nodes);
    for (Peer& peer : peers) peer.node = bounded_node_record(peer.node);
    return peers;
}

/// Whether to log a packet that came to nothing. A member can send them as fast as its line allows, so only
/// its first, second, fourth and so on get a line.
bool is_worth_a_line(UdsState& uds, const MacAddress& sender) {
    if (uds.useless_packets.size() >= max_spectators) uds.useless_packets.clear();
    return std::has_single_bit(++uds.useless_packets[sender]);
}

void on_beacon(UdsState& uds, const MacAddress& sender, wireless::Beacon& beacon) {
    // A larger beacon would take the room of all the others when a title scans.
    if (is_hosting(uds) || beacon.frame.size() > max_beacon_size) return;
    if (has_joined(uds) && is_host(uds, sender)) {
        const auto data = announced_application_data(beacon.frame);
        if (data && data->size() <= max_application_data_size) replace_application_data(uds.network, *data);
    }
    std::erase_if(uds.beacons, [&](const ReceivedBeacon& heard) { return heard.mac == sender; });
    if (uds.beacons.size() >= max_received_beacons) uds.beacons.pop_front();
    uds.beacons.push_back({sender, beacon.channel, std::move(beacon.frame)});
}

std::optional<u16> next_free_node_id(const UdsState& uds) {
    for (u16 id = host_node + 1; id <= uds.connection.max_nodes; ++id)
        if (!find_node(uds.peers, id)) return id;
    return std::nullopt;
}

/// The station's node id, which is 0 for a spectator; nothing when the network is full.
std::optional<u16> admit(UdsState& uds, const MacAddress& station, const wireless::Join& join) {
    if (const Peer* known = find_station(uds.peers, station)) return known->node_id;
    const auto id = join.spectator ? 0 : next_free_node_id(uds);
    if (!id) return std::nullopt;

    std::erase(uds.spectators, station);
    if (!join.spectator) {
        uds.peers.push_back({*id, station, bounded_node_record(join.node)});
        recount_nodes(uds);
    } else if (uds.spectators.size() < max_spectators) {
        uds.spectators.push_back(station);
    }
    return id;
}

void on_join(System& system, const MacAddress& sender, const wireless::Join& join) {
    UdsState& uds = system.uds;
    if (!is_hosting(uds)) return;
    if (join.network_id != network_id_of(uds.network) || join.passphrase != uds.passphrase) {
        if (is_worth_a_line(uds, sender))
            uds_logger.info("uds: {} asked to join with the wrong network or passphrase", format_mac(sender));
        return uds_send(system, sender, wireless::Refused{});
    }
    const auto node_id = admit(uds, sender, join);
    if (!node_id) {
        if (is_worth_a_line(uds, sender))
            uds_logger.info("uds: {} asked to join a full network", format_mac(sender));
        return uds_send(system, sender, wireless::Refused{});
    }
    uds_logger.info("uds: {} joined as node {}", format_mac(sender), *node_id);
    uds_send(system, sender, wireless::Welcome{*node_id, uds.network, uds.peers});
    broadcast_peers(system);
    signal_status(system);
}

/// Null once the join's time is up or its thread runs again: its command buffer may hold another request.
const ThreadRecord* waiting_thread(const System& system, const PendingJoin& join) {
    if (system.cpu.cycles >= join.deadline || join.thread >= system.kernel.threads.size()) return nullptr;
    const ThreadRecord& thread = system.kernel.threads[join.thread];
    const bool waits = thread.state == ThreadState::waiting && thread.waiting_on == std::vector{join.event};
    return waits ? &thread : nullptr;
}

void on_welcome(System& system, const MacAddress& sender, wireless::Welcome& welcome) {
    UdsState& uds = system.uds;
    if (!uds.pending_join || !is_host(uds, sender)) return;
    const ThreadRecord* thread = waiting_thread(system, *uds.pending_join);
    if (!thread) {
        uds_logger.info("uds: the host answered too late");
        return uds_network_down(system, uds.connection.reason);
    }

    uds.network = std::move(welcome.network);
    uds.network.resize(network_record_size);
    uds.peers = bounded(std::move(welcome.peers));
    uds.connection = {.status =
                          uds.pending_join->spectator ? NetworkStatus::spectator : NetworkStatus::client,
                      .reason = StatusReason::answered,
                      .node_id = welcome.node_id,
                      .max_nodes = uds.network[network_record::max_nodes]};
    rebuild_node_status(uds.connection, uds.peers);

    CommandBuffer answer{.memory = system.memory, .tls = thread->tls_address};
    answer.command = command_id(answer[0]);
    reply_success(answer);
    end_pending_join(system);
    uds_logger.info("uds: joined as node {}", welcome.node_id);
    signal_status(system);
}

void on_refused(System& system, const MacAddress& sender) {
    if (!system.uds.pending_join || !is_host(system.uds, sender)) return;
    uds_logger.info("uds: the host turned this console away");
    leave_network(system, StatusReason::answered);
}

void on_peers(System& system, const MacAddress& sender, wireless::Peers& list) {
    UdsState& uds = system.uds;
    if (!has_joined(uds) || !is_host(uds, sender)) return;
    uds.peers = bounded(std::move(list.peers));
    rebuild_node_status(uds.connection, uds.peers);
    signal_status(system);
}

void on_leave(System& system, MacAddress sender) {
    const UdsState& uds = system.uds;
    if (is_hosting(uds)) return remove_node(system, sender);
    if (uds.connection.status == NetworkStatus::not_connected || !is_host(uds, sender)) return;
    uds_logger.info("uds: the host ended the network, or sent this console away");
    leave_network(system, StatusReason::network_ended);
}

/// The room vouches for an address, but not for the number that the title is told. Only the host, which gives
/// the numbers out, is taken at its word.
bool may_speak_as(const UdsState& uds, const MacAddress& sender, u16 node_id) {
    const Peer* peer = find_station(uds.peers, sender);
    return is_host(uds, sender) || (peer && peer->node_id == node_id);
}

void on_data(System& system, const MacAddress& sender, const wireless::Data& data) {
    UdsState& uds = system.uds;
    if (!is_connected(uds) || !may_speak_as(uds, sender, data.from)) return;
    if (data.network_id != network_id_of(uds.network)) return;
    if (data.to != every_node && data.to != uds.connection.node_id) return;
    // No console sends more. Such a packet could not be pulled, and would hold up all behind it.
    if (data.payload.size() > max_data_size) return;

    for (BoundChannel& binding : uds.bindings) {
        if (binding.channel != data.channel) continue;
        if (binding.node_filter != every_node && binding.node_filter != data.from) continue;
        if (binding.packets.size() >= max_bound_packets) binding.packets.pop_front();
        binding.packets.push_back({data.from, data.payload});
        system.kernel.signal_event(binding.event);
    }
}

void on_packet(System& system, const RoomPacket& packet) {
    const MacAddress& sender = packet.from;
    auto message = decode_wireless_message(packet.payload);
    if (!message) {
        if (is_worth_a_line(system.uds, sender))
            uds_logger.warn("uds: {} sent something unreadable, {}", format_mac(sender), message.error());
        return;
    }
    if (is_download_play(*message)) return dlp_on_message(system, sender, *message);
    if (!system.uds.initialized) return;
    std::visit(overloaded{
                   [&](wireless::Beacon& beacon) { on_beacon(system.uds, sender, beacon); },
                   [&](wireless::Join& join) { on_join(system, sender, join); },
                   [&](wireless::Welcome& welcome) { on_welcome(system, sender, welcome); },
                   [&](wireless::Refused&) { on_refused(system, sender); },
                   [&](wireless::Peers& list) { on_peers(system, sender, list); },
                   [&](wireless::Leave&) { on_leave(system, sender); },
                   [&](wireless::Data& data) { on_data(system, sender, data); },
                   [](auto&) {},
               },
               *message);
}

/// A program that was killed or cut off has said no goodbye, but the room no longer lists it.
void notice_departures(System& system, const RoomArrivals& arrivals) {
    const UdsState& uds = system.uds;
    std::vector<MacAddress> gone;
    const auto check = [&](const MacAddress& station) {
        if (arrivals.has_left(station)) gone.push_back(station);
    };
    if (is_hosting(uds)) {
        for (const Peer& peer : uds.peers) check(peer.mac);
        for (const MacAddress& spectator : uds.spectators) check(spectator);
    } else if (has_joined(uds) && uds.host_mac) {
        check(*uds.host_mac);
    }
    for (const MacAddress& station : std::exchange(gone, {})) on_leave(system, station);

    for (const DlpGuestRecord& guest : system.dlp.guest_records) check(guest.mac);
    for (const MacAddress& guest : gone) dlp_on_message(system, guest, wireless::DlpLeave{});
}

/// Beacons stay in step with the first one, and a long pause is followed by one, not by a burst.
void send_due_beacon(System& system) {
    UdsState& uds = system.uds;
    const u64 now = system.cpu.cycles;
    if (!is_hosting(uds) || !uds.next_beacon || now < *uds.next_beacon) return;
    uds.next_beacon = now + beacon_period - (now - *uds.next_beacon) % beacon_period;
    uds_send(system, broadcast_mac,
             wireless::Beacon{record_byte(uds.network, network_record::channel),
                              uds_build_beacon(uds.network, uds.peers)});
}

void expire_join(System& system) {
    const UdsState& uds = system.uds;
    if (!uds.pending_join || system.cpu.cycles < uds.pending_join->deadline) return;
    uds_logger.info("uds: the host never answered");
    // The host may only be paused, and would then still admit this console.
    uds_network_down(system, uds.connection.reason);
}

void lose_network(System& system) {
    if (system.uds.connection.status == NetworkStatus::not_connected) return;
    uds_logger.info("uds: the room is gone, and the network with it");
    uds_network_down(system, StatusReason::network_ended);
}

void uds_link_lost(System& system) {
    lose_network(system);
    system.uds.beacons.clear();
    dlp_link_lost(system);
}

} // namespace

void uds_pump(System& system) {
    if (!system.room_link) return;
    const RoomArrivals arrivals = link_drain(*system.room_link);
    for (const RoomPacket& packet : arrivals.packets) on_packet(system, packet);
    notice_departures(system, arrivals);

    if (!system.uds.initialized) return;
    if (!is_live(system.room_link)) return lose_network(system);
    send_due_beacon(system);
    expire_join(system);
}

void set_room_link(System& system, std::optional<RoomLink> link) {
    if (system.room_link || link) uds_link_lost(system);
    system.room_link = std::move(link);
}

} // namespace core
