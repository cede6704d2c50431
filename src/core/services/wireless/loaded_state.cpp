/*
 * Reconciles the network and the guests of a loaded state with those that the console had just
 * before. `former_network` has to be called before the load, and its result handed to
 * `settle_loaded_network` after it. If both sides show the same network, its members are brought
 * up to date; otherwise the loaded one is left. Partners and guests that only the former side has
 * are sent a goodbye.
 */
#include "core/services/wireless/loaded_state.h"

#include <algorithm>

#include "core/services/wireless/dlp_traffic.h"
#include "core/services/wireless/network.h"

#include "core/system.h"

namespace core {

namespace {

/// The consoles that hear from this one when it leaves.
std::vector<MacAddress> partners_of(const UdsState& uds) {
    if (uds.connection.status == NetworkStatus::not_connected) return {};
    // A station deals with its host alone. A host has its spectators and each peer but itself.
    if (!is_hosting(uds)) return uds.host_mac ? std::vector{*uds.host_mac} : std::vector<MacAddress>{};
    std::vector<MacAddress> partners = uds.spectators;
    for (const Peer& peer : uds.peers)
        if (peer.node_id != host_node) partners.push_back(peer.mac);
    return partners;
}

bool is_same_network(const UdsState& a, const UdsState& b) {
    return a.connection.status != NetworkStatus::not_connected &&
           a.connection.status == b.connection.status && a.host_mac == b.host_mac &&
           a.connection.node_id == b.connection.node_id &&
           network_id_of(a.network) == network_id_of(b.network);
}

/// Brings the loaded network in line with who is there now, and tells its title and its stations. A node's
/// number may belong to somebody else by now.
void update_members(System& system, const UdsState& before) {
    UdsState& uds = system.uds;
    const size_t loaded = uds.peers.size();
    // If node 3 was A in the saved state and is B now, A is dropped. A host does not add B, which
    // therefore gets a goodbye later.
    std::erase_if(uds.peers, [&](const Peer& peer) {
        return std::ranges::none_of(before.peers, [&](const Peer& now) {
            return now.mac == peer.mac && now.node_id == peer.node_id;
        });
    });
    // If none was dropped and the counts agree, both lists have the same members, and nobody need
    // be told.
    const bool unchanged = loaded == uds.peers.size() && loaded == before.peers.size();
    rebuild_node_status(uds.connection, uds.peers);
    if (is_hosting(uds)) {
        uds.spectators = before.spectators;
        recount_nodes(uds);
        if (!unchanged) broadcast_peers(system);
    } else {
        // A station does not decide who is in the network, so it takes over the list from before
        // the load, and the status is built again from that.
        uds.peers = before.peers;
        rebuild_node_status(uds.connection, uds.peers);
    }
    if (!unchanged) signal_status(system);
}

void settle_guests(System& system, const std::vector<DlpGuestRecord>& before) {
    const auto is_in = [](const std::vector<DlpGuestRecord>& guests, const MacAddress& mac) {
        return std::ranges::find(guests, mac, &DlpGuestRecord::mac) != guests.end();
    };
    for (const DlpGuestRecord& guest : before)
        if (!is_in(system.dlp.guest_records, guest.mac)) uds_send(system, guest.mac, wireless::DlpLeave{});
    // Guests known only to the state are treated as if they had just left, which also settles the
    // server's state. The loop walks a copy, as this removes records.
    for (const DlpGuestRecord& guest : std::vector(system.dlp.guest_records))
        if (!is_in(before, guest.mac)) dlp_on_message(system, guest.mac, wireless::DlpLeave{});
}

} // namespace

FormerNetwork former_network(const System& system) {
    return {system.uds, system.dlp.guest_records};
}

void settle_loaded_network(System& system, const FormerNetwork& before) {
    const bool goes_on = is_same_network(before.uds, system.uds);
    if (goes_on && is_connected(system.uds)) update_members(system, before.uds);
    // Taken after the update, so that those it dropped count as missing and are told.
    const std::vector<MacAddress> partners = partners_of(system.uds);
    for (const MacAddress& partner : partners_of(before.uds))
        if (!goes_on || std::ranges::find(partners, partner) == partners.end())
            uds_send(system, partner, wireless::Leave{});

    if (!goes_on && system.uds.connection.status != NetworkStatus::not_connected)
        leave_network(system, StatusReason::network_ended);
    settle_guests(system, before.guests);
}

} // namespace core
