// Download Play: the host, which is driven by its requests, and the guest. The test plays the other side.
#include <doctest/doctest.h>

#include "base/files.h"
#include "core/services/wireless/dlp_guest.h"
#include "core/state/save_state.h"
#include "support/bare_console.h"
#include "support/fake_room.h"
#include "support/log_capture.h"
#include "support/sandbox.h"

using namespace core;
using namespace core::wireless;
using namespace std::chrono_literals;

namespace {

using Words = std::vector<u32>;

/// A console in a room, with the card of the title "markers" in it.
struct Host : BareConsole {
    // The room link and the card come before the first request, because the server answers with an
    // error outside a room and makes its offer from the title. Both requests must succeed, or the
    // test stops here.
    explicit Host(u32 most, bool manual = false) {
        system.title.game = *fs::open_title_image(title_file("markers/card.cci"));
        set_room_link(system, room.join());
        mac = system.room_link->client->mac;
        REQUIRE(ask({0x000F0080, 0, most}) == Words{0x000F0040, 0});
        REQUIRE(ask({0x00050080, manual, 6}) == Words{0x00050040, 0});
    }

    // The first word holds the command in its upper half and the number of plain words from bit 6
    // on: 0x000F0080 is command 0xF with two words. A reply has its own header first, then the
    // result code, then the values.
    Words ask(const Words& words) { return request("dlp:SRVR", words); }
    u32 state() { return ask({0x00030000}).at(2); }
    /// The state word, and the pieces that are done.
    Words guest_state(u32 node) {
        // The state word has the guest's number in its low half and its stage in the top byte:
        // 0x06010002 is guest 2 at stage 6.
        const Words reply = ask({0x000D0040, node});
        return {reply.at(2), reply.at(4)};
    }
    // The pump makes the host take the message in at once. It does not send pieces or offers; that
    // is left to dlp_tick.
    void hear(const Station& guest, const WirelessMessage& message) {
        guest.send(mac, message);
        uds_pump(system);
    }
    // Only the path and the size are set. A test that compares the content has to write it itself.
    void have_child(u64 size) {
        system.config.dlp_child_file = folder / "child.cia";
        REQUIRE(base::set_file_size(folder / "child.cia", size));
    }
    // Leaves the host ready to send, with nothing sent yet. Calling heard() empties the guest's
    // queue of the answers to joining and starting, so that what it hears later is the child or a
    // refusal.
    void start_sending(const Station& guest) {
        hear(guest, DlpJoin{});
        ask({0x00070000});
        guest.heard();
        hear(guest, DlpNeed{true});
    }

    TempFolder folder;
    FakeRoom room;
    MacAddress mac{};
};

// The guest's own code under test, with a bare station as its host. The constructor has already
// joined, so a session exists in all tests that use this, and the DlpJoin is already taken from
// the host's queue.
struct Guest {
    explicit Guest(bool has_child) {
        dlp_guest_join(guest, host.mac, make_node_record(1, "Ada"), has_child);
        REQUIRE(host.heard_kinds() == "DlpJoin");
    }

    // Sending alone changes nothing in the guest; it handles the message when it is polled.
    void hear(const WirelessMessage& message) {
        host.send(guest.link.client->mac, message);
        dlp_guest_poll(guest, now);
    }
    // Null when the session is in another state, so a test can also use it as a check.
    template <class State> const State* state() const { return std::get_if<State>(&guest.session->state); }

    // Declared before host and guest, since both join it while they are being constructed.
    FakeRoom room;
    Station host{room};
    DlpGuest guest{room.join()};
    // The guest is told the time with each poll, so tests move this by hand instead of waiting.
    std::chrono::steady_clock::time_point now;
};

} // namespace

