/*
 * Turns the state of the room, the library and the Download Play guest into plain rows for the
 * window, and changes none of it. `room_view` fetches the members once and hands them down, so
 * that each offer can be shown under its host's nickname. While the guest has a session, its
 * progress takes the place of the list of offers.
 */
#include "frontend/multiplayer/view.h"

#include <algorithm>

#include "core/room/server.h"
#include "core/services/wireless/dlp_guest.h"
#include "frontend/multiplayer/download_play.h"
#include "frontend/multiplayer/state.h"

namespace frontend {
namespace {

std::optional<std::string> reason_not_to_join(const core::Offer& offer, const LibraryState& library) {
    // A full game is refused first, even if the child is at hand: 3 guests of 3 leave no place.
    if (offer.guests >= offer.most) return "The host's game takes no more guests.";
    // One source is enough, either the host's transfer or a copy in the games folder.
    if (offer.sends_child || local_copy_of(library, offer.child)) return std::nullopt;
    return "The game to download is encrypted on the card, so either player needs a decrypted copy of it: "
           "decrypt the .cia in the card's Download Play partition and put it in the games folder.";
}

OfferRow offer_row(const core::DlpOfferEntry& entry, std::span<const core::Member> members,
                   const LibraryState& library) {
    const core::Offer& offer = entry.offer;
    // Offers and members are matched by `mac`. A host who is not among the members is shown as
    // "someone", and the offer stays in the list.
    const auto host = std::ranges::find(members, entry.host, &core::Member::mac);
    // The id in sixteen hex digits stands in as the title until the offer's own data gives a
    // better one.
    OfferRow row{.title = fmt::format("{:016X}", offer.child),
                 .host = host != members.end() ? core::printable(host->nickname) : "someone",
                 .guests = offer.guests,
                 .most = offer.most,
                 .reason = reason_not_to_join(offer, library)};
    if (const auto smdh = fs::parse_smdh(offer.smdh)) {
        // An empty title keeps the id, while the icon is still used.
        if (!smdh->title.empty()) row.title = core::printable(smdh->title);
        row.icon = smdh->icon;
    }
    return row;
}

DownloadView download_view(const core::DlpGuestState& state) {
    namespace is = core::dlp_state;
    // `std::visit` compiles only if every state has its case, so a new state cannot be left
    // without a text.
    return std::visit(
        overloaded{
            [](is::Asking) { return DownloadView{"Asking the host to join."}; },
            [](is::Joined) { return DownloadView{"Joined. The game downloads once the host starts it."}; },
            [](is::Downloading so_far) {
                // A total of 0 is raised to 1 to avoid dividing by zero: 0 of 0 gives 0, and 512
                // of 2048 gives 0.25.
                return DownloadView{"Downloading the game.",
                                    f32(so_far.received) / f32(std::max<u64>(so_far.total, 1))};
            },
            [](is::Waiting) { return DownloadView{"Ready. Waiting for the host to start the game."}; },
            [](const is::Ready&) { return DownloadView{"Starting the game."}; },
            [](const is::Stopped& stopped) { return DownloadView{stopped.reason}; },
        },
        state);
}

DownloadPlayView download_play_view(const core::DlpGuest& guest, std::span<const core::Member> members,
                                    const LibraryState& library) {
    if (guest.session) return download_view(guest.session->state);
    std::vector<OfferRow> rows;
    // No offer is left out or moved, so a row's place is the `index` that `join_download_play`
    // expects.
    for (const core::DlpOfferEntry& entry : guest.offers) rows.push_back(offer_row(entry, members, library));
    return rows;
}

} // namespace

std::optional<RoomView> room_view(const Multiplayer& multiplayer, const LibraryState& library) {
    if (!multiplayer.room_client) return std::nullopt;
    const std::vector<core::Member> members = room_members(*multiplayer.room_client);
    RoomView view{.name = core::printable(multiplayer.room_client->client->room_name)};
    for (const core::Member& member : members)
        view.members.push_back({core::printable(member.nickname), core::printable(member.playing)});
    if (multiplayer.room_server) view.hosted_port = multiplayer.room_server->port();
    if (multiplayer.dlp_guest)
        view.download_play = download_play_view(*multiplayer.dlp_guest, members, library);
    return view;
}

} // namespace frontend
