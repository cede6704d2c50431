// What consoles say to each other, in local wireless and in Download Play. Each message is the payload of one
// of the room's packets. Like the room's own protocol it is fixed to the byte: the kinds are numbered, and
// their fields written, in the order of these declarations.
#pragma once

#include <span>
#include <string>
#include <variant>

#include "base/result.h"
#include "core/services/wireless/peer.h"

namespace core {

inline constexpr u64 dlp_piece_size = 0x8000;
inline constexpr u64 max_dlp_child_size = 0x4000000;
inline constexpr u32 dlp_passphrase_size = 9;

/// What a Download Play host announces.
struct Offer {
    /// The child's title id.
    u64 child = 0;
    /// Its names and icon; empty when it has none.
    std::vector<u8> smdh;
    u64 size = 0;
    /// How many guests the host has, and how many it takes.
    u8 guests = 0, most = 0;
    /// Whether the host sends the child to its guests. If not, each needs a copy of its own.
    bool sends_child = false;
};

namespace wireless {

// Local wireless.

struct Beacon {
    u8 channel = 0;
    std::vector<u8> frame;
};
struct Join {
    u32 network_id = 0;
    bool spectator = false;
    std::vector<u8> passphrase, node;
};
struct Welcome {
    u16 node_id = 0;
    std::vector<u8> network;
    std::vector<Peer> peers;
};
struct Refused {};
/// The host's node table, after a change.
struct Peers {
    std::vector<Peer> peers;
};
/// A station leaves, or the host sends it away.
struct Leave {};
struct Data {
    u32 network_id = 0;
    u8 channel = 0;
    /// Node ids.
    u16 from = 0, to = 0;
    std::vector<u8> payload;
};

// Download Play, in the order of a session.

struct DlpOffer {
    Offer offer;
};
struct DlpJoin {
    std::vector<u8> node;
};
struct DlpTaken {
    u16 node_id = 0;
};
struct DlpRefused {};
struct DlpStart {};
/// Whether the guest wants the child sent.
struct DlpNeed {
    bool needs = false;
};
struct DlpPiece {
    u64 offset = 0, total = 0;
    std::vector<u8> data;
};
/// The guest has the whole child.
struct DlpReady {};
/// The host starts the game. The booted child finds its network by the passphrase.
struct DlpBegin {
    std::vector<u8> passphrase;
};
/// A guest leaves, or the host sends it away.
struct DlpLeave {};

} // namespace wireless

using WirelessMessage =
    std::variant<wireless::Beacon, wireless::Join, wireless::Welcome, wireless::Refused, wireless::Peers,
                 wireless::Leave, wireless::Data, wireless::DlpOffer, wireless::DlpJoin, wireless::DlpTaken,
                 wireless::DlpRefused, wireless::DlpStart, wireless::DlpNeed, wireless::DlpPiece,
                 wireless::DlpReady, wireless::DlpBegin, wireless::DlpLeave>;

bool is_download_play(const WirelessMessage& message);

/// Fails if the message is too large for a room.
base::Result<std::vector<u8>> encode_wireless_message(const WirelessMessage& message);

/// Bytes after the message are ignored.
base::Result<WirelessMessage> decode_wireless_message(std::span<const u8> bytes);

/// One line for the log, such as "DlpTaken { node_id: 2 }". Passphrases are not shown.
std::string wireless_message_text(const WirelessMessage& message);

} // namespace core