TEST_CASE("the server exists only in a room, and offers the card's child once a second") {
    BareConsole alone;
    CHECK(alone.request("dlp:SRVR", {0x00010080, 0, 1}) == Words{0x00010040, 0xC9411002});
    CHECK(alone.request("dlp:SRVR", {0x000E0040, 7}) == Words{0x000E0080, 0, 0});

    Host host(200);
    const Station listener(host.room);
    dlp_tick(host.system);
    const Offer offer = std::get<DlpOffer>(listener.heard().at(0)).offer;
    // The child has the id of its parent with bit 32 set: a high word of 0x00040000 becomes
    // 0x00040001.
    CHECK(offer.child == (host.system.title.game->header.program_id | u64{1} << 32));
    CHECK(offer.size == *base::size_of_file(title_file("markers/child.cia")));
    // The title asked for 200 guests, and the offer is cut to 15.
    CHECK((offer.smdh.size() == 0x36C0 && offer.most == 15 && !offer.sends_child));

    // The first step ends one cycle short of a second and must stay silent; the next single cycle
    // completes it.
    for (const auto& [step, heard] : {std::pair{268'111'855, ""}, {1, "DlpOffer"}}) {
        host.cpu.cycles += step;
        dlp_tick(host.system);
        CHECK(listener.heard_kinds() == heard);
    }
    host.ask({0x00060000});
    CHECK(host.ask({0x00050080, 0, 2}) == Words{0x00050040, 0xD8E0AFFD});
    host.cpu.cycles += cycles_per_second;
    dlp_tick(host.system);
    // A full second has gone by since command 6, yet the refusal is the only thing the listener
    // hears: the offers have stopped, and nobody can join any more.
    host.hear(listener, DlpJoin{});
    CHECK(listener.heard_kinds() == "DlpRefused");

    const Words replies[] = {{0x00030080, 0, 1},       {0x000401C0, 0, 0, 0, 0, 0, 0, 0},
                             {0x00090040, 0xC880AFFA}, {0x000A0040, 0xC880AFFA},
                             {0x000C0040, 0xC880AFEF}, {0x000D0040, 0xC880AFEF},
                             {0x000E0080, 0, 0},       {0x00100080, 0, 0},
                             {0x00110040, 0xC9411002}};
    // The command comes from the expected reply, and 2 is its argument. The listener was refused,
    // so there is no guest 2, and the commands that ask for one answer with an error.
    for (const Words& reply : replies) CHECK(host.ask({reply[0] & 0xFFFF0000, 2}) == reply);
}

TEST_CASE("a game without its child offers the decrypted copy, and without that the player hears of it") {
    for (const bool has_copy : {false, true}) {
        BareConsole host;
        FakeRoom room;
        host.system.title.game = *fs::open_title_image(title_file("markers/game.cia"));
        if (has_copy) host.system.config.dlp_child_file = title_file("markers/child.cia");
        set_room_link(host.system, room.join());
        CHECK(host.request("dlp:SRVR", {0x000F0080, 0, 3}) == Words{0x000F0040, 0});
        CHECK(host.system.dlp.offer.has_value() == has_copy);
        // The request itself succeeds in both rounds. Without the copy there is one message for
        // the player, with it none, which the comparison with a bool puts as 1 and 0.
        CHECK(host.system.diagnostics.untold.size() == !has_copy);
    }
}

