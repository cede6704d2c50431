// The saved records of local wireless and of the Download Play host. They name neither the room nor the child
// program's file: that file is sent to whoever asks for it, so a state must not choose it.
#pragma once

#include "core/services/wireless/dlp.h"
#include "core/services/wireless/uds.h"
#include "core/state/records/terms.h"

namespace core {

template <class A, Like<StatusRecord> T> void fields(A& a, T& record) {
    auto& [status, reason, node_id, changed_nodes, nodes, total_nodes, max_nodes, node_bitmask] = record;
    a.u32(status);
    a.u32(reason);
    a.u16(node_id);
    a.u16(changed_nodes);
    a.array(nodes, base::as::u16);
    a.byte(total_nodes);
    a.byte(max_nodes);
    a.u16(node_bitmask);
}

template <class A, Like<BoundPacket> T> void fields(A& a, T& packet) {
    auto& [from, payload] = packet;
    a.u16(from);
    a.bytes(payload);
}

template <class A, Like<BoundChannel> T> void fields(A& a, T& binding) {
    auto& [bind_id, channel, node_filter, event, packets] = binding;
    a.u32(bind_id);
    a.byte(channel);
    a.u16(node_filter);
    a.u32(event);
    a.seq(packets);
}

template <class A, Like<ReceivedBeacon> T> void fields(A& a, T& beacon) {
    auto& [mac, channel, frame] = beacon;
    a.raw(mac);
    a.byte(channel);
    a.bytes(frame);
}

template <class A, Like<PendingJoin> T> void fields(A& a, T& join) {
    auto& [thread, event, deadline, spectator] = join;
    a.u32(thread);
    a.u32(event);
    a.u64(deadline);
    a.flag(spectator);
}

template <class A, Like<UdsState> T> void fields(A& a, T& uds) {
    auto& [initialized, status_event, node_info, connection, network, host_mac, passphrase, peers, bindings,
           beacons, next_beacon, pending_join, unsaved_spectators, unsaved_useless_packets] = uds;
    a.flag(initialized);
    a.opt(status_event, base::as::u32);
    a.bytes(node_info);
    fields(a, connection);
    a.bytes(network);
    a.opt(host_mac, base::as::raw);
    a.bytes(passphrase);
    a.seq(peers);
    // The limit is checked during reading, since even an empty queue of packets takes far more memory than
    // the reader counts.
    a.seq(bindings, [&](auto& each, auto& binding) {
        each.require(uds.bindings.size() <= max_uds_bindings);
        fields(each, binding);
    });
    a.seq(beacons);
    a.opt(next_beacon, base::as::u64);
    a.opt(pending_join);
}

template <class A, Like<DlpGuestRecord> T> void fields(A& a, T& guest) {
    auto& [node_id, mac, node, state, sent] = guest;
    a.u16(node_id);
    a.raw(mac);
    a.bytes(node);
    a.tag(state, DlpGuestRecordState::released);
    a.u64(sent);
}

template <class A, Like<DlpChildInfo> T> void fields(A& a, T& info) {
    auto& [child, smdh, size] = info;
    a.u64(child);
    a.bytes(smdh);
    a.u64(size);
}

template <class A, Like<DlpServer> T> void fields(A& a, T& dlp) {
    auto& [state, most, manual_accept, guest_records, offer, offer_due, unsaved_child_image] = dlp;
    a.byte(state);
    a.byte(most);
    a.flag(manual_accept);
    a.seq(guest_records);
    a.opt(offer);
    a.opt(offer_due, base::as::u64);
}

} // namespace core
