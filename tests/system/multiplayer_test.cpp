// The front end in a room: opening, joining and losing it, and getting a game by Download Play.
#include <doctest/doctest.h>

#include "base/bytes.h"
#include "base/files.h"
#include "core/boot.h"
#include "core/room/server.h"
#include "frontend/boot/boot.h"
#include "frontend/multiplayer/download_play.h"
#include "frontend/multiplayer/rooms.h"
#include "frontend/multiplayer/view.h"
#include "frontend/ui/commands.h"
#include "support/eventually.h"
#include "support/fake_room.h"
#include "support/playing.h"
#include "support/titles.h"

using namespace core;
using namespace frontend;

namespace {

/// Somebody else's room, with that somebody in it.
struct Visiting : Playing {
    // The room and the other member are already there, since member initializers run before this
    // body. The tests may rely on two members being present once it is done.
    Visiting() {
        app.data_dir = folder.path;
        // The spaces around the address are on purpose: joining has to work in spite of them.
        app.settings.room_address = fmt::format(" 127.0.0.1:{} ", room->port());
        run_ui_command(app, ui_command::JoinRoom{});
        // Waits for both sides, because the app and the other member learn of the newcomer at
        // different times. view() is empty until the app is in the room, so it is asked first.
        run_until([&] { return view() && view()->members.size() == 2 && room_members(*other).size() == 2; });
    }

    std::optional<RoomView> view() const { return room_view(app.multiplayer, app.library); }
    // Needs a room and the list of offers on show. There is no Download Play view while a title
    // plays, and std::get throws once the view has turned into a DownloadView.
    std::vector<OfferRow> offers() const { return std::get<0>(*view()->download_play); }

    /// The other console, when there is one, runs in step.
    void run_until(const std::function<bool()>& holds) {
        // Each attempt runs one frame of the app and one of the host, so that messages between
        // them can move on while waiting.
        REQUIRE(eventually([&] {
            run_frames(1);
            if (host) run_frame(*host);
            return holds();
        }));
    }

    // Sends to everybody in the room under the name of the other member, so a test can play a host
    // without booting one.
    void say(const WirelessMessage& message) const {
        link_send({other->client}, broadcast_mac, *encode_wireless_message(message));
    }

    /// The title "markers", hosting a network and offering its child.
    void start_host(BootConfig config, std::string_view game = "markers/card.cci") {
        config.recompiled = false;
        host = *boot_console(config, title_file(game));
        // The host console speaks through the other member's connection, which is why its offers
        // carry the name "Bo".
        set_room_link(*host, room_link(*other));
        run_until([&] { return host_said("the radio is on"); });
        // Each button is held for five frames, A before X. The leading :: picks the free function,
        // because the inherited run_frames() drives the app and not the host.
        for (const u32 button : {button::a, button::x}) {
            set_input(*host, {.buttons = button});
            ::run_frames(*host, 5);
        }
        run_until([&] { return !offers().empty(); });
    }
    // Counts whole lines that are equal to the text, not lines that contain it. A count of zero
    // reads as false in run_until().
    size_t host_said(std::string_view line) const {
        const std::string text = printed_text(*host);
        return std::ranges::count(base::split_lines(text), line);
    }

    // Port 0 lets the system choose a free port, which the others then ask the room for. The line
    // break in the name is there to be replaced.
    std::unique_ptr<Room> room = *room_open(0, {.name = "Den\n", .interface_address = "127.0.0.1"});
    // Has to stand after the room, whose port it needs.
    std::unique_ptr<RoomConnection> other =
        *room_connect(fmt::format("127.0.0.1:{}", room->port()), "Bo", "");
    // Declared last and so destroyed first, while the connection that it is linked to still
    // exists.
    OwnedSystem host;
};

} // namespace

TEST_CASE("the room hears what is played, and a title hears that the room is gone") {
    Visiting at;
    CHECK(at.view()->name == "Den\uFFFD");
    REQUIRE(start_game(at.app, title_file("markers/card.cci")));
    // The app joined after Bo, so it is member 1.
    at.run_until([&] { return at.view()->members[1].playing == "Markers" && at.log.has("the radio is on"); });
    CHECK_FALSE(at.view()->download_play);

    at.hooks.added_buttons = button::a;
    at.run_until([&] { return at.log.has("node 1 came, Card"); });
    SUBCASE("the game is stopped") {
        stop_game(at.app);
        at.run_until([&] { return at.view()->members[1].playing.empty(); });
    }
    SUBCASE("the room closes") {
        // Destroys the server under both members. The title must hear of it as the end of its
        // network, and the player by a message.
        at.room.reset();
        at.run_until([&] { return at.log.has("the network ended, reason 4") && !at.view(); });
        CHECK(at.app.ui.message == "The room closed, or the connection to it was lost.");
    }
}

