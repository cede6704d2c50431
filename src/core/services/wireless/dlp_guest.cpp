/*
 * Runs a guest's session with one host as a state machine. A join opens it in `Asking`, the host's
 * messages move it on through download and waiting, and it ends in `Ready` or `Stopped`. Each poll
 * drains the link once, files offers from whichever host sent them, and handles other messages
 * only if they come from the session's host. The session's buffer collects the child across polls
 * and moves into `Ready` when the host begins.
 */
#include "core/services/wireless/dlp_guest.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/text.h"
#include "base/zeroed_memory.h"

namespace core {
namespace {

using Instant = std::chrono::steady_clock::time_point;

constexpr std::chrono::seconds offer_lifetime{4};
/// More than a room has members.
constexpr size_t max_offers = 64;
constexpr const char* host_ended = "the host ended the session";

template <class State> bool is(const DlpSession& session) {
    return std::holds_alternative<State>(session.state);
}

// Needs a session, as the address comes from it. A message that cannot be encoded is dropped.
void tell_host(const DlpGuest& guest, const WirelessMessage& message) {
    if (auto bytes = encode_wireless_message(message))
        link_send(guest.link, guest.session->host, std::move(*bytes));
}

// A known host's entry is replaced where it stands, which keeps the order. When the list is full,
// a new host waits until an old entry expires.
void note_offer(std::vector<DlpOfferEntry>& offers, DlpOfferEntry entry) {
    const auto known = std::ranges::find(offers, entry.host, &DlpOfferEntry::host);
    if (known != offers.end())
        *known = std::move(entry);
    else if (offers.size() < max_offers)
        offers.push_back(std::move(entry));
}

void on_start(DlpGuest& guest) {
    DlpSession& session = *guest.session;
    // A second start begins the download again from offset 0, so bytes of an earlier one must not
    // remain.
    session.buffer.clear();
    if (session.has_child)
        session.state = dlp_state::Waiting{};
    else
        session.state = dlp_state::Downloading{};
    tell_host(guest, wireless::DlpNeed{!session.has_child});
}

void on_piece(DlpGuest& guest, const wireless::DlpPiece& piece) {
    DlpSession& session = *guest.session;
    std::vector<u8>& buffer = session.buffer;
    // A piece that begins past the end of the buffer would leave a gap. This also keeps the
    // subtraction below from wrapping, and bounds the size that is reserved.
    if (!is<dlp_state::Downloading>(session) || piece.total > max_dlp_child_size ||
        piece.offset > buffer.size())
        return;
    // A host that has loaded a state repeats some bytes, and divides the rest into other pieces.
    const u64 known = std::min<u64>(buffer.size() - piece.offset, piece.data.size());
    // Reserved in one go, so that later pieces do not move what has arrived. The range is given by
    // capacity, as the size is still 0.
    if (buffer.empty()) {
        buffer.reserve(piece.total);
        base::prefer_large_pages({buffer.data(), buffer.capacity()});
    }
    // With 0x9000 bytes held, a piece of 0x8000 bytes at offset 0x8000 has 0x1000 known ones, so
    // 0x7000 are added and the buffer grows to 0x10000.
    buffer.insert(buffer.end(), piece.data.begin() + static_cast<std::ptrdiff_t>(known), piece.data.end());
    if (buffer.size() < piece.total) {
        session.state = dlp_state::Downloading{buffer.size(), piece.total};
    } else {
        session.state = dlp_state::Waiting{};
        tell_host(guest, wireless::DlpReady{});
    }
}

void on_begin(DlpSession& session, std::span<const u8> passphrase) {
    // A begin that comes before the child is complete is ignored.
    if (!is<dlp_state::Waiting>(session)) return;
    dlp_state::Ready& ready = session.state.emplace<dlp_state::Ready>();
    if (!session.has_child) ready.child = std::exchange(session.buffer, {});
    // The host's address comes first and the passphrase follows directly. A longer passphrase is
    // cut.
    const auto after_host = std::ranges::copy(session.host, ready.launch_parameter.begin()).out;
    std::copy_n(passphrase.begin(), std::min<size_t>(passphrase.size(), dlp_passphrase_size), after_host);
}

void on_host_message(DlpGuest& guest, const WirelessMessage& message) {
    DlpSession& session = *guest.session;
    std::visit(overloaded{
                   [&](const wireless::DlpTaken&) {
                       // A repeated answer must not throw a later state back to `Joined`.
                       if (is<dlp_state::Asking>(session)) session.state = dlp_state::Joined{};
                   },
                   [&](const wireless::DlpRefused&) {
                       session.state = dlp_state::Stopped{"the host turned this console away"};
                   },
                   [&](const wireless::DlpStart&) { on_start(guest); },
                   [&](const wireless::DlpPiece& piece) { on_piece(guest, piece); },
                   [&](const wireless::DlpBegin& begin) { on_begin(session, begin.passphrase); },
                   [&](const wireless::DlpLeave&) { session.state = dlp_state::Stopped{host_ended}; },
                   [](const auto&) {},
               },
               message);
}

} // namespace

bool is_over(const DlpSession& session) {
    return is<dlp_state::Ready>(session) || is<dlp_state::Stopped>(session);
}

DlpGuest::~DlpGuest() {
    // The members still exist while this body runs, so the link can carry the goodbye.
    dlp_guest_leave(*this);
}

void dlp_guest_poll(DlpGuest& guest, Instant now) {
    std::optional<DlpSession>& session = guest.session;
    const RoomArrivals arrivals = link_drain(guest.link);
    for (const RoomPacket& packet : arrivals.packets) {
        auto message = decode_wireless_message(packet.payload);
        if (!message) continue;
        if (auto* offered = std::get_if<wireless::DlpOffer>(&*message))
            note_offer(guest.offers, {std::move(offered->offer), now, packet.from});
        else if (session && packet.from == session->host && !is_over(*session))
            on_host_message(guest, *message);
    }
    // An offer heard at 10 s is gone at 14 s, unless a newer one has reset its time.
    std::erase_if(guest.offers,
                  [&](const DlpOfferEntry& entry) { return now - entry.heard >= offer_lifetime; });

    // `Ready` holds all that the boot needs, so a closed room no longer matters. The host's
    // departure is looked at after the packets, so a begin from the same poll still counts.
    if (!session || is<dlp_state::Ready>(*session)) return;
    if (!guest.link.client->connected)
        session->state = dlp_state::Stopped{"the room closed"};
    else if (!is_over(*session) && arrivals.has_left(session->host))
        session->state = dlp_state::Stopped{host_ended};
}

void dlp_guest_join(DlpGuest& guest, const MacAddress& host, std::vector<u8> node, bool has_child) {
    // The goodbye is addressed through the old session, so it must go out before that is replaced.
    dlp_guest_leave(guest);
    guest.session = DlpSession{.host = host, .has_child = has_child};
    tell_host(guest, wireless::DlpJoin{std::move(node)});
    // The host may have gone already, as its offer outlasts it by some seconds.
    link_repeat_members(guest.link);
}

void dlp_guest_leave(DlpGuest& guest) {
    if (guest.session && !is_over(*guest.session)) tell_host(guest, wireless::DlpLeave{});
    guest.session.reset();
}

std::vector<u8> make_node_record(u64 console_id, std::string_view name) {
    std::vector<u8> record;
    base::append(record, console_id);
    // The limit counts UTF-16 units, so a character outside the basic plane uses two. The resize
    // then fills the rest with zeros.
    for (const char16_t unit : base::to_utf16(name).substr(0, node_name_length)) base::append(record, unit);
    record.resize(node_record_size);
    return record;
}

} // namespace core
