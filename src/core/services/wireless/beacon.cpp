/*
 * Builds the body of a beacon and takes such bodies apart. After a fixed head comes a chain of
 * elements, each with an id byte, a size byte and its content: a network name of zeros, a marker,
 * the network record with a digest and the title's data, and the node list in one or two pieces.
 * announced_application_data walks this chain, and read_node_list joins the two pieces again. Both
 * use the offsets that the builder uses, so a change to the layout concerns both directions.
 */
#include "core/services/wireless/beacon.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/sha.h"
#include "core/services/wireless/network.h"

namespace core {
namespace {

constexpr u64 timestamp = 900'000'000;
constexpr u16 beacon_interval = 100;
constexpr u16 capabilities = 0x0431;
constexpr u8 ssid_element = 0, vendor_element = 0xDD;
constexpr std::array<u8, 8> hidden_ssid{};
constexpr std::array<u8, 3> marker_data = {0x0A, 0x00, 0x00};

/// How much of the network record is announced, from its vendor header on. A digest follows it.
constexpr size_t announced_record_size = 31;
constexpr size_t digest_size = 20;

// The node list: 16 zero bytes and a mask of the nodes present, then an entry for each id up to the limit.
constexpr size_t node_mask_offset = 16, first_entry_offset = 18, entry_size = 30;
/// An entry begins with a node record's id and name, and ends with the node's number.
constexpr size_t entry_id_offset = node_name_offset + 2 * node_name_length;
// With its vendor header of 4 bytes, a full piece makes an element of 254 bytes, which the size
// byte can still express.
constexpr size_t max_list_in_element = 250;

void append_bytes(std::vector<u8>& to, std::span<const u8> bytes) {
    to.insert(to.end(), bytes.begin(), bytes.end());
}

// The size is stored in one byte, so head and rest together must not exceed 255 bytes.
void append_element(std::vector<u8>& frame, u8 id, std::span<const u8> head, std::span<const u8> rest = {}) {
    frame.push_back(id);
    frame.push_back(static_cast<u8>(head.size() + rest.size()));
    append_bytes(frame, head);
    append_bytes(frame, rest);
}

template <class T> void copy_swapped(u8* to, const u8* from) {
    base::store(to, base::byte_swap(base::load<T>(from)));
}

/// A node record is little-endian and an entry big-endian, so this serves both ways.
void copy_id_and_name(u8* to, const u8* from) {
    copy_swapped<u64>(to, from);
    for (size_t at = node_name_offset; at < entry_id_offset; at += 2) copy_swapped<u16>(to + at, from + at);
}

// The digest covers the record, its own 20 bytes while they are still zero, the size byte and the
// data. It is therefore computed last and then written over the zeros at offset 31; a check has to
// zero these bytes first.
std::vector<u8> network_element(std::span<const u8> network) {
    std::vector<u8> element(announced_record_size + digest_size);
    std::ranges::copy(base::ByteReader(network).bytes_at(network_record::vendor, announced_record_size),
                      element.begin());
    const std::span<const u8> data = application_data_of(network);
    element.push_back(static_cast<u8>(data.size()));
    append_bytes(element, data);
    std::ranges::copy(base::sha1(element), &element[announced_record_size]);
    return element;
}

std::vector<u8> node_list(std::span<const Peer> peers, u8 max_nodes) {
    std::vector<u8> list(first_entry_offset + entry_size * max_nodes);
    u16 mask = 0;
    for (u16 id = host_node; id <= max_nodes; ++id) {
        const Peer* peer = find_node(peers, id);
        if (!peer) continue;
        // Node ids count from 1, bits and entries from 0: node 3 sets bit 2, and its entry starts
        // at 18 + 30 * 2 = 78. The entries of absent nodes stay zero.
        mask |= static_cast<u16>(1 << (id - 1));
        u8* entry = &list[first_entry_offset + entry_size * (id - 1)];
        copy_id_and_name(entry, node_info_of(*peer).data());
        base::store(entry + entry_id_offset, base::byte_swap(id));
    }
    base::store(&list[node_mask_offset], base::byte_swap(mask));
    return list;
}

} // namespace

std::vector<u8> uds_build_beacon(std::span<const u8> network, std::span<const Peer> peers) {
    std::vector<u8> frame;
    frame.reserve(512);
    base::append(frame, timestamp);
    base::append(frame, beacon_interval);
    base::append(frame, capabilities);
    append_element(frame, ssid_element, hidden_ssid);
    append_element(frame, vendor_element, vendor_header(VendorElement::marker), marker_data);
    append_element(frame, vendor_element, network_element(network));

    const u8 max_nodes = std::min(record_byte(network, network_record::max_nodes), max_network_nodes);
    const std::vector<u8> list = node_list(peers, max_nodes);
    // Seven nodes take 18 + 210 = 228 bytes and fit one element. Eight take 258, so 250 go into
    // the first and 8 into the second, which splits the last entry.
    const auto first = std::span(list).first(std::min(list.size(), max_list_in_element));
    const auto rest = std::span(list).subspan(first.size());
    append_element(frame, vendor_element, vendor_header(VendorElement::nodes), first);
    if (!rest.empty()) append_element(frame, vendor_element, vendor_header(VendorElement::more_nodes), rest);
    return frame;
}

std::optional<std::span<const u8>> announced_application_data(std::span<const u8> frame) {
    constexpr size_t size_offset = announced_record_size + digest_size;
    base::ByteReader elements(frame);
    elements.seek(sizeof timestamp + sizeof beacon_interval + sizeof capabilities);
    while (elements.remaining() > 0) {
        const u8 id = elements.read<u8>();
        const auto element = elements.take(elements.read<u8>());
        const auto header = base::slice(element, 0, sizeof(vendor_header(VendorElement::network)));
        if (id != vendor_element || !header) continue;
        if (!std::ranges::equal(*header, vendor_header(VendorElement::network))) continue;
        // The size byte lies at 31 + 20 = 51, behind record and digest, and the data starts at 52.
        // An element that ends before the size byte announces nothing.
        if (element.size() <= size_offset) return std::nullopt;
        return base::slice(element, size_offset + 1, element[size_offset]);
    }
    return std::nullopt;
}

NodeList read_node_list(std::span<const u8> first, std::span<const u8> second, u8 max_nodes) {
    constexpr size_t header_size = vendor_header(VendorElement::nodes).size();
    std::vector<u8> list;
    // The headers are dropped before joining, so that an entry split between the elements becomes
    // whole again. An empty second element adds nothing.
    for (const auto element : {first, second})
        append_bytes(list, element.subspan(std::min(element.size(), header_size)));

    NodeList records{};
    // Entries are taken by their position, without a look at the mask: the zero entry of an absent
    // node gives a zero record.
    for (size_t index = 0; index < std::min(max_nodes, max_network_nodes); ++index) {
        const auto entry = base::slice(list, first_entry_offset + entry_size * index, entry_size);
        // Where the list ends early, the remaining records keep their zeros.
        if (!entry) break;
        u8* record = &records[index * node_record_size];
        copy_id_and_name(record, entry->data());
        copy_swapped<u16>(record + node_id_offset, entry->data() + entry_id_offset);
    }
    return records;
}

} // namespace core
