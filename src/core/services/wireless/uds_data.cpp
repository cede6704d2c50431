/*
 * Serves the commands that scan for networks, list nodes, bind channels and move data. Scans draw
 * on the queue of received beacons in UdsState and use up what they take. A binding joins an event
 * to a queue of packets: uds_bind adds it, uds_pull takes its oldest packet, and unbinding removes
 * it and releases its event. uds_send_data touches no queue here, but turns a node number into a
 * station's address and hands the payload to uds_send.
 */
#include "core/services/wireless/uds_data.h"

#include <algorithm>

#include "base/bytes.h"
#include "core/gpu_view.h"
#include "core/ipc/answers.h"
#include "core/services/wireless/beacon.h"
#include "core/services/wireless/network.h"

#include "core/system.h"

namespace core {
namespace {

constexpr u64 scan_ticks = ms_to_ticks(300);
constexpr u32 scan_header_size = 12, scan_entry_header_size = 28;
constexpr u32 min_receive_buffer_size = 0x5F4;
constexpr u32 max_pulled_words = 370;

std::vector<ReceivedBeacon> take_beacons(UdsState& uds, const MacAddress& filter) {
    std::vector<ReceivedBeacon> taken;
    // The queue is emptied first, and beacons that do not match go back in their old order. Those
    // taken are gone, so a later scan reports only what has arrived since.
    for (ReceivedBeacon& beacon : std::exchange(uds.beacons, {})) {
        if (filter == broadcast_mac || beacon.mac == filter)
            taken.push_back(std::move(beacon));
        else
            uds.beacons.push_back(std::move(beacon));
    }
    return taken;
}

void append_scan_entry(std::vector<u8>& output, const ReceivedBeacon& beacon) {
    // The parts in front of the frame are 4 + 4 + 6 + 6 + 4 + 4 = 28 bytes, which
    // scan_entry_header_size has to equal. A frame of 100 bytes makes an entry of 128.
    const u32 size = scan_entry_header_size + static_cast<u32>(beacon.frame.size());
    base::append(output, size);
    base::append(output, std::array<u8, 4>{0, beacon.channel, 0, 0});
    base::append(output, beacon.mac);
    base::append(output, std::array<u8, 6>{});
    base::append(output, size);
    base::append(output, scan_entry_header_size);
    output.insert(output.end(), beacon.frame.begin(), beacon.frame.end());
}

/// The static buffer whose descriptor is that word; any other kind of descriptor stands for no bytes.
std::vector<u8> read_node_element(CommandBuffer request, u32 word) {
    constexpr u32 max_element_size = 256;
    const u32 descriptor = request[word];
    // The low four bits tell the kind of descriptor, and the size stands from bit 14 up; it is
    // capped at 256 bytes.
    const bool is_static = bits(descriptor, 0, 4) == static_buffer_descriptor(0, 0);
    return read_buffer(request.memory, request[word + 1],
                       is_static ? std::min(descriptor >> 14, max_element_size) : 0);
}

void drop_binding(System& system, u32 bind_id) {
    auto& bindings = system.uds.bindings;
    const auto binding = std::ranges::find(bindings, bind_id, &BoundChannel::bind_id);
    // An unknown id is no error, so uds_unbind succeeds for it and uds_bind can call this for a
    // new id.
    if (binding == bindings.end()) return;
    system.kernel.objects.release(binding->event);
    bindings.erase(binding);
}

std::optional<MacAddress> station_of(const UdsState& uds, u16 node_id) {
    if (node_id == every_node) return broadcast_mac;
    // The host's address is kept apart from the table, so node 1 can be found even without an
    // entry there.
    if (node_id == host_node) return uds.host_mac;
    const Peer* peer = find_node(uds.peers, node_id);
    return peer ? std::optional(peer->mac) : std::nullopt;
}

} // namespace

void uds_scan(System& system, CommandBuffer request) {
    const u32 capacity = request[1], address = request[20];
    MacAddress filter;
    system.memory.read_bytes(request.address(4), filter);

    // The header's twelve bytes are reserved now and filled in below, when the size and the count
    // are known.
    std::vector<u8> output(scan_header_size);
    u32 entries = 0;
    for (const ReceivedBeacon& beacon : take_beacons(system.uds, filter)) {
        // With one frame of 100 bytes the output needs 12 + 128 = 140 bytes. The first entry that
        // would pass the capacity ends the list.
        if (output.size() + scan_entry_header_size + beacon.frame.size() > capacity) break;
        append_scan_entry(output, beacon);
        ++entries;
    }
    base::store(output.data(), std::array{capacity, static_cast<u32>(output.size()), entries});
    // A capacity below twelve cuts even the header, so no more is written than the title has room
    // for.
    output.resize(std::min<size_t>(output.size(), capacity));
    write_bytes_coherent(system, address, output);

    reply_success(request);
    // The reply is already in place when the thread goes to sleep, so to the title the scan lasts
    // 300 ms.
    system.kernel.sleep(scan_ticks, system.cpu.cycles);
}

void uds_node_list(System& system, CommandBuffer request) {
    const auto network = read_buffer(system.memory, request[2], network_record_size);
    // The list comes in two static buffers, with descriptors in words 3 and 5 and each address in
    // the word after.
    const NodeList records = read_node_list(read_node_element(request, 3), read_node_element(request, 5),
                                            network[network_record::max_nodes]);
    reply_with_static_buffer(request, {}, records, sizeof records);
}

void uds_bind(System& system, CommandBuffer request) {
    BoundChannel binding{.bind_id = request[1],
                         .channel = static_cast<u8>(request[3]),
                         .node_filter = static_cast<u16>(request[4])};
    // All refusals come before the event is made, so a refused command leaves nothing to release.
    if (binding.bind_id == 0 || binding.channel == 0) return reply_result(request, uds_result::zero_argument);
    if (system.uds.bindings.size() >= max_uds_bindings)
        return reply_result(request, uds_result::too_many_bindings);
    if (request[2] < min_receive_buffer_size) return reply_result(request, uds_result::out_of_range);

    binding.event = system.kernel.create_service_event(ResetType::one_shot, "UDS bind");
    // Binding an id again replaces the old binding, and its waiting packets go with it.
    drop_binding(system, binding.bind_id);
    reply_new_handle(system.kernel, request, binding.event, "UDS bind event");
    system.uds.bindings.push_back(std::move(binding));
}

void uds_unbind(System& system, CommandBuffer request) {
    drop_binding(system, request[1]);
    reply_success(request);
}

void uds_pull(System& system, CommandBuffer request) {
    UdsState& uds = system.uds;
    // The title's limit counts words. The cap of 370 words is 1480 bytes, enough for the largest
    // payload of 1478.
    const u32 limit = 4 * std::min(request[2], max_pulled_words);
    const auto binding = std::ranges::find(uds.bindings, request[1], &BoundChannel::bind_id);
    if (binding == uds.bindings.end() || !is_connected(uds))
        return reply_result(request, uds_result::wrong_status);

    BoundPacket packet;
    if (!binding->packets.empty()) {
        // A packet too large for the title's buffer stays at the front, so it can be pulled again
        // with more room. An empty queue is no error: the reply then gives size 0 and sender 0.
        if (binding->packets.front().payload.size() > request[3])
            return reply_result(request, uds_result::out_of_range);
        packet = std::move(binding->packets.front());
        binding->packets.pop_front();
    }
    reply_with_static_buffer(request, {static_cast<u32>(packet.payload.size()), packet.from}, packet.payload,
                             limit);
}

void uds_send_data(System& system, CommandBuffer request) {
    constexpr u32 broadcast_flag = 2;
    const UdsState& uds = system.uds;
    const u16 destination = static_cast<u16>(request[2]);
    const u32 size = request[5];
    // Spectators are refused here, although uds_pull lets them receive.
    if (!is_hosting(uds) && uds.connection.status != NetworkStatus::client)
        return reply_result(request, uds_result::wrong_status);
    if (destination == 0 || destination == uds.connection.node_id)
        return reply_result(request, uds_result::no_such_destination);
    if (size > max_data_size) return reply_result(request, uds_result::out_of_range);

    // The flag overrides the node given, and the message then carries every_node as its
    // destination.
    const u16 to = request[6] & broadcast_flag ? every_node : destination;
    const auto station = station_of(uds, to);
    if (!station) return reply_result(request, uds_result::no_such_destination);
    uds_send(system, *station,
             wireless::Data{.network_id = network_id_of(uds.network),
                            .channel = static_cast<u8>(request[3]),
                            .from = uds.connection.node_id,
                            .to = to,
                            .payload = read_buffer(system.memory, request[8], size)});
    reply_success(request);
}

void drop_all_bindings(System& system) {
    // The list is emptied as a whole, and the reference that each binding held is given back.
    for (const BoundChannel& binding : std::exchange(system.uds.bindings, {}))
        system.kernel.objects.release(binding.event);
}

} // namespace core