TEST_CASE("two players without a nickname are told what to do") {
    Visiting at;
    // Bo is already in the room under this nickname, so a second join with it has to be turned
    // down.
    at.app.settings.nickname = "Bo";
    run_ui_command(at.app, ui_command::JoinRoom{});
    at.run_until([&] { return at.app.ui.message.has_value(); });
    CHECK(at.app.ui.message->ends_with(
        "Type another nickname at the top of the Multiplayer window, and join again."));
}

TEST_CASE("a room that does not answer holds up the first title but no frame, and the old room stays") {
    Visiting at;
    at.boot("marks");
    // Takes connections but sends no answer, so the attempt to join stays open until the test ends
    // it.
    const base::Listener silent = *base::Listener::open("127.0.0.1:0");
    const ScopedVariable mode("YRB_UDS_MODE", "join");
    const ScopedVariable address("YRB_UDS_ADDR", fmt::format("127.0.0.1:{}", silent.port()));
    enter_room_from_environment(at.app);
    std::optional<base::Socket> accepted = *silent.accept(base::no_deadline);
    at.run_frames(1);
    // A frame of the app has passed, but the title has not begun its first one, as it waits for
    // the outcome of the join.
    CHECK(at.app.game->frame_number == 0);
    // Reading the request first makes sure that the app is already waiting for the answer when the
    // connection is closed.
    REQUIRE(read_member_message(*accepted, base::no_deadline));
    // Closing the connection ends the wait at once, with the read error that the message below
    // quotes.
    accepted.reset();
    at.run_until([&] { return at.app.ui.message.has_value(); });
    CHECK(at.app.ui.message ==
          "Could not join the room, the room did not answer, failed to fill whole buffer.");
    CHECK(at.app.game->frame_number == 1);
    // The failed attempt must not cost the player the room that was joined before.
    CHECK(at.view()->members.size() == 2);
}

TEST_CASE("the environment opens a room with its password") {
    Playing at;
    // Spaces and capitals in the mode and a plus sign before the port are accepted. Port 0 again
    // means a free one, and a blank name falls back to the nickname, giving "Ada's room".
    const ScopedVariable mode("YRB_UDS_MODE", " Host "), port("YRB_UDS_PORT", " +0"),
        name("YRB_UDS_ROOM", " ");
    // A password is taken as it is, with its leading space, so "pw" is refused further down and "
    // pw" gets in.
    const ScopedVariable password("YRB_UDS_PASS", " pw");
    at.app.settings.nickname = "Ada";
    enter_room_from_environment(at.app);
    REQUIRE(eventually([&] {
        at.run_frames(1);
        return at.app.multiplayer.room_client != nullptr;
    }));
    const RoomView view = room_view(at.app.multiplayer, at.app.library).value();
    CHECK(view.name == "Ada's room");
    const std::string address = fmt::format("127.0.0.1:{}", view.hosted_port.value());
    CHECK_FALSE(room_connect(address, "Bo", "pw"));
    CHECK(room_connect(address, "Bo", " pw"));

    // The app's own room holds this port already, so opening another one on it is bound to fail.
    at.app.settings.room_port = *view.hosted_port;
    run_ui_command(at.app, ui_command::OpenRoom{});
    CHECK(at.app.ui.message->starts_with(
        fmt::format("The room could not be opened on port {}, ", *view.hosted_port)));
    run_ui_command(at.app, ui_command::LeaveRoom{});
    // Even the right password is of no use now, since leaving one's own room closes it.
    CHECK_FALSE(room_connect(address, "Cy", " pw"));
}