TEST_CASE("guests get the lowest free number, and wait for a title that wants to accept them") {
    Host host(2, true);
    const Station first(host.room), second(host.room), third(host.room);
    // The guests get 2 and 3, and the third finds both places taken. Each join carries a record of
    // 100 bytes, more than the host passes on.
    for (const Station& guest : {first, second, third}) host.hear(guest, DlpJoin{counting_bytes(100)});
    CHECK(third.heard_kinds() == "DlpRefused");
    host.ask({0x000A0040, 2});
    CHECK(first.heard_kinds() == "DlpLeave");
    // Takes number 2, which has just become free. This record is shorter on purpose, for the check
    // of 0x000C0040 below.
    host.hear(third, DlpJoin{counting_bytes(27)});

    // The title asks for one entry, but the reply counts both guests. The entry is 3, who has been
    // here longer, not the lower number 2.
    CHECK(host.ask({0x000B0042, 1, 0x4C, host.scratch}) == Words{0x000B0082, 0, 2, 0x4C, host.scratch});
    CHECK(host.read_words(host.scratch, 1) == Words{3});
    CHECK(host.ask({0x000C0040, 3}) == Words{0x000C02C0, 0, 0x03020100, 0x07060504, 0, 0x0B0A0908, 0x0F0E0D0C,
                                             0x13121110, 0x17161514, 0x1B1A1918, 0, 3});
    // The reply takes 8 bytes of the record, and then 20 more after a zero word. With 27 bytes the
    // second part is one short, so all of it is zero.
    CHECK(host.ask({0x000C0040, 2}) == Words{0x000C02C0, 0, 0x03020100, 0x07060504, 0, 0, 0, 0, 0, 0, 0, 2});

    host.ask({0x00090040, 3});
    CHECK(host.guest_state(3)[0] == 0x05010003);
    host.ask({0x00070000});
    // The title accepted 3 alone, so the start passes guest 2 by: it hears nothing, and its state
    // says that it takes no part.
    CHECK(host.guest_state(2)[0] == 0x40000002);
    CHECK(second.heard_kinds() == "DlpTaken DlpStart");
    CHECK(third.heard_kinds() == "");
    CHECK(host.state() == 6);

    host.room.drop(second.mac);
    uds_pump(host.system);
    // Guest 2 is still in the room, but the only accepted guest is gone, and that ends the
    // session. Guest 2 hears of it when the title closes the server.
    CHECK(host.state() == 8);
    host.ask({0x00020000});
    CHECK(third.heard_kinds() == "DlpLeave");
    CHECK(host.state() == 0);
}

TEST_CASE("the child goes out piece by piece, and the passphrase once all are ready") {
    constexpr u64 size = max_dlp_child_size - 31'072;
    // A limit of 0 still lets this guest in.
    Host host(0);
    const Station guest(host.room);
    host.have_child(size);
    host.start_sending(guest);
    CHECK(host.state() == 7);
    size_t pieces = 0;
    // One tick may bring several pieces or none. They must follow each other without a gap, and
    // the progress counts blocks of 32,768 bytes, rounded up: after 32,769 bytes it is 2.
    for (u64 at = 0; at < size;) {
        dlp_tick(host.system);
        for (const WirelessMessage& message : guest.heard()) {
            const auto& piece = std::get<DlpPiece>(message);
            REQUIRE((piece.offset == at && piece.total == size && !piece.data.empty()));
            at += piece.data.size();
            ++pieces;
        }
        REQUIRE(host.guest_state(2) == Words{0x06010002, u32(align_up(at, 32768) / 32768)});
    }
    // Even a guest that is busy meanwhile has room for all pieces of the largest child.
    CHECK(pieces < RoomClient::max_incoming);

    // The passphrase lies in these words, lowest byte first: 0 to 7, then 8. The FF behind it is
    // no part of it, as DlpBegin carries nine bytes. The first attempt fails because the guest is
    // not ready yet.
    const Words release = {0x000800C0, 0x03020100, 0x07060504, 0xFF08};
    CHECK(host.ask(release) == Words{0x00080040, 0xC8A0AFEA});
    host.hear(guest, DlpReady{});
    // Once the guest is ready, the numbers come from the size of the card's child, which the title
    // knows, and no longer from the file that was sent.
    const u32 on_card = u32(align_up(host.system.dlp.offer->size, 32768) / 32768);
    CHECK(host.ask({0x000D0040, 2}) == Words{0x000D0180, 0, 0x07010002, on_card, on_card, 0, 0});
    CHECK(host.ask(release) == Words{0x00080040, 0});
    CHECK(std::get<DlpBegin>(guest.heard().at(0)).passphrase == counting_bytes(9));
    CHECK(host.state() == 9);
    CHECK(host.guest_state(2)[0] == 0x09010002);
}

