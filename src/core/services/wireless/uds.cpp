/*
 * Carries out the commands that set the service up, host, join or end a network, and read or
 * change its status and application data. uds_handler passes each request on with the command
 * table, and the handlers take their arguments from the request's words and write the reply over
 * them. Hosting and joining each have two request layouts, which meet in start_hosting and
 * start_joining. Hosting is complete when its command returns, whereas joining only sends a
 * message, puts the calling thread to wait and leaves a PendingJoin in the shared UdsState for the
 * pump.
 */
#include "core/services/wireless/uds.h"

#include <algorithm>

#include "base/bytes.h"
#include "core/ipc/answers.h"
#include "core/services/wireless/beacon.h"
#include "core/services/wireless/network.h"
#include "core/services/wireless/uds_data.h"

#include "core/system.h"

namespace core {
namespace {

constexpr u8 default_channel = 11;
constexpr u8 min_network_nodes = 2;
// Five seconds of the console's clock, after which a join without an answer gives up.
constexpr u64 join_ticks = 5 * cycles_per_second;
constexpr u32 words_of_record = 15;

u8 channel_of(std::span<const u8> network) {
    // A zero means that the title chose no channel. An empty record reads as zero too, and so also
    // gives channel 11.
    const u8 channel = record_byte(network, network_record::channel);
    return channel != 0 ? channel : default_channel;
}

std::vector<u8> read_passphrase(memory::Memory& memory, u32 address, u32 size) {
    // A longer passphrase is cut to 255 bytes, not refused.
    return read_buffer(memory, address, std::min<u32>(size, max_passphrase_size));
}

void start_over(System& system, bool initialized) {
    UdsState& uds = system.uds;
    // The network goes down first, while the host's or the stations' addresses are still there to
    // send to. leave_network keeps this console's node number, so the assignment to connection
    // below is what clears it.
    uds_network_down(system, uds.connection.reason);
    drop_all_bindings(system);
    uds.beacons.clear();
    uds.connection = {};
    uds.initialized = initialized;
}

void initialize(System& system, CommandBuffer request) {
    UdsState& uds = system.uds;
    start_over(system, true);
    uds.node_info = read_buffer(system.memory, request.address(2), node_record_size);
    // A title that initialises again gets another handle to the same event.
    if (!uds.status_event)
        uds.status_event = system.kernel.create_service_event(ResetType::one_shot, "UDS status");
    reply_new_handle(system.kernel, request, *uds.status_event, "UDS status event");
}

void shut_down(System& system, CommandBuffer request) {
    start_over(system, false);
    reply_success(request);
}

void eject_client(System& system, CommandBuffer request) {
    const Peer* peer = find_node(system.uds.peers, static_cast<u16>(request[1]));
    // Only a host can eject, and never itself. In other cases nothing happens, and the reply is
    // still a success.
    if (is_hosting(system.uds) && peer && peer->node_id != host_node) {
        // Sent before the removal, because peer points into the table that remove_node changes.
        uds_send(system, peer->mac, wireless::Leave{});
        remove_node(system, peer->mac);
    }
    reply_success(request);
}

void update_attributes(System& system, CommandBuffer request) {
    UdsState& uds = system.uds;
    if (is_hosting(uds) && uds.network.size() == network_record_size) {
        u8* field = &uds.network[network_record::attributes];
        // The field is big-endian, so the title's bits are swapped to match it and the field
        // itself is left as stored. Bit 0x0001 becomes 0x0100, which lies in the record as the
        // bytes 00 01.
        const u16 before = base::load<u16>(field), changed = base::byte_swap(static_cast<u16>(request[1]));
        const bool set = static_cast<u8>(request[2]) != 0;
        base::store(field, static_cast<u16>(set ? before | changed : before & ~changed));
    }
    reply_success(request);
}

/// The host and the other stations each have a command of their own for this.
template <bool as_host> void end_network(System& system, CommandBuffer request) {
    // With as_host false, a console without a network passes as well; the teardown then sends
    // nothing and signals nothing.
    if (is_hosting(system.uds) != as_host) return reply_result(request, uds_result::wrong_role);
    uds_network_down(system, system.uds.connection.reason);
    reply_success(request);
}

void get_status(System& system, CommandBuffer request) {
    StatusRecord& status = system.uds.connection;
    // Reading the status also clears the change bits, so each change is reported once. They fill
    // the upper half of the third word: node 2 with changes 0b0110 gives 0x00060002.
    std::vector<u32> words = {static_cast<u32>(status.status), static_cast<u32>(status.reason),
                              status.node_id | u32{std::exchange(status.changed_nodes, 0)} << 16};
    // Two entries share a word, the lower node in the lower half: nodes 1 and 2 present give
    // 0x00020001. The sixteen entries take eight words.
    for (size_t at = 0; at < status.nodes.size(); at += 2)
        words.push_back(status.nodes[at] | u32{status.nodes[at + 1]} << 16);
    // Two nodes of at most four, with the mask 0b11, give 0x00030402.
    words.push_back(status.total_nodes | u32{status.max_nodes} << 8 | u32{status.node_bitmask} << 16);
    reply_words(request, words);
}

void get_node_information(System& system, CommandBuffer request) {
    const Peer* peer = find_node(system.uds.peers, static_cast<u16>(request[1]));
    // The table is searched whatever the status is; without a network it is empty, and so the
    // lookup fails here.
    if (!peer) return reply_result(request, uds_result::node_not_found);
    reply_words(request, std::bit_cast<std::array<u32, node_record_size / 4>>(node_info_of(*peer)));
}

void set_application_data(System& system, CommandBuffer request) {
    const u32 size = request[1];
    if (size > max_application_data_size) return reply_result(request, uds_result::out_of_range);
    replace_application_data(system.uds.network, read_buffer(system.memory, request[3], size));
    reply_success(request);
}

void get_application_data(System& system, CommandBuffer request) {
    const std::span<const u8> data = application_data_of(system.uds.network);
    const u32 size = static_cast<u32>(data.size());
    // Data that does not fit is not cut: 200 bytes for a buffer of 100 are answered with size 0,
    // and nothing is copied.
    if (size == 0 || size > request[1]) return reply_words(request, {0});
    const u32 address = reply_with_static_buffer(request, {size}, data, size);
    uds_logger.debug("uds: the application data went to 0x{:08X}", address);
}

void get_channel(System& system, CommandBuffer request) {
    // A console that is still joining gets 0, as does one without a network.
    reply_words(request, {is_connected(system.uds) ? u32{channel_of(system.uds.network)} : 0});
}

/// Fills in what a title leaves to the service, and brings its limits within range.
void complete_record(std::span<u8> record, const MacAddress& host) {
    // The fields are indexed without a look at the length, so the record must reach at least to
    // the size byte at 0x3F.
    base::store(&record[network_record::host_mac], host);
    record[network_record::channel] = channel_of(record);
    base::store(&record[network_record::vendor], vendor_header(VendorElement::network));
    u8& max_nodes = record[network_record::max_nodes];
    // A title that asks for 0 nodes gets 2, and one that asks for 40 gets 16.
    max_nodes = std::clamp(max_nodes, min_network_nodes, max_network_nodes);
    u8& data_size = record[network_record::application_data_size];
    data_size = std::min(data_size, max_application_data_size);
}

/// The commands of the console's first year carry the record, up to its application data, in the request's
/// own words. Their other arguments follow it.
std::vector<u8> read_record_in_words(CommandBuffer request) {
    std::vector<u8> record(network_record_size);
    // Fifteen words are 60 bytes, up to 0x3C. The application data size at 0x3F lies behind them
    // and stays zero, so such a network starts without application data.
    request.memory.read_bytes(request.address(1), std::span(record).first(4 * words_of_record));
    return record;
}

/// Also tells the host, which may only be paused and would then still admit this console.
void give_up_join(System& system) {
    if (system.uds.pending_join) uds_network_down(system, system.uds.connection.reason);
}

void start_hosting(System& system, CommandBuffer request, std::vector<u8> record,
                   std::vector<u8> passphrase) {
    // Checked first, because this console's address is read through the link's client just below.
    if (!is_live(system.room_link)) return reply_result(request, uds_result::wrong_status);
    UdsState& uds = system.uds;
    const MacAddress own_mac = system.room_link->client->mac;
    // This has to come before the new state is set, since leave_network clears the peers, the
    // host's address and the passphrase.
    give_up_join(system);

    uds.network = std::move(record);
    complete_record(uds.network, own_mac);
    uds.passphrase = std::move(passphrase);
    uds.host_mac = own_mac;
    uds.peers = {Peer{host_node, own_mac, uds.node_info}};
    uds.spectators.clear();
    // A fresh record, so no change bits are left from an earlier network. The node limit is read
    // back after complete_record has clamped it.
    uds.connection = {.status = NetworkStatus::hosting,
                      .reason = StatusReason::answered,
                      .node_id = host_node,
                      .max_nodes = uds.network[network_record::max_nodes]};
    // The host is alone in the table, so the count becomes 1 and bit 0 is set in both the node
    // mask and the change mask.
    recount_nodes(uds);
    // Due at once, so that scanning consoles need not wait a whole interval for the first beacon.
    uds.next_beacon = system.cpu.cycles;

    uds_logger.debug("uds: hosting network {:08X} for up to {}", network_id_of(uds.network),
                     uds.connection.max_nodes);
    signal_status(system);
    reply_success(request);
}

void host_network(System& system, CommandBuffer request) {
    // Word 3 holds the record's address, word 1 the passphrase's size and word 5 its address.
    start_hosting(system, request, read_buffer(system.memory, request[3], network_record_size),
                  read_passphrase(system.memory, request[5], request[1]));
}

void host_network_in_words(System& system, CommandBuffer request) {
    // The record fills words 1 to 15, so the passphrase's size is in word 16 and its address in
    // word 18.
    constexpr u32 rest = 1 + words_of_record;
    start_hosting(system, request, read_record_in_words(request),
                  read_passphrase(system.memory, request[rest + 2], request[rest]));
}

/// The reply says that nobody answered; the pump rewrites it when the host's welcome comes in time.
void start_joining(System& system, CommandBuffer request, u32 type, std::vector<u8> network,
                   std::vector<u8> passphrase) {
    constexpr u8 as_spectator = 2;
    // Only the low byte of the type counts; a value other than 2 joins as a client.
    const bool spectator = static_cast<u8>(type) == as_spectator;
    // Written before the thread is put to wait, so a timeout needs no further reply. It is also
    // the answer when the checks below end the command early.
    reply_result(request, uds_result::not_welcomed);
    Kernel& kernel = system.kernel;
    if (!kernel.current || !is_live(system.room_link)) return;

    UdsState& uds = system.uds;
    // An earlier join must end before host_mac is replaced, or its Leave would go to the new host.
    give_up_join(system);
    // The address and the id are copied out here, since the record itself is moved into the state
    // further down.
    const auto host = base::load<MacAddress>(&network[network_record::host_mac]);
    const u32 network_id = network_id_of(network);
    uds_send(system, host, wireless::Join{network_id, spectator, std::move(passphrase), uds.node_info});

    const u64 now = system.cpu.cycles;
    const ObjectId event = kernel.create_service_event(ResetType::one_shot, "UDS join");
    // The wait and the deadline below are counted from the same moment, so the thread and the
    // pending join run out together.
    kernel.wait(std::span(&event, 1), false, join_ticks, now);
    // The join takes over the new event's reference, which end_pending_join releases.
    uds.pending_join = PendingJoin{*kernel.current, event, time_after(now, join_ticks), spectator};
    uds.network = std::move(network);
    uds.host_mac = host;
    uds.connection.status = NetworkStatus::joining;
    uds.next_beacon.reset();
    uds_logger.info("uds: joining network {:08X} of {}", network_id, format_mac(host));
}

void join_network(System& system, CommandBuffer request) {
    // Word 1 is the type, word 4 the record's address, word 2 the passphrase's size and word 6 its
    // address.
    start_joining(system, request, request[1], read_buffer(system.memory, request[4], network_record_size),
                  read_passphrase(system.memory, request[6], request[2]));
}

void join_network_in_words(System& system, CommandBuffer request) {
    // Behind the record come the type in word 16 and the passphrase's size in word 17; its address
    // is in word 19.
    constexpr u32 rest = 1 + words_of_record;
    start_joining(system, request, request[rest], read_record_in_words(request),
                  read_passphrase(system.memory, request[rest + 3], request[rest + 1]));
}

// clang-format off
constexpr Command commands[] = {
    {0x0001, "Initialize",          initialize},
    {0x0002, "Shutdown",            shut_down},
    {0x0003, "Shutdown",            shut_down},
    {0x0004, "HostNetwork",         host_network_in_words},
    {0x0005, "EjectClient",         eject_client},
    {0x0006, "",                    acknowledge},
    {0x0007, "UpdateAttributes",    update_attributes},
    {0x0008, "DestroyNetwork",      end_network<true>},
    {0x0009, "JoinNetwork",         join_network_in_words},
    {0x000A, "Disconnect",          end_network<false>},
    {0x000B, "GetStatus",           get_status},
    {0x000C, "",                    answer<0, 0>},
    {0x000D, "GetNodeInformation",  get_node_information},
    {0x000E, "GetNodeList",         uds_node_list},
    {0x000F, "Scan",                uds_scan},
    {0x0010, "SetApplicationData",  set_application_data},
    {0x0011, "GetApplicationData",  get_application_data},
    {0x0012, "Bind",                uds_bind},
    {0x0013, "Unbind",              uds_unbind},
    {0x0014, "Pull",                uds_pull},
    {0x0015, "",                    acknowledge},
    {0x0016, "",                    acknowledge},
    {0x0017, "Send",                uds_send_data},
    {0x0018, "",                    acknowledge},
    {0x0019, "",                    acknowledge},
    {0x001A, "GetChannel",          get_channel},
    {0x001B, "Initialize",          initialize},
    {0x001C, "",                    acknowledge},
    {0x001D, "HostNetwork",         host_network},
    {0x001E, "JoinNetwork",         join_network},
    {0x001F, "GetNodeList",         uds_node_list},
    {0x0020, "",                    acknowledge},
    {0x0021, "",                    acknowledge},
    {0x0022, "",                    acknowledge},
    {0x0023, "",                    answer<0>},
};
// clang-format on

} // namespace

bool uds_handler(System& system, CommandBuffer request, u32 header) {
    // Either condition is enough. An initialised service still answers after the room is gone, and
    // start_hosting and start_joining check the link again for themselves.
    if (!system.uds.initialized && !is_live(system.room_link)) return false;
    return run_command(commands, system, request, header);
}

} // namespace core
