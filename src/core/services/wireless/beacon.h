// The body of the 802.11 beacon with which a host announces its network. Scanning titles get these bytes
// unchanged and take them apart themselves, all but the node list.
#pragma once

#include <optional>
#include <span>

#include "core/services/wireless/peer.h"

namespace core {

/// No console sends a larger one.
inline constexpr size_t max_beacon_size = 795;

/// Each of the console's own elements begins with the organisation's identifier and one of these types.
enum class VendorElement : u8 { marker = 0x14, network = 0x15, nodes = 0x18, more_nodes = 0x19 };

constexpr std::array<u8, 4> vendor_header(VendorElement type) {
    return {0x00, 0x1F, 0x32, static_cast<u8>(type)};
}

/// Nothing in it varies with time.
std::vector<u8> uds_build_beacon(std::span<const u8> network, std::span<const Peer> peers);

/// The title's own data in a beacon. Nothing for a frame that announces no network.
std::optional<std::span<const u8>> announced_application_data(std::span<const u8> frame);

using NodeList = std::array<u8, max_network_nodes * node_record_size>;

/// Reads the records of a network's nodes from the two elements of a beacon that list them. Each element is
/// given from its vendor header on. The record of a node that they do not list is all zeros.
NodeList read_node_list(std::span<const u8> first, std::span<const u8> second, u8 max_nodes);

} // namespace core
