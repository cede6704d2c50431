// The chat over a game, worked with the mouse and the keyboard.
#include <doctest/doctest.h>

#include "support/clicking.h"

using namespace frontend;
using namespace std::chrono_literals;
using platform::Key;

namespace {

// The nickname is set before the first frame, and the check before `boot` shows that the chat's
// button is not drawn while no game runs.
struct Chatting : Clicking {
    Chatting() {
        app.chat.identity.nickname = "Ada";
        settle();
        CHECK_FALSE(shows("   Chat [F7]"));
        boot("marks");
        settle();
    }

    // A message is stamped with the fixture's `now` and counted as unread by hand, inside `with`,
    // as the state is shared; `settle` then draws it.
    void arrive(const std::string& text) {
        app.chat.shared->with([&](ChatShared& chat) {
            chat.history.push_back({"12:00", "YRB", "Bob", text, now});
            ++chat.unread;
        });
        settle();
    }

    void set_status(ChatStatus status) {
        app.chat.shared->with([&](ChatShared& chat) { chat.status = status; });
        settle();
    }
};

} // namespace

TEST_CASE_FIXTURE(Chatting,
                  "the four newest messages stand over the game for a while, and wait in the panel") {
    for (const char* text : {"one", "two", "three", "four", "five"}) arrive(text);
    CHECK((!shows("one") && shows("two") && shows("five")));
    CHECK(find("two")->box.y < find("five")->box.y);
    // Both clocks move together, as messages are stamped with `now`; seven seconds on, the newest
    // one has left the game.
    app.pacing.frame_clock = now += 7s;
    settle();
    CHECK_FALSE(shows("five"));

    // Tab goes down and is not let go, so the check after the click shows that opening the panel
    // releases turbo.
    send(platform::KeyEvent{Key::Tab, true});
    click("   Chat [F7]  (+5)");
    CHECK_FALSE(app.held.turbo_key);
    CHECK((shows("one") && shows("five")));
    for (int i = 0; i < 20; ++i) arrive(fmt::format("more {}", i));
    const gui::Element last = *find("more 19");
    // With twenty more the list overflows, and the last one's lower edge has to stay inside the
    // view.
    CHECK(last.box.y + last.box.height <= last.view.y + last.view.height);
    click("✕");
    CHECK(shows("   Chat [F7]"));
}

TEST_CASE_FIXTURE(Chatting, "the panel's field has the keyboard, and keeps its text until that is sent") {
    press(Key::F7);
    type("  bon");
    press(Key::Escape);
    CHECK_FALSE((app.chat.chat_open || app.ui.menu_open || app.window.gui->wants_keyboard()));
    press(Key::F7);
    type("jour ");
    press(Key::Enter);
    // The two halves make "  bonjour ", and the blanks at both ends are cut off on sending.
    CHECK(app.chat.outgoing.poll().value_or("") == "bonjour");

    std::string long_text;
    for (int i = 0; i < 300; ++i) long_text += "é";
    type(long_text);
    click("ENVOYER");
    // Each é takes two bytes, so 300 of them are cut to 180 characters, or 360 bytes, and none is
    // split.
    CHECK(app.chat.outgoing.poll().value_or("") == long_text.substr(0, 2 * 180));
    type("  ");
    CHECK(value_of("Message") == "  ");
    press(Key::Enter);
    CHECK(value_of("Message") == "");
    CHECK_FALSE(app.chat.outgoing.poll());

    press(Key::F7);
    app.chat.input_line = "  a\n  b\t ";
    press(Key::F7);
    click("ENVOYER");
    // The line break turns into a blank, which with the two after it makes three between the
    // letters; the tab goes with the end.
    CHECK(app.chat.outgoing.poll().value_or("") == "a   b");
}

TEST_CASE_FIXTURE(Chatting, "a message that comes up does not take the rest of a sentence") {
    press(Key::F7);
    type("bon");
    app.ui.message = "The room closed.";
    settle();
    type("jour");
    CHECK(value_of("Message") == "bonjour");
    click("OK");
    CHECK_FALSE(app.ui.message);
}

TEST_CASE(
    "in a small window the menu's end can be scrolled clear of the pill, and it opens at its top again") {
    Clicking user({400, 480});
    user.boot("marks");
    user.press(Key::Escape);
    const f32 top = user.find("Resume")->box.y;
    user.point_at("Quit");
    user.turn_wheel(-10);
    user.settle();
    const display::ScreenRect last = user.find("Quit")->box;
    CHECK(last.y + last.height < user.find("   Chat [F7]")->box.y);
    // Closing and opening the menu has to undo the scrolling, which is why `top` was taken before
    // the wheel turned.
    user.press(Key::Escape);
    user.press(Key::Escape);
    CHECK(user.find("Resume")->box.y == top);
}

TEST_CASE_FIXTURE(Chatting, "an empty panel says how the relay is") {
    press(Key::F7);
    CHECK((shows("● Connexion...") && shows("Aucun message pour le moment. Dis bonjour !")));
    set_status(ChatStatus::Online);
    CHECK(shows("● 1 en ligne"));
    set_status(ChatStatus::Outdated);
    CHECK(shows("● Relais à mettre à jour"));
    set_status(ChatStatus::Offline);
    CHECK(shows("Serveur relais injoignable — reconnexion automatique en cours..."));
}
