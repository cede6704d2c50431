// The host's side of Download Play, "dlp:SRVR": a game on a card offers its child program to the room, takes
// guests, sends the child to those that lack it and releases them all with a passphrase. The card's own copy
// is encrypted and only described; what is sent is `BootConfig::dlp_child_file`, which is also described for
// a game whose file has no child in it. Main thread, console's clock.
#pragma once

#include <optional>

#include "core/ipc/ipc.h"
#include "core/services/wireless/peer.h"

namespace core {

inline constexpr u8 max_dlp_guests = 15;

/// The numbers are those that the title reads.
enum class DlpServerState : u8 {
    none = 0,
    idle = 1,
    accepting = 2,
    /// Some guest has yet to say whether it needs the child.
    starting = 6,
    sending = 7,
    ready = 8,
    begun = 9,
};

enum class DlpGuestRecordState : u8 { waiting, accepted, started, receiving, ready, released };

struct DlpGuestRecord {
    u16 node_id = 0;
    MacAddress mac{};
    /// Its node record: at most `node_record_size` bytes.
    std::vector<u8> node;
    DlpGuestRecordState state = DlpGuestRecordState::waiting;
    /// Bytes of the child.
    u64 sent = 0;
};

/// What can be read of a child without decrypting it.
struct DlpChildInfo {
    /// Its title id.
    u64 child = 0;
    /// Empty when the package has none.
    std::vector<u8> smdh;
    u64 size = 0;
};

/// The members stand in the order of a saved state, as do those of the records above.
struct DlpServer {
    DlpServerState state = DlpServerState::none;
    /// How many guests it takes.
    u8 most = 0;
    /// New guests wait until the title accepts them.
    bool manual_accept = false;
    /// In the order in which they joined.
    std::vector<DlpGuestRecord> guest_records;
    std::optional<DlpChildInfo> offer;
    std::optional<u64> offer_due;

    /// Not saved. The decrypted child once it was needed; empty when it could not be read, so that a failure
    /// is not repeated before the next set-up.
    std::optional<std::vector<u8>> child_image;
};

/// Outside a room, until the title has set the service up, it declines everything but the question whether
/// the title itself is a child.
bool dlp_srvr_handler(System& system, CommandBuffer request, u32 header);

/// Once in a service period, after `uds_pump`: sends the offer when it is due, and the child's next pieces.
void dlp_tick(System& system);

} // namespace core
