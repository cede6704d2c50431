// This game's use of local wireless: one network id, one data channel.
#pragma once

#include "ipc.h"

enum { MAX_NODES = 8, HOST_NODE = 1, PASSPHRASE_SIZE = 9 };
enum { STATUS_NOT_CONNECTED = 3 };

/// The host whose network is wanted, and the passphrase. The system tells a Download Play child both.
typedef struct {
    /// The host's address; all ones stand for any host.
    u8 host[6];
    char passphrase[10];
} Invitation;

typedef struct {
    u32 status, reason;
    u16 node_id, changed_nodes, nodes[16];
    u8 total_nodes, max_nodes;
    u16 node_mask;
} RadioStatus;

/// Fails while the console is in no room.
Result start_radio(const char* name);

Result host_network(const Invitation* invitation);

/// Listens once, and joins the network if it was heard. False when there is none yet.
bool join_network(const Invitation* invitation);

/// Fills `status` when the service has signalled a change.
bool take_status_change(RadioStatus* status);

/// The node's name, of ten letters at most. The text holds until the next call.
const char* node_name(u32 node);

void broadcast(const void* data, u32 size);

/// The sender's node, or 0 when nothing has arrived.
u32 receive(void* data, u32 size);