TEST_CASE("a guest boots the child, which finds its host, also after a reset") {
    Visiting at;
    const std::filesystem::path child = title_file("markers/child.cia");
    const u64 child_id = fs::parse_cia(*base::read_file(child))->title_id;
    // Where a child sent by the host is stored: in "dlp", named after its title id in 16
    // hexadecimal digits. The games folder case points this at the original file instead.
    std::filesystem::path booted = at.folder / "dlp" / fmt::format("{:016X}.cia", child_id);
    SUBCASE("sent by the host") {
        // Another guest on this computer is just storing the child under this name.
        REQUIRE(base::create_folders(std::filesystem::path(booted) += ".new"));
        at.start_host({.dlp_child_file = child});
    }
    SUBCASE("sent by the host of a game without its child") {
        at.start_host({.dlp_child_file = child}, "markers/game.cia");
    }
    SUBCASE("from the games folder") {
        at.start_host({});
        CHECK(at.offers()[0].reason->starts_with("The game to download is encrypted on the card"));
        // The host cannot send its child here, but the library has a program with the same id,
        // which makes the offer one that can be joined.
        at.app.library.download_play_programs = {{booted = child, child_id}};
    }
    const OfferRow offer = at.offers().at(0);
    CHECK((offer.title == "Markers" && offer.host == "Bo" && offer.most == 7 && offer.icon && !offer.reason));

    // There is no second offer. The command must do nothing and must not get in the way of the
    // real one that follows.
    run_ui_command(at.app, ui_command::JoinDownloadPlay{1});
    run_ui_command(at.app, ui_command::JoinDownloadPlay{0});
    CHECK(std::get<DownloadView>(*at.view()->download_play).status == "Asking the host to join.");
    // The child has found its host when the host prints where node 2 stands, so this covers the
    // transfer, the boot and the radio.
    at.run_until([&] { return at.host_said("node 2 stands at 2 2"); });
    CHECK(at.app.game->path == booted);
    CHECK(*base::read_file(booted) == *base::read_file(child));
    // A stranger's program never sees the player's saves and card.
    CHECK(at.system().fs.user_dir == at.folder / (booted == child ? "user" : "dlp/user"));
    // The detour through ".." names the same file by another text, so a plain comparison of paths
    // would miss that it came from a stranger.
    const auto by_another_way = at.folder / "dlp" / ".." / "dlp" / booted.filename();
    CHECK(strangers_user_dir(at.app, by_another_way).has_value() == (booted != child));

    run_ui_command(at.app, ui_command::ResetGame{});
    // One arrival was printed before the reset, so only a second one shows that the child has
    // found its host again.
    at.run_until([&] { return at.host_said("node 2 went") && at.host_said("node 2 came, Child") >= 2; });
}

TEST_CASE("what a host sends is booted only when it is the game that was offered") {
    Visiting at;
    std::vector<u8> sent = *base::read_file(title_file("markers/child.cia"));
    // Read before the subcases change anything, so that most of them can make the offer and the
    // data disagree.
    u64 offered = fs::parse_cia(sent)->title_id;
    SUBCASE("another game") {
        ++offered;
    }
    SUBCASE("a program that goes by another game's id") {
        // Changes a byte of the program inside the archive. The archive's own title id still
        // matches the offer, so checking that alone would not be enough.
        ++std::ranges::search(sent, base::bytes_of(std::string_view("NCCH")))[0x18];
    }
    SUBCASE("an archive that is a card with another game too") {
        constexpr size_t unit = 0x200, magic = 0x100, first_partition = 0x120;
        // Partitions are placed in whole units, so the archive is filled up first. 0x2345 bytes
        // become 0x2400, and the game then starts at unit 0x12.
        sent.resize(align_up(sent.size(), unit));
        const u32 place = static_cast<u32>(sent.size() / unit);
        const std::vector<u8> game = *base::read_file(title_file("packaged/game.cxi"));
        sent.insert(sent.end(), game.begin(), game.end());
        // Writes a card header into the archive, with the appended game as its first partition, so
        // the same bytes can be read as either format.
        std::ranges::copy(std::string_view("NCSD"), &sent[magic]);
        base::store(&sent[first_partition], place);
        base::store(&sent[first_partition + 4], static_cast<u32>(game.size() / unit));
    }
    SUBCASE("no Download Play program") {
        sent = *base::read_file(title_file("packaged/game.cia"));
        // The offer names this very game, so the ids agree and it has to be refused for what it
        // is.
        offered = fs::parse_cia(sent)->title_id;
    }
    SUBCASE("no game") {
        sent.resize(100);
    }
    at.say(wireless::DlpOffer{{.child = offered, .guests = 1, .most = 1}});
    at.run_until([&] { return !at.offers().empty(); });
    // This offer brings no title of its own, so its id is shown in place of one.
    CHECK(at.offers()[0].title == fmt::format("{:016X}", offered));
    CHECK(at.offers()[0].reason == "The host's game takes no more guests.");

    // The reason shown on the row does not stop this command, so the transfer can still be put to
    // the test.
    run_ui_command(at.app, ui_command::JoinDownloadPlay{0});
    at.say(wireless::DlpStart{});
    // Each piece carries its offset and the full size. Data of two and a half pieces goes out as
    // three, the last one half as long, because std::min stops it at the end.
    for (u64 from = 0; from < sent.size(); from += dlp_piece_size)
        at.say(wireless::DlpPiece{
            from,
            sent.size(),
            {&sent[from], sent.data() + std::min<u64>(from + dlp_piece_size, sent.size())}});
    // Sent after the last piece, as it tells the guest to start what it has received.
    at.say(wireless::DlpBegin{});
    at.run_until([&] { return at.app.ui.message.has_value(); });
    CHECK(at.app.ui.message ==
          "Download Play could not start the game, the host sent something that isn't a game.");
    // What was refused must not stay on the disk, not even as an empty folder.
    CHECK_FALSE(base::path_exists(at.folder / "dlp"));
}
