// The Multiplayer window, worked with mouse and keys.
#include <doctest/doctest.h>

#include "base/files.h"
#include "core/room/client.h"
#include "support/clicking.h"
#include "support/room_scene.h"

using namespace frontend;

TEST_CASE("the forms edit the settings, and the password is no setting") {
    Clicking user;
    user.stage();
    user.click("Multiplayer");
    // Twelve characters are typed and the first ten are kept. The two accented letters take two
    // bytes each in UTF-8, so the limit does not count bytes.
    user.fill_in("Nickname", "\u00C9l\u00E9onore 123");
    user.fill_in("Name", "Den");
    // Blanks alone are no address, so Join stays grey.
    user.fill_in("Address", "  ");
    CHECK_FALSE(user.is_enabled("Join"));
    user.fill_in("Address", "h");
    user.drag("Port", 40);
    CHECK(user.app.settings.room_port > 24873);
    user.fill_in("Port", "80");
    user.press(platform::Key::Enter);
    const Settings& settings = user.app.settings;
    CHECK(settings.nickname == "\u00C9l\u00E9onore 1");
    CHECK((settings.room_name == "Den" && settings.room_address == "h" && settings.room_port == 1024));
    CHECK(std::holds_alternative<ui_command::ApplySettings>(user.take_commands().at(0)));

    user.fill_in("Password", "secret");
    CHECK(user.app.ui.room_password == "secret");
    // Empties the queue, so that the next JoinRoom can come from nothing but the Enter in the
    // password field.
    user.take_commands();
    user.press(platform::Key::Enter);
    CHECK(user.take_command<ui_command::JoinRoom>());
    user.click("Join");
    CHECK(user.take_command<ui_command::JoinRoom>());
    user.click("Open");
    CHECK(user.take_command<ui_command::OpenRoom>());

    user.stage([](UiFrame& frame) { frame.joining_room = true; });
    CHECK_FALSE((user.is_enabled("Join") || user.is_enabled("Open")));
    user.click({"Close", "Multiplayer"});
    // The empty text means that no control of the window was left out by the steps above. Close
    // counts too, hence the click before.
    CHECK(user.untouched("Multiplayer") == "");
}

TEST_CASE("in a room: its members, the offers, and a download") {
    Clicking user;
    RoomView room = made_up_room();
    // The room is captured by reference, so the changes further down reach the window with the
    // next frames, which settle() runs.
    user.stage([&](UiFrame& frame) { frame.room_view = room; });
    user.click("Multiplayer");
    for (const char* text : {"In the room Ada's room", "Ada", "Bo, playing Markers", "from Bo, 1 of 7 joined",
                             "The host's game takes no more guests."})
        CHECK(user.shows(text));
    CHECK_FALSE(user.is_enabled({"Join", "Multiplayer", 1}));
    // The number tells controls of the same name apart. Here it is also the row that the command
    // carries.
    user.click({"Join", "Multiplayer", 2});
    CHECK(user.take_command<ui_command::JoinDownloadPlay>()->row == 2);

    // Without a hosted port the user is a guest, who leaves the room. The host in the next test
    // closes it.
    room.hosted_port.reset();
    room.download_play = DownloadView{"Downloading the game.", 0.5f};
    user.settle();
    user.click("Leave");
    CHECK(user.take_command<ui_command::LeaveDownloadPlay>());
    user.click("Leave the room");
    CHECK(user.take_command<ui_command::LeaveRoom>());
}

TEST_CASE("a room is opened, visited and closed, and outlasts its window") {
    Clicking user;
    // Port 0 lets the system pick a free one, so a port already in use cannot fail the test. The
    // real number is read from the room view below.
    user.app.settings.room_port = 0;
    user.click("Multiplayer");
    user.fill_in("Password", "secret");
    user.fill_in("Name", " Den ");
    user.click("Open");
    user.wait_until([&] { return user.shows("In the room Den"); });
    user.click({"Close", "Multiplayer"});

    const u16 port = room_view(user.app.multiplayer, user.app.library)->hosted_port.value();
    const auto visitor = *core::room_connect(fmt::format("127.0.0.1:{}", port), "Bo", "secret");
    room_set_playing(*visitor, "Markers");
    user.click("Multiplayer");
    user.wait_until([&] { return user.shows("Bo, playing Markers"); });
    user.click("Close the room");
    user.wait_until([&] { return !visitor->client->connected; });
    // The host closed the room himself, so he is back at the forms and gets no message.
    CHECK((user.shows("Join a room") && !user.app.ui.message));

    const std::string saved = user.saved_settings();
    CHECK(saved.find("Den") != saved.npos);
    CHECK(saved.find("secret") == saved.npos);
    CHECK_FALSE(user.log.has("secret"));
}