TEST_CASE("guests get the child side by side, not one after the other") {
    Host host(2);
    const Station guests[] = {Station(host.room), Station(host.room)};
    host.have_child(8 * 32768);
    for (const Station& guest : guests) host.hear(guest, DlpJoin{});
    host.ask({0x00070000});
    for (const Station& guest : guests) host.hear(guest, DlpNeed{true});
    for (const Station& guest : guests) guest.heard();
    for (u32 step = 0; step < 100; ++step) dlp_tick(host.system);
    const auto first = guests[0].heard(), second = guests[1].heard();
    CHECK(first.size() > 5);
    // The difference is unsigned, so it would be huge if the second guest were ahead. The first
    // has as many pieces as the second, or one more.
    CHECK(first.size() - second.size() <= 1);
}

TEST_CASE("a guest gets the whole child although its host goes back to a saved state meanwhile") {
    Host host(1);
    std::vector<u8> child(20 * 32768);
    // The pattern repeats after 251 bytes, which does not divide 32,768, so a block in the wrong
    // place would show.
    for (size_t i = 0; i < child.size(); ++i) child[i] = u8(i % 251);
    host.have_child(0);
    REQUIRE(base::write_file(*host.system.config.dlp_child_file, child));
    DlpGuest guest(host.room.join());
    // One round for both sides: the host reads its messages, then sends, and then the guest reads.
    const auto step = [&] {
        uds_pump(host.system);
        dlp_tick(host.system);
        dlp_guest_poll(guest, {});
    };
    dlp_guest_join(guest, host.mac, {}, false);
    step();
    host.ask({0x00070000});
    step();
    step();
    const std::vector<u8> state = *save_state(host.system, StateRegions::compressed);
    while (guest.session->buffer.size() < child.size() / 2) step();

    // The guest and the room are outside the state. The host goes back to the start of the sending
    // while the guest keeps its half, and still the bytes must join up. The limit of 1000 steps
    // makes a stalled transfer fail instead of hang.
    REQUIRE(load_state(host.system, state));
    for (u32 i = 0; i < 1000 && host.state() != 8; ++i) step();
    CHECK(guest.session->buffer == child);
}

TEST_CASE("a slow line holds the pieces back, and leaving the room lets the guests go") {
    Host host(1);
    const Station guest(host.room);
    host.have_child(max_dlp_child_size);
    host.start_sending(guest);
    // Nothing leaves the link from now on. In 100 ticks the host may queue less than 0x2000 bytes,
    // and it stays in state 7 instead of giving up.
    host.room.jammed = true;
    for (u32 step = 0; step < 100; ++step) dlp_tick(host.system);
    CHECK(link_unsent(*host.system.room_link) < 0x2000);
    CHECK(host.state() == 7);
    set_room_link(host.system, std::nullopt);
    CHECK(host.state() == 8);
}

TEST_CASE("a guest is turned away when the child cannot be sent") {
    const LogCapture log;
    Host host(1);
    const Station guest(host.room);
    host.have_child(1);
    // Each subcase runs the test anew from its top, with a child of one byte.
    SUBCASE("empty") {
        host.have_child(0);
        host.start_sending(guest);
    }
    SUBCASE("larger than guests accept") {
        host.have_child(max_dlp_child_size + 1);
        host.start_sending(guest);
    }
    SUBCASE("gone when a state is loaded") {
        host.start_sending(guest);
        // Without the image the next tick has to open the file again, and the file is gone.
        host.system.dlp.child_image.reset();
        REQUIRE(base::remove_tree(host.folder / "child.cia"));
    }
    // Three ticks, yet the guest is refused once and the log has one line.
    for (u32 step = 0; step < 3; ++step) dlp_tick(host.system);
    CHECK(guest.heard_kinds() == "DlpRefused");
    CHECK(host.state() == 8);
    CHECK(log.count("dlp: could not read the decrypted child") == 1);
}

