/*
 * Carries the host's half of a distribution. Guests' messages add records and move them from state
 * to state, while the tick broadcasts the offer and hands pieces of the child to the guests that
 * are receiving. Both work on the same list of guest records, from which `settle_state` derives
 * the server's state. The child is read from its file when a guest first needs it, and then kept
 * in memory.
 */
#include "core/services/wireless/dlp_traffic.h"

#include <algorithm>

#include "base/files.h"
#include "base/text.h"

#include "core/system.h"

namespace core {
namespace {

using GuestState = DlpGuestRecordState;

// Guests forget an offer after four seconds, so at normal speed one or two lost offers do not
// remove the host from their lists.
constexpr u64 offer_period = cycles_per_second;
/// The child shares the line with a match, whose data is lost when it waits for long. So no more than this is
/// handed over at a time, and nothing while as much still waits to be sent.
constexpr u64 bytes_at_a_time = 0x1000;

// The pointer leads into the vector, so it holds only until a guest is added or removed.
DlpGuestRecord* find_guest(DlpServer& server, const MacAddress& mac) {
    const auto guest = std::ranges::find(server.guest_records, mac, &DlpGuestRecord::mac);
    return guest == server.guest_records.end() ? nullptr : &*guest;
}

bool any_guest_is(const DlpServer& server, GuestState state) {
    return std::ranges::count(server.guest_records, state, &DlpGuestRecord::state) > 0;
}

// Gives the lowest free number after the host's, so that of a guest who left is used again. Having
// none left is also what limits the number of guests.
std::optional<u16> free_node_id(const DlpServer& server) {
    for (u16 id = host_node + 1; id <= server.most + 1; ++id)
        if (std::ranges::count(server.guest_records, id, &DlpGuestRecord::node_id) == 0) return id;
    return std::nullopt;
}

/// Refuses a child that is empty, or larger than guests accept: they would wait for it for ever.
base::Result<std::vector<u8>> read_child_file(const std::filesystem::path& path) {
    const auto size = base::size_of_file(path);
    TRY(size);
    if (*size == 0) return base::fail("the file is empty");
    // The size is checked before the file is read, so that an oversized one never fills memory.
    // The shift turns bytes into MiB: 0x4000000 >> 20 is 64.
    if (*size > max_dlp_child_size) return base::fail("it is larger than {} MiB", max_dlp_child_size >> 20);
    return base::read_file(path);
}

/// No bytes when there is no child to send.
std::span<const u8> dlp_read_child(System& system) {
    std::optional<std::vector<u8>>& image = system.dlp.child_image;
    const auto& path = system.config.dlp_child_file;
    // A failed read is kept as an empty vector and is returned here too, so neither the read nor
    // its warning is repeated. The span refers to the kept image and lasts only as long as that
    // does.
    if (image) return *image;
    if (!path) return {};
    auto bytes = read_child_file(*path);
    if (!bytes)
        dlp_logger.warn("dlp: could not read the decrypted child {}, {}", base::path_to_text(*path),
                        bytes.error());
    return image.emplace(std::move(bytes).value_or({}));
}

void turn_away(System& system, MacAddress mac) {
    remove_guest(system.dlp, mac);
    dlp_send(system, mac, wireless::DlpRefused{});
}

void on_join(System& system, const MacAddress& sender, const wireless::DlpJoin& join) {
    DlpServer& server = system.dlp;
    // A guest that asks again keeps its number and gets no second record. This comes before the
    // check of the state, so it also holds once the server has stopped accepting.
    if (const DlpGuestRecord* known = find_guest(server, sender))
        return dlp_send(system, sender, wireless::DlpTaken{known->node_id});
    const auto node_id = free_node_id(server);
    if (!node_id || server.state != DlpServerState::accepting)
        return dlp_send(system, sender, wireless::DlpRefused{});

    server.guest_records.push_back(
        {.node_id = *node_id,
         .mac = sender,
         .node = bounded_node_record(join.node),
         .state = server.manual_accept ? GuestState::waiting : GuestState::accepted});
    dlp_logger.info("dlp: a guest joined as node {}", *node_id);
    // With manual acceptance nothing is sent here, and the guest goes on waiting for its answer.
    if (!server.manual_accept) dlp_send(system, sender, wireless::DlpTaken{*node_id});
}

void on_need(System& system, const MacAddress& sender, bool needs) {
    DlpGuestRecord* guest = find_guest(system.dlp, sender);
    // The answer counts once. A repeated one would otherwise set `sent` back to 0 in the middle of
    // a transfer.
    if (!guest || guest->state != GuestState::started) return;
    // The file is read only if some guest lacks the child. Without any bytes to send, the guest is
    // refused here rather than left waiting.
    if (needs && dlp_read_child(system).empty()) return turn_away(system, sender);
    guest->state = needs ? GuestState::receiving : GuestState::ready;
    guest->sent = 0;
    settle_state(system.dlp);
}

void on_ready(DlpServer& server, const MacAddress& sender) {
    DlpGuestRecord* guest = find_guest(server, sender);
    if (guest && guest->state == GuestState::receiving) guest->state = GuestState::ready;
    settle_state(server);
}

void send_due_offer(System& system) {
    DlpServer& server = system.dlp;
    const u64 now = system.cpu.cycles;
    if (!server.offer || !server.offer_due || now < *server.offer_due) return;
    // Counted from now and not from the time that was missed, so a late tick is followed by one
    // offer and not by a burst.
    server.offer_due = time_after(now, offer_period);
    // `guests` includes those that still wait to be accepted. `sends_child` says only that a file
    // is configured, as nothing has tried to read it yet.
    dlp_send(system, broadcast_mac,
             wireless::DlpOffer{{.child = server.offer->child,
                                 .smdh = server.offer->smdh,
                                 .size = server.offer->size,
                                 .guests = static_cast<u8>(server.guest_records.size()),
                                 .most = server.most,
                                 .sends_child = system.config.dlp_child_file.has_value()}});
}

/// The guest that has the least comes first. Otherwise, on a slow line, it would get nothing until the others
/// have the whole child.
DlpGuestRecord* next_to_receive(DlpServer& server) {
    DlpGuestRecord* next = nullptr;
    // With 0x2000 bytes sent to one guest and 0x1000 to another, the second is next. On a tie the
    // one that joined first wins.
    for (DlpGuestRecord& guest : server.guest_records)
        if (guest.state == GuestState::receiving && (!next || guest.sent < next->sent)) next = &guest;
    return next;
}

/// On a fast line the messages become larger rather than more frequent: a guest that is busy for a moment has
/// room for only so many, and one that misses any never gets its child.
void send_next_pieces(System& system, std::span<const u8> child) {
    const RoomLink& link = *system.room_link;
    TransferPace& pace = link.client->pace;
    const auto line_is_full = [&] { return link_unsent(link) >= bytes_at_a_time; };
    pace.next_step(line_is_full(), std::chrono::steady_clock::now());
    // A step of 0x3000 bytes gives pieces of that size, one of 0x200 is raised to 0x1000, and none
    // exceeds 0x8000.
    const u64 size = std::clamp(static_cast<u64>(pace.bytes_a_step), bytes_at_a_time, dlp_piece_size);
    while (pace.allowed >= bytes_at_a_time && !line_is_full()) {
        // Not null: the caller has found a receiving guest, and nothing in this loop changes a
        // guest's state.
        DlpGuestRecord* const guest = next_to_receive(system.dlp);
        // If the guest with the least has been sent everything, so have the others. They stay in
        // `receiving` until they report that they are ready.
        if (guest->sent == child.size()) return;
        const auto piece = child.subspan(guest->sent, std::min(size, child.size() - guest->sent));
        dlp_send(system, guest->mac,
                 wireless::DlpPiece{guest->sent, child.size(), {piece.begin(), piece.end()}});
        guest->sent += piece.size();
        // The last piece may take more than was left: 0x1800 allowed less 0x3000 sent gives
        // -0x1800, which ends the loop.
        pace.allowed -= static_cast<f64>(piece.size());
    }
}

void send_child(System& system) {
    auto& guests = system.dlp.guest_records;
    if (!any_guest_is(system.dlp, GuestState::receiving)) return;
    const std::span<const u8> child = dlp_read_child(system);
    // `turn_away` erases from the list of guests, so the loop walks a copy of it.
    if (child.empty()) {
        // The file went away between saving a state and loading it.
        for (const DlpGuestRecord& guest : std::vector(guests))
            if (guest.state == GuestState::receiving) turn_away(system, guest.mac);
    } else {
        send_next_pieces(system, child);
    }
}

} // namespace

void dlp_send(System& system, const MacAddress& to, const WirelessMessage& message) {
    if (!system.room_link) return;
    auto bytes = encode_wireless_message(message);
    if (!bytes) return dlp_logger.warn("dlp: could not write a message, {}", bytes.error());
    link_send(*system.room_link, to, std::move(*bytes));
}

void settle_state(DlpServer& server) {
    // Other states are left alone, so a guest that leaves while the server is accepting does not
    // make it `ready`.
    if (server.state != DlpServerState::starting && server.state != DlpServerState::sending) return;
    // Receiving outranks started. With one guest in each the server is `sending`; when the first
    // is ready it goes back to `starting`, and when neither state remains, or no guest does, it
    // becomes `ready`.
    if (any_guest_is(server, GuestState::receiving))
        server.state = DlpServerState::sending;
    else if (any_guest_is(server, GuestState::started))
        server.state = DlpServerState::starting;
    else
        server.state = DlpServerState::ready;
}

// The address is taken by value, because erasing moves records over one another and would change a
// reference into the list during the comparison.
void remove_guest(DlpServer& server, MacAddress mac) {
    std::erase_if(server.guest_records, [&](const DlpGuestRecord& guest) { return guest.mac == mac; });
    settle_state(server);
}

void dlp_on_message(System& system, const MacAddress& sender, const WirelessMessage& message) {
    if (system.dlp.state == DlpServerState::none) return;
    std::visit(overloaded{
                   [&](const wireless::DlpJoin& join) { on_join(system, sender, join); },
                   [&](const wireless::DlpNeed& need) { on_need(system, sender, need.needs); },
                   [&](const wireless::DlpReady&) { on_ready(system.dlp, sender); },
                   [&](const wireless::DlpLeave&) { remove_guest(system.dlp, sender); },
                   [](const auto&) {},
               },
               message);
}

void dlp_tick(System& system) {
    if (!system.room_link || system.dlp.state == DlpServerState::none) return;
    send_due_offer(system);
    send_child(system);
}

void dlp_link_lost(System& system) {
    // Must run while the room link still exists, as `dlp_send` does nothing without it. The list
    // is emptied first and the loop walks what was taken out. Released guests get no goodbye.
    for (const DlpGuestRecord& guest : std::exchange(system.dlp.guest_records, {}))
        if (guest.state != GuestState::released) dlp_send(system, guest.mac, wireless::DlpLeave{});
    settle_state(system.dlp);
}

} // namespace core
