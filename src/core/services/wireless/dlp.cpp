/*
 * Serves the host's side of Download Play, offering a child title to guests and following each
 * guest until the game begins. The commands share the one server state in system.dlp, which SetUp
 * replaces and ShutDown clears. In the usual order, SetUp looks for the child, StartAccepting
 * makes the offer due, AcceptGuest admits waiting guests, StartDistribution starts the accepted
 * ones, and SendPassphrase releases them when all are ready. These commands set guests only to
 * accepted, started and released; the states receiving and ready are merely read here.
 */
#include "core/services/wireless/dlp.h"

#include <algorithm>

#include "base/bytes.h"
#include "core/ipc/answers.h"
#include "core/services/wireless/dlp_traffic.h"
#include "fs/cia.h"

#include "core/system.h"

namespace core {
namespace {

using GuestState = DlpGuestRecordState;

constexpr ResultCode bad_channel{0xD8E0AFFD};
constexpr ResultCode guests_not_ready{0xC8A0AFEA};
/// The answers when there is no such guest: to a command that would change it, and to one that asks about it.
constexpr ResultCode no_guest_to_change{0xC880AFFA};
constexpr ResultCode no_guest_to_describe{0xC880AFEF};

/// The one command that is answered outside a room too: titles ask at their start whether they are a child.
constexpr u16 child_question = 0x000E;

/// The guest that the request's first word names.
DlpGuestRecord* named_guest(DlpServer& server, CommandBuffer request) {
    // Only the low 16 bits of the word count. The result points into the server's list, so it must
    // not be used after a guest is removed.
    const auto guest =
        std::ranges::find(server.guest_records, static_cast<u16>(request[1]), &DlpGuestRecord::node_id);
    return guest == server.guest_records.end() ? nullptr : &*guest;
}

std::optional<DlpChildInfo> describe_child(std::span<const u8> package) {
    if (!fs::is_cia(package)) return std::nullopt;
    const auto cia = fs::parse_cia(package);
    if (!cia) return std::nullopt;
    // A package without an SMDH still makes a child, with an empty SMDH. The size is that of the
    // whole package, from which get_guest_state counts the pieces.
    const auto smdh = fs::cia_smdh(package).value_or(std::span<const u8>{});
    return DlpChildInfo{cia->title_id, {smdh.begin(), smdh.end()}, package.size()};
}

std::optional<DlpChildInfo> child_on_card(const LoadedTitle& title) {
    if (!title.game) return std::nullopt;
    const std::span<const u8> card = title.game->image->bytes();
    const auto range = fs::find_dlp_child(card);
    return range ? describe_child(card.subspan(range->offset, range->size)) : std::nullopt;
}

/// Describes the child in the file that the player decrypted, for games whose own file has none.
std::optional<DlpChildInfo> decrypted_child(const BootConfig& config) {
    if (!config.dlp_child_file) return std::nullopt;
    const auto image = fs::RomImage::open(*config.dlp_child_file);
    return image ? describe_child((*image)->bytes()) : std::nullopt;
}

// The card's own child goes first, and the player's file is opened only when the card has none.
// The player is told only when both fail. SetUp succeeds even then, with an empty offer.
std::optional<DlpChildInfo> find_child(System& system) {
    auto child = child_on_card(system.title);
    if (child) {
        dlp_logger.info("dlp: the card's child is {:016X}, {} KiB", child->child, child->size / 1024);
        return child;
    }
    dlp_logger.warn("dlp: the card carries no Download Play child");
    child = decrypted_child(system.config);
    if (child)
        dlp_logger.info("dlp: the decrypted child is {:016X}, {} KiB", child->child, child->size / 1024);
    else
        tell_player(
            system.diagnostics,
            "Nobody can join by Download Play: the game to download is missing from this game's file, "
            "or encrypted. Decrypt the .cia in the card's Download Play partition, put it in the games "
            "folder and start the game again.");
    return child;
}

void set_up(System& system, CommandBuffer request) {
    // The assignment replaces the whole state, so fields that are not named here return to their
    // defaults. The number of guests is cut to its low byte before it is clamped: 0 becomes 1, and
    // so does 0x100.
    system.dlp = {.state = DlpServerState::idle,
                  .most = std::clamp(static_cast<u8>(request[2]), u8{1}, max_dlp_guests),
                  .offer = find_child(system)};
    reply_success(request);
}

void shut_down(System& system, CommandBuffer request) {
    // The guests are told before the state is cleared, because their addresses are lost with it.
    for (const DlpGuestRecord& guest : system.dlp.guest_records)
        dlp_send(system, guest.mac, wireless::DlpLeave{});
    system.dlp = {};
    reply_success(request);
}

void get_server_state(System& system, CommandBuffer request) {
    reply_words(request, {static_cast<u32>(system.dlp.state)});
}

void start_accepting(System& system, CommandBuffer request) {
    const u32 channel = request[2];
    // A refused channel leaves the state untouched. Beyond this check the channel is not used.
    if (channel != 0 && channel != 1 && channel != 6 && channel != 11)
        return reply_result(request, bad_channel);
    DlpServer& server = system.dlp;
    server.manual_accept = static_cast<u8>(request[1]) != 0;
    server.state = DlpServerState::accepting;
    // Due at the current cycle, so the first offer does not have to wait.
    server.offer_due = system.cpu.cycles;
    dlp_logger.info("dlp: offering the child to guests");
    reply_success(request);
}

void stop_accepting(System& system, CommandBuffer request) {
    system.dlp.state = DlpServerState::idle;
    // Only the offer ends; the guests that have already joined stay in the list.
    system.dlp.offer_due.reset();
    reply_success(request);
}

void start_distribution(System& system, CommandBuffer request) {
    DlpServer& server = system.dlp;
    server.state = DlpServerState::starting;
    server.offer_due.reset();
    for (DlpGuestRecord& guest : server.guest_records) {
        // Guests that are still waiting are passed over and get no start message.
        if (guest.state != GuestState::accepted) continue;
        guest.state = GuestState::started;
        dlp_send(system, guest.mac, wireless::DlpStart{});
    }
    // Comes after the loop, so that it sees the guests' new states.
    settle_state(server);
    reply_success(request);
}

void send_passphrase(System& system, CommandBuffer request) {
    DlpServer& server = system.dlp;
    const auto is_ready = [](const DlpGuestRecord& guest) { return guest.state == GuestState::ready; };
    // One guest that is not ready holds back the passphrase for all, and nothing has been sent or
    // changed by then. With no guests at all the condition holds, and the game begins.
    if (!std::ranges::all_of(server.guest_records, is_ready)) return reply_result(request, guests_not_ready);

    // Read from the title's memory once, so that every guest gets the same bytes.
    const WirelessMessage begin =
        wireless::DlpBegin{read_buffer(system.memory, request.address(1), dlp_passphrase_size)};
    for (DlpGuestRecord& guest : server.guest_records) {
        dlp_send(system, guest.mac, begin);
        guest.state = GuestState::released;
    }
    server.state = DlpServerState::begun;
    dlp_logger.info("dlp: the guests have the passphrase, the game begins");
    reply_success(request);
}

void accept_guest(System& system, CommandBuffer request) {
    DlpGuestRecord* guest = named_guest(system.dlp, request);
    if (!guest) return reply_result(request, no_guest_to_change);
    // Only a waiting guest changes its state, so repeating the command does not set a started
    // guest back to accepted. The guest is sent its node id again in any case.
    if (guest->state == GuestState::waiting) guest->state = GuestState::accepted;
    dlp_send(system, guest->mac, wireless::DlpTaken{guest->node_id});
    reply_success(request);
}

void send_guest_away(System& system, CommandBuffer request) {
    const DlpGuestRecord* guest = named_guest(system.dlp, request);
    if (!guest) return reply_result(request, no_guest_to_change);
    // The message goes first, since the guest's address comes from the record that is removed
    // next.
    dlp_send(system, guest->mac, wireless::DlpLeave{});
    remove_guest(system.dlp, guest->mac);
    reply_success(request);
}

/// The count is that of all guests, however few ids were asked for.
void list_guests(System& system, CommandBuffer request) {
    const auto& guests = system.dlp.guest_records;
    const u32 descriptor = request[2], address = request[3];
    std::vector<u8> ids;
    for (const DlpGuestRecord& guest : std::span(guests).first(std::min<size_t>(guests.size(), request[1])))
        base::append(ids, guest.node_id);
    system.memory.write_bytes(address, ids);
    reply(request, {}, {static_cast<u32>(guests.size())}, {descriptor, address});
}

void get_guest_info(System& system, CommandBuffer request) {
    const DlpGuestRecord* guest = named_guest(system.dlp, request);
    if (!guest) return reply_result(request, no_guest_to_describe);
    base::ByteReader node(guest->node);
    const auto id = node.at<std::array<u32, 2>>(0);
    // Each word holds two of the name's 16-bit characters, so the five words in the reply carry
    // ten.
    const auto name = node.at<std::array<u32, node_name_length / 2>>(node_name_offset);
    reply_words(request, {id[0], id[1], 0, name[0], name[1], name[2], name[3], name[4], 0, guest->node_id});
}

// The top byte tells the state, bit 16 is set for guests that were accepted, and the low half
// holds the node id. Guest 2 gives 0x40000002 while waiting and 0x05010002 once accepted. Started
// and receiving guests share a word.
u32 state_word(const DlpGuestRecord& guest) {
    constexpr u32 taken = 1 << 16;
    switch (guest.state) {
    case GuestState::waiting: return 0x40000000 | guest.node_id;
    case GuestState::accepted: return 0x05000000 | taken | guest.node_id;
    case GuestState::started:
    case GuestState::receiving: return 0x06000000 | taken | guest.node_id;
    case GuestState::ready: return 0x07000000 | taken | guest.node_id;
    case GuestState::released: break;
    }
    return 0x09000000 | taken | guest.node_id;
}

// A last piece that is not full counts as one: a single byte more than one piece makes two, while
// a size of 0 makes none.
u32 pieces_in(u64 size) {
    return static_cast<u32>(align_up(size, dlp_piece_size) / dlp_piece_size);
}

void get_guest_state(System& system, CommandBuffer request) {
    const DlpGuestRecord* guest = named_guest(system.dlp, request);
    if (!guest) return reply_result(request, no_guest_to_describe);
    const u32 total = system.dlp.offer ? pieces_in(system.dlp.offer->size) : 0;
    // The comparison relies on the order of the states: ready and those behind it count as
    // complete. A receiving guest reports the pieces sent so far, rounded up, and the states
    // before that report 0.
    u32 done = guest->state >= GuestState::ready ? total : 0;
    if (guest->state == GuestState::receiving) done = pieces_in(guest->sent);
    reply_words(request, {state_word(*guest), total, done, 0, 0});
}

void is_child_running(System& system, CommandBuffer request) {
    const auto& game = system.title.game;
    reply_words(request, {game && fs::title_kind(game->header.program_id) == fs::TitleKind::download_play});
}

// clang-format off
constexpr Command commands[] = {
    {0x0001, "SetUp",               set_up},
    {0x0002, "ShutDown",            shut_down},
    {0x0003, "GetServerState",      get_server_state},
    {0x0004, "GetEventDescription", answer_zeros<6>},
    {0x0005, "StartAccepting",      start_accepting},
    {0x0006, "StopAccepting",       stop_accepting},
    {0x0007, "StartDistribution",   start_distribution},
    {0x0008, "SendPassphrase",      send_passphrase},
    {0x0009, "AcceptGuest",         accept_guest},
    {0x000A, "SendGuestAway",       send_guest_away},
    {0x000B, "ListGuests",          list_guests},
    {0x000C, "GetGuestInfo",        get_guest_info},
    {0x000D, "GetGuestState",       get_guest_state},
    {child_question, "IsChildRunning", is_child_running},
    {0x000F, "SetUp",               set_up},
    {0x0010, "",                    answer<0>},
};
// clang-format on

} // namespace

bool dlp_srvr_handler(System& system, CommandBuffer request, u32 header) {
    // Once set up, the server goes on answering without a live room, so a title can still shut it
    // down. Without either, false is returned and no reply is written here, except to the child
    // question.
    const bool serves = system.dlp.state != DlpServerState::none || is_live(system.room_link);
    if (!serves && request.command != child_question) return false;
    return run_command(commands, system, request, header);
}

} // namespace core