TEST_CASE("a guest keeps one offer for each host, for four seconds") {
    Guest at(false);
    at.hear(DlpOffer{{.child = 1}});
    at.now += 3s;
    at.hear(DlpOffer{{.child = 2}});
    // The second offer came at 3 s, so this is 6.999 s after the first. The offer is still there
    // because its time counts from the latest one.
    dlp_guest_poll(at.guest, at.now + 3999ms);
    REQUIRE(at.guest.offers.size() == 1);
    CHECK(at.guest.offers[0].offer.child == 2);
    dlp_guest_poll(at.guest, at.now + 4s);
    CHECK(at.guest.offers.empty());
}

TEST_CASE("a guest takes the pieces in order, from its host alone") {
    Guest at(false);
    // A third station in the room; its refusal must not end the session.
    Station(at.room).send(at.guest.link.client->mac, DlpRefused{});
    at.hear(DlpTaken{2});
    at.hear(DlpBegin{});
    CHECK(at.state<dlp_state::Joined>());
    // A second DlpStart begins the download anew, so both rounds end at 2 bytes. The first piece
    // names a total above the limit and the last one leaves a gap at byte 2; both are ignored.
    for (u32 attempt = 0; attempt < 2; ++attempt) {
        at.hear(DlpStart{});
        CHECK(std::get<DlpNeed>(at.host.heard().at(0)).needs);
        at.hear(DlpPiece{0, 0x4000001, {9}});
        at.hear(DlpPiece{0, 4, {0, 1}});
        at.hear(DlpPiece{3, 4, {9}});
        CHECK(at.state<dlp_state::Downloading>()->received == 2);
    }
    at.hear(DlpPiece{2, 4, {2, 3}});
    CHECK(at.host.heard_kinds() == "DlpReady");
    // From here on the guest is ready, and a new start, a goodbye and the closing of the room no
    // longer change that.
    at.hear(DlpBegin{counting_bytes(12, 1)});
    at.hear(DlpStart{});
    at.hear(DlpLeave{});
    at.room.close();
    dlp_guest_poll(at.guest, at.now);

    const auto* ready = at.state<dlp_state::Ready>();
    REQUIRE(ready);
    CHECK(ready->child == counting_bytes(4));
    // Nine bytes of the passphrase fit, 1 to 9, followed by a zero; 10, 11 and 12 are cut off.
    CHECK(std::ranges::equal(ready->launch_parameter, from_hex("024D4B000001 010203040506070809 00")));
}

TEST_CASE("how a guest's session ends") {
    Guest at(true);
    at.hear(DlpStart{});
    CHECK_FALSE(std::get<DlpNeed>(at.host.heard().at(0)).needs);
    // Polls first, because a dropped host or a closed room sends no message. The session must have
    // stopped, or there is no reason to read.
    const auto reason = [&] {
        dlp_guest_poll(at.guest, at.now);
        return at.state<dlp_state::Stopped>()->reason;
    };
    // What the host hears when the guest leaves at the end. Only a session that is still going on
    // says goodbye.
    std::string goodbye;
    SUBCASE("with its own copy") {
        at.hear(DlpBegin{});
        // The guest is ready without a download, and an empty child means that its own copy is to
        // be started.
        CHECK_FALSE(at.state<dlp_state::Ready>()->child);
    }
    SUBCASE("refused") {
        at.hear(DlpRefused{});
        CHECK(reason() == "the host turned this console away");
    }
    SUBCASE("sent away") {
        at.hear(DlpLeave{});
        CHECK(reason() == "the host ended the session");
    }
    SUBCASE("the host is killed, though its offer is still shown") {
        at.room.drop(at.host.mac);
        CHECK(reason() == "the host ended the session");
        dlp_guest_join(at.guest, at.host.mac, {}, true);
        CHECK(reason() == "the host ended the session");
    }
    SUBCASE("the room closes") {
        at.room.close();
        CHECK(reason() == "the room closed");
    }
    SUBCASE("the player leaves") {
        goodbye = "DlpLeave";
    }
    dlp_guest_leave(at.guest);
    CHECK(at.host.heard_kinds() == goodbye);
}
