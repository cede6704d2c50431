// A console in a local-wireless network, as the service keeps it, saves it and sends it to the others.
#pragma once

#include <algorithm>
#include <vector>

#include "core/room/address.h"

namespace core {

/// A console describes itself in a node record: its 64-bit id, its user's name in ten UTF-16 units, and at
/// `node_id_offset` its number in the network.
inline constexpr size_t node_record_size = 40;
inline constexpr size_t node_name_offset = 8;
inline constexpr size_t node_name_length = 10;
inline constexpr size_t node_id_offset = 32;

inline constexpr u16 host_node = 1;
/// Stands for all nodes, as a destination or in a filter.
inline constexpr u16 every_node = 0xFFFF;
inline constexpr u8 max_network_nodes = 16;

struct Peer {
    u16 node_id = 0;
    MacAddress mac{};
    /// As that console gave it, but at most `node_record_size` bytes.
    std::vector<u8> node;

    bool operator==(const Peer&) const = default;
};

template <class A, Like<Peer> T> void fields(A& a, T& t) {
    a.u16(t.node_id);
    a.raw(t.mac);
    a.bytes(t.node);
}

/// What is kept of a record that came from another console.
inline std::vector<u8> bounded_node_record(const std::vector<u8>& node) {
    return {node.begin(), node.begin() + std::min(node.size(), node_record_size)};
}

} // namespace core
