/*
 * Turns wireless messages into bytes, back again, and into text for the log. For each message with
 * members a `fields` template walks them in their order on the wire, and the same template serves
 * both directions. The message's kind is written as a tag. `std::visit` picks the text by type, so
 * a new kind does not compile until it has a `text_of`.
 */
#include "core/services/wireless/messages.h"

#include <fmt/ranges.h>

#include "base/compact.h"
#include "core/room/protocol.h"

namespace core {

// Each list names every member first, so that a new one does not compile until it is sent.
template <class A, Like<Offer> T> void fields(A& a, T& offer) {
    auto& [child, smdh, size, guests, most, sends_child] = offer;
    a.u64(child);
    a.bytes(smdh);
    a.u64(size);
    a.byte(guests);
    a.byte(most);
    a.flag(sends_child);
}

namespace wireless {

template <class A, Like<Join> T> void fields(A& a, T& join) {
    // The bytes carry no names. The passphrase and the node have the same type, so swapping their
    // two lines would still compile and decode, but each would land in the other's member.
    auto& [network_id, spectator, passphrase, node] = join;
    a.u32(network_id);
    a.flag(spectator);
    a.bytes(passphrase);
    a.bytes(node);
}

template <class A, Like<Welcome> T> void fields(A& a, T& welcome) {
    auto& [node_id, network, peers] = welcome;
    a.u16(node_id);
    a.bytes(network);
    a.seq(peers);
}

template <class A, Like<Data> T> void fields(A& a, T& data) {
    // `from` and `to` are also told apart only by their order.
    auto& [network_id, channel, from, to, payload] = data;
    a.u32(network_id);
    a.byte(channel);
    a.u16(from);
    a.u16(to);
    a.bytes(payload);
}

template <class A, Like<DlpPiece> T> void fields(A& a, T& piece) {
    auto& [offset, total, data] = piece;
    a.u64(offset);
    a.u64(total);
    a.bytes(data);
}

// clang-format off
template <class A, Like<Beacon> T>   void fields(A& a, T& t) { auto& [channel, frame] = t; a.byte(channel); a.bytes(frame); }
template <class A, Like<Peers> T>    void fields(A& a, T& t) { auto& [peers] = t; a.seq(peers); }
// The inner call reaches the overload for `Offer` through its argument's namespace, as the
// `fields` of this namespace hide that one from ordinary lookup.
template <class A, Like<DlpOffer> T> void fields(A& a, T& t) { auto& [offer] = t; fields(a, offer); }
template <class A, Like<DlpJoin> T>  void fields(A& a, T& t) { auto& [node] = t; a.bytes(node); }
template <class A, Like<DlpTaken> T> void fields(A& a, T& t) { auto& [node_id] = t; a.u16(node_id); }
template <class A, Like<DlpNeed> T>  void fields(A& a, T& t) { auto& [needs] = t; a.flag(needs); }
template <class A, Like<DlpBegin> T> void fields(A& a, T& t) { auto& [passphrase] = t; a.bytes(passphrase); }
// clang-format on

namespace {

// Shared by the two messages that carry a node table. An empty one gives "[]". Doubled braces in
// these formats print as single ones.
std::string text_of(const std::vector<Peer>& peers) {
    std::vector<std::string> texts;
    for (const Peer& peer : peers)
        texts.push_back(
            fmt::format("Peer {{ node_id: {}, mac: {}, node: {} }}", peer.node_id, peer.mac, peer.node));
    return fmt::format("[{}]", fmt::join(texts, ", "));
}

std::string text_of(const Beacon& m) {
    return fmt::format("Beacon {{ channel: {}, frame: {} }}", m.channel, m.frame);
}

std::string text_of(const Join& m) {
    // The dots are fixed text, so not even the passphrase's length shows.
    return fmt::format("Join {{ network_id: {}, spectator: {}, passphrase: [..], node: {} }}", m.network_id,
                       m.spectator, m.node);
}

std::string text_of(const Welcome& m) {
    return fmt::format("Welcome {{ node_id: {}, network: {}, peers: {} }}", m.node_id, m.network,
                       text_of(m.peers));
}

std::string text_of(const Data& m) {
    return fmt::format("Data {{ network_id: {}, channel: {}, from: {}, to: {}, payload: {} }}", m.network_id,
                       m.channel, m.from, m.to, m.payload);
}

std::string text_of(const DlpOffer& m) {
    const Offer& o = m.offer;
    return fmt::format(
        "DlpOffer(Offer {{ child: {}, smdh: {}, size: {}, guests: {}, most: {}, sends_child: {} }})", o.child,
        o.smdh, o.size, o.guests, o.most, o.sends_child);
}

std::string text_of(const DlpPiece& m) {
    // The data is written out in full: a piece of 0x8000 bytes makes a line with 32768 numbers.
    return fmt::format("DlpPiece {{ offset: {}, total: {}, data: {} }}", m.offset, m.total, m.data);
}

// clang-format off
std::string text_of(const Peers& m)    { return fmt::format("Peers({})", text_of(m.peers)); }
std::string text_of(const DlpJoin& m)  { return fmt::format("DlpJoin {{ node: {} }}", m.node); }
std::string text_of(const DlpTaken& m) { return fmt::format("DlpTaken {{ node_id: {} }}", m.node_id); }
std::string text_of(const DlpNeed& m)  { return fmt::format("DlpNeed {{ needs: {} }}", m.needs); }
// A plain string and not a format, hence the single braces.
std::string text_of(const DlpBegin&)   { return "DlpBegin { passphrase: [..] }"; }
std::string text_of(Refused)           { return "Refused"; }
std::string text_of(Leave)             { return "Leave"; }
std::string text_of(DlpRefused)        { return "DlpRefused"; }
std::string text_of(DlpStart)          { return "DlpStart"; }
std::string text_of(DlpReady)          { return "DlpReady"; }
std::string text_of(DlpLeave)          { return "DlpLeave"; }
// clang-format on

} // namespace
} // namespace wireless

bool is_download_play(const WirelessMessage& message) {
    // Rests on the order of the variant: the local kinds have the indices 0 to 6, and `DlpOffer`
    // with all that follows it starts at 7. A local kind added at the end would be taken for
    // Download Play.
    return message.index() >= WirelessMessage(wireless::DlpOffer{}).index();
}

// The build stops if a change to the variant's order moves either kind away from its constant.
static_assert(std::is_same_v<std::variant_alternative_t<beacon_kind, WirelessMessage>, wireless::Beacon>);
static_assert(std::is_same_v<std::variant_alternative_t<data_kind, WirelessMessage>, wireless::Data>);

base::Result<std::vector<u8>> encode_wireless_message(const WirelessMessage& message) {
    auto bytes = base::encode_compact(message, base::as::tag);
    // Compares the encoded size, so the tag and the other fields count as well as the payload. An
    // error from the encoder is returned as it is.
    if (bytes && bytes->size() > max_room_payload) return base::fail("it is too large for a room");
    return bytes;
}

base::Result<WirelessMessage> decode_wireless_message(std::span<const u8> bytes) {
    // Checks only that the bytes form a message. Whether its values make sense is for the receiver
    // to decide, as `on_piece` does with offset and total.
    return base::decode_compact<WirelessMessage>(bytes, base::as::tag);
}

std::string wireless_message_text(const WirelessMessage& message) {
    return std::visit([](const auto& kind) { return wireless::text_of(kind); }, message);
}

} // namespace core
