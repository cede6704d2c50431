/*
 * Talks to the local wireless service: it hosts, finds and joins networks and passes small
 * messages between their nodes. start_radio has to succeed first, since it opens the session and
 * obtains the status event that the rest relies on. Joining scans for a beacon, rebuilds a network
 * record from the elements in it and hands that record back to the service.
 */
#include "radio.h"

enum {
    GET_STATUS = 0x0B,
    GET_NODE = 0x0D,
    SCAN = 0x0F,
    BIND = 0x12,
    PULL = 0x14,
    SEND = 0x17,
    INITIALIZE = 0x1B,
    HOST = 0x1D,
    JOIN = 0x1E,
    GET_NODE_LIST = 0x1F,
};
enum { BIND_ID = 1, CHANNEL = 1, EVERY_NODE = 0xFFFF, AS_CLIENT = 1, RECEIVE_BUFFER_SIZE = 0x800 };
enum { VENDOR_ELEMENT = 0xDD, NETWORK_ELEMENT = 0x15, NODES_ELEMENT = 0x18, MORE_NODES_ELEMENT = 0x19 };
enum { BEACON_FIXED_SIZE = 12, ANNOUNCED_SIZE = 31 };

typedef struct {
    u64 console_id;
    u16 name[10];
    u32 unused, node_id, unused_too;
} NodeRecord;

typedef struct {
    u8 host[6], unused[6];
    /// A beacon carries the record from here on.
    u8 vendor[12];
    u8 id[4], total_nodes, max_nodes, rest[0xEA];
} NetworkRecord;
_Static_assert(sizeof(NodeRecord) == 40 && sizeof(NetworkRecord) == 0x108, "the service's layouts");

/// What a scan gives, with the first of the beacons that were heard.
typedef struct {
    u32 capacity, size, count;
    u32 entry_size, channel;
    u8 host[6], unused[6];
    u32 entry_size_again, header_size;
    u8 frame[1024];
} ScanResult;

typedef struct {
    const u8* data;
    u32 size;
} Element;

// The four letters fill the array and leave no room for a terminator, so it is copied and compared
// by size.
static const u8 network_id[4] = "MARK";
static Handle radio, status_event;

// Keeps the low byte of each 16-bit character. The text lives in one static buffer and has to be
// used before the next call; the last byte is never written and stays 0.
static const char* name_in(const NodeRecord* node) {
    static char name[COUNT_OF(node->name) + 1];
    for (u32 i = 0; i < COUNT_OF(node->name); ++i) name[i] = (char)node->name[i];
    return name;
}

Result start_radio(const char* name) {
    // main calls again after a failure, so a session that is already open is kept.
    if (!radio) radio = open_service("nwm::UDS");
    NodeRecord node = {.console_id = 0x0123456789ABCDEF};
    for (u32 i = 0; name[i] && i < COUNT_OF(node.name); ++i) node.name[i] = name[i];
    u32 words[12] = {ipc_header(INITIALIZE, 11, 0)};
    // The record's 40 bytes fill words 2 to 11, and word 1 stays 0.
    memcpy(&words[2], &node, sizeof node);
    const u32* reply = send_request(radio, words, COUNT_OF(words));
    if (reply[1] != 0) return reply[1];
    status_event = reply[3];
    return REQUEST(radio, ipc_header(BIND, 4, 0), BIND_ID, RECEIVE_BUFFER_SIZE, CHANNEL, EVERY_NODE)[1];
}

Result host_network(const Invitation* invitation) {
    NetworkRecord network = {.max_nodes = MAX_NODES};
    memcpy(network.id, network_id, sizeof network_id);
    return REQUEST(radio, ipc_header(HOST, 1, 4), PASSPHRASE_SIZE, ipc_static_buffer(sizeof network, 1),
                   (u32)&network, ipc_static_buffer(PASSPHRASE_SIZE, 0), (u32)invitation->passphrase)[1];
}

