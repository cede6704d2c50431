// The saved records of local wireless and of the Download Play host. Neither names the room, nor the file of
// the child: that is sent to whoever asks, so a state must have no say in which it is.
#pragma once

#include "core/services/wireless/dlp.h"
#include "core/services/wireless/uds.h"
#include "core/state/records/terms.h"

namespace core {

template <class A, Like<StatusRecord> T> void fields(A& a, T& status) {
    a.u32(status.status);
    a.u32(status.reason);
    a.u16(status.node_id);
    a.u16(status.changed_nodes);
    a.array(status.nodes, base::as::u16);
    a.byte(status.total_nodes);
    a.byte(status.max_nodes);
    a.u16(status.node_bitmask);
}

template <class A, Like<BoundPacket> T> void fields(A& a, T& packet) {
    a.u16(packet.from);
    a.bytes(packet.payload);
}

template <class A, Like<BoundChannel> T> void fields(A& a, T& binding) {
    a.u32(binding.bind_id);
    a.byte(binding.channel);
    a.u16(binding.node_filter);
    a.u32(binding.event);
    a.seq(binding.packets);
}

template <class A, Like<ReceivedBeacon> T> void fields(A& a, T& beacon) {
    a.raw(beacon.mac);
    a.byte(beacon.channel);
    a.bytes(beacon.frame);
}

template <class A, Like<PendingJoin> T> void fields(A& a, T& join) {
    a.u32(join.thread);
    a.u32(join.event);
    a.u64(join.deadline);
    a.flag(join.spectator);
}

template <class A, Like<UdsState> T> void fields(A& a, T& uds) {
    a.flag(uds.initialized);
    a.opt(uds.status_event, base::as::u32);
    a.bytes(uds.node_info);
    fields(a, uds.connection);
    a.bytes(uds.network);
    a.opt(uds.host_mac, base::as::raw);
    a.bytes(uds.passphrase);
    a.seq(uds.peers);
    // Counted as they are read: even an empty queue of packets takes far more memory than the reader reckons.
    a.seq(uds.bindings, [&](auto& each, auto& binding) {
        each.require(uds.bindings.size() <= max_uds_bindings);
        fields(each, binding);
    });
    a.seq(uds.beacons);
    a.opt(uds.next_beacon, base::as::u64);
    a.opt(uds.pending_join);
}

template <class A, Like<DlpGuestRecord> T> void fields(A& a, T& guest) {
    a.u16(guest.node_id);
    a.raw(guest.mac);
    a.bytes(guest.node);
    a.tag(guest.state, DlpGuestRecordState::released);
    a.u64(guest.sent);
}

template <class A, Like<DlpChildInfo> T> void fields(A& a, T& info) {
    a.u64(info.child);
    a.bytes(info.smdh);
    a.u64(info.size);
}

template <class A, Like<DlpServer> T> void fields(A& a, T& dlp) {
    a.byte(dlp.state);
    a.byte(dlp.most);
    a.flag(dlp.manual_accept);
    a.seq(dlp.guest_records);
    a.opt(dlp.offer);
    a.opt(dlp.offer_due, base::as::u64);
}

} // namespace core
