// The guest's side of Download Play, for a program that is in a room and runs no game: it lists the hosts'
// offers, asks one of them for its child, and ends with all that is needed to boot it. The front end owns it
// and polls it once a frame, on the main thread.
#pragma once

#include <chrono>
#include <string>
#include <variant>

#include "core/boot_config.h"
#include "core/room/client.h"
#include "core/services/wireless/messages.h"

namespace core {

struct DlpOfferEntry {
    Offer offer;
    std::chrono::steady_clock::time_point heard;
    MacAddress host{};
};

namespace dlp_state {
struct Asking {};
/// The host has yet to start the distribution.
struct Joined {};
/// Both are 0 before the first piece.
struct Downloading {
    u64 received = 0, total = 0;
};
/// The child is here; the host has yet to start the game.
struct Waiting {};
struct Ready {
    /// Nothing when this program had the child already.
    std::optional<std::vector<u8>> child;
    DlpLaunchParameter launch_parameter{};
};
struct Stopped {
    std::string reason;
};
} // namespace dlp_state

using DlpGuestState = std::variant<dlp_state::Asking, dlp_state::Joined, dlp_state::Downloading,
                                   dlp_state::Waiting, dlp_state::Ready, dlp_state::Stopped>;

struct DlpSession {
    MacAddress host{};
    bool has_child = false;
    DlpGuestState state;
    /// What has arrived of the child.
    std::vector<u8> buffer;
};

/// `Ready` and `Stopped` are final: whoever polls takes the session out, and acts on it.
bool is_over(const DlpSession& session);

struct DlpGuest {
    explicit DlpGuest(RoomLink room) : link(std::move(room)) {}
    DlpGuest(const DlpGuest&) = delete;
    /// Leaves the session.
    ~DlpGuest();

    RoomLink link;
    /// One for each host that was heard lately, in the order first heard.
    std::vector<DlpOfferEntry> offers;
    std::optional<DlpSession> session;
};

void dlp_guest_poll(DlpGuest& guest, std::chrono::steady_clock::time_point now);

/// Leaves any session first. With `has_child`, nothing is downloaded.
void dlp_guest_join(DlpGuest& guest, const MacAddress& host, std::vector<u8> node, bool has_child);

/// Tells the host, unless the session is over anyway.
void dlp_guest_leave(DlpGuest& guest);

/// How a console introduces itself to a host. The name is cut to fit.
std::vector<u8> make_node_record(u64 console_id, std::string_view name);

} // namespace core