// Elements follow one another as a tag, a length and that many bytes, so a length of 50 leads 52
// bytes on. In a vendor element, bytes 2 to 4 name the vendor and byte 5 is the type. Without a
// match the size is 0.
static Element find_element(const ScanResult* scan, u8 type) {
    // entry_size includes the header, so the difference is the length of the frame alone.
    const u8* const end = scan->frame + scan->entry_size - scan->header_size;
    for (const u8* at = scan->frame + BEACON_FIXED_SIZE; at < end; at += 2 + at[1])
        if (at[0] == VENDOR_ELEMENT && at[5] == type) return (Element){at + 2, at[1]};
    return (Element){0};
}

static void print_players(const ScanResult* scan, const NetworkRecord* network) {
    static NodeRecord nodes[16];
    const Element first = find_element(scan, NODES_ELEMENT), second = find_element(scan, MORE_NODES_ELEMENT);
    set_receive_buffer(0, nodes, sizeof nodes);
    REQUEST(radio, ipc_header(GET_NODE_LIST, 0, 6), ipc_static_buffer(sizeof *network, 1), (u32)network,
            ipc_static_buffer(first.size, 2), (u32)first.data, ipc_static_buffer(second.size, 3),
            (u32)second.data);
    for (u32 i = 0; i < COUNT_OF(nodes); ++i)
        if (nodes[i].node_id) print("heard of node %u, %s", nodes[i].node_id, name_in(&nodes[i]));
}

// Makes one attempt. It gives false if nothing was heard, the beacon did not match or the service
// refused, and main repeats it until it gives true.
bool join_network(const Invitation* invitation) {
    static ScanResult scan;
    u32 words[21] = {ipc_header(SCAN, 16, 4), sizeof scan, [20] = (u32)&scan};
    memcpy(&words[4], invitation->host, sizeof invitation->host);
    send_request(radio, words, COUNT_OF(words));
    if (scan.count == 0) return false;

    NetworkRecord network = {0};
    const Element announced = find_element(&scan, NETWORK_ELEMENT);
    // The element must hold the 31 bytes copied below: 12 for vendor, 4 for id, 2 for the counts
    // and 13 of rest.
    if (announced.size < ANNOUNCED_SIZE) return false;
    memcpy(network.host, scan.host, sizeof network.host);
    memcpy((u8*)&network + offsetof(NetworkRecord, vendor), announced.data, ANNOUNCED_SIZE);
    if (memcmp(network.id, network_id, sizeof network_id) != 0) return false;
    print_players(&scan, &network);

    const u64 start = svc_get_system_tick();
    const Result result = REQUEST(radio, ipc_header(JOIN, 2, 4), AS_CLIENT, PASSPHRASE_SIZE,
                                  ipc_static_buffer(sizeof network, 1), (u32)&network,
                                  ipc_static_buffer(PASSPHRASE_SIZE, 0), (u32)invitation->passphrase)[1];
    print("joining gave %X after %u s", result, (u32)((svc_get_system_tick() - start) / TICKS_PER_SECOND));
    return result == 0;
}

// A timeout of 0 only polls, and without a change the caller's status stays as it was.
bool take_status_change(RadioStatus* status) {
    if (svc_wait_synchronization(status_event, 0) != 0) return false;
    memcpy(status, REQUEST(radio, ipc_header(GET_STATUS, 0, 0)) + 2, sizeof *status);
    return true;
}

const char* node_name(u32 node) {
    NodeRecord record;
    memcpy(&record, REQUEST(radio, ipc_header(GET_NODE, 1, 0), node) + 2, sizeof record);
    return name_in(&record);
}

// The length goes out in words, rounded up, and in bytes: a Place of 2 bytes gives 1 and 2.
void broadcast(const void* data, u32 size) {
    REQUEST(radio, ipc_header(SEND, 6, 2), 0, EVERY_NODE, CHANNEL, (size + 3) / 4, size, 0,
            ipc_static_buffer(size, 5), (u32)data);
}

// Gives the sender's node, or 0 if the request brought no message, which ends the receiving loop
// in play.
u32 receive(void* data, u32 size) {
    set_receive_buffer(0, data, size);
    const u32* reply = REQUEST(radio, ipc_header(PULL, 3, 0), BIND_ID, (size + 3) / 4, size);
    return reply[1] == 0 ? reply[3] : 0;
}
