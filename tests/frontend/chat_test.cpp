// The chat's client, against a relay whose every line the test writes.
#include <doctest/doctest.h>

#include "base/bytes.h"
#include "base/socket.h"
#include "frontend/chat/client.h"
#include "support/eventually.h"

using namespace frontend;
using namespace std::chrono_literals;

namespace {

/// Nothing times out, and a new attempt follows at once.
constexpr ChatTimes hurried{1min, 1h, 1h, 1h, 0s, 0s, 0s};

struct Relay {
    explicit Relay(ChatTimes times = hurried) {
        // The client runs on its own thread and shares just `shared` and `outbox` with the test.
        // The thread starts in the body, when all members it uses exist.
        client = std::jthread([this, times](std::stop_token stop) {
            chat_overlay_client({fmt::format("127.0.0.1:{}", listener.port()), "Ada", "YRB"}, shared, outbox,
                                stop, times);
        });
        take_call();
    }

    // Replaces the socket by that of the client's next call, and checks that it begins by
    // subscribing.
    void take_call() {
        socket = *listener.accept(base::deadline_in(1min));
        REQUIRE(hear() == "CHAT_SUB Ada YRB");
    }

    // Reads byte by byte, so that nothing after the line's end is taken from the next call. A
    // closed connection ends the line early.
    std::string hear() const {
        std::string line;
        for (u8 byte = 0; socket->receive_all({&byte, 1}, base::deadline_in(1min)) && byte != '\n';)
            line += byte;
        return line;
    }

    void say(const std::string& lines) const {
        REQUIRE(socket->send_all(base::bytes_of(lines), base::deadline_in(1min)));
    }

    ChatShared seen() const {
        return shared.with([](const ChatShared& chat) { return chat; });
    }

    /// What the client shows once it has taken all of the lines.
    ChatShared after(const std::string& lines) {
        // The client takes lines in order, so once it shows this count it has dealt with all lines
        // before it. The mark rises with each call and cannot be mistaken for an older one.
        say(fmt::format("{}USERS {}\n", lines, ++mark));
        REQUIRE(eventually([&] { return seen().users == mark; }));
        return seen();
    }

    // Port 0 lets the system choose a free port, which the client is then told.
    base::Listener listener = *base::Listener::open("127.0.0.1:0");
    std::optional<base::Socket> socket;
    u64 mark = 1000;
    base::Guarded<ChatShared> shared;
    base::Channel<std::string> outbox;
    // Declared last, so it is stopped and joined before the members that its thread uses are
    // destroyed.
    std::jthread client;
};

} // namespace

TEST_CASE("the relay's first line decides the status") {
    // A count that cannot be read still means online, with one user. The last answer has no line
    // end and is too long to wait for one.
    const std::tuple<std::string, ChatStatus, u64> answers[] = {
        {"OK 7\r\n", ChatStatus::Online, 7},
        {"OK  +3\n", ChatStatus::Online, 3},
        {"OK many\n", ChatStatus::Online, 1},
        {"OK \n", ChatStatus::Offline, 0},
        {"ERR UNKNOWN_CMD!\n", ChatStatus::Outdated, 0},
        {std::string(2049, 'x'), ChatStatus::Offline, 0}};
    for (const auto& [answer, status, users] : answers) {
        // The client's end must cut these pauses short.
        const Relay relay({1h, 1h, 1h, 1h, 1h, 1h, 1h});
        CHECK(relay.seen().status == ChatStatus::Connecting);
        relay.say(answer);
        REQUIRE(eventually([&] { return relay.seen().status != ChatStatus::Connecting; }));
        CHECK(relay.seen().status == status);
        CHECK(relay.seen().users == users);
    }
}

TEST_CASE("the history is old and read, and only other people's live messages are unread") {
    Relay relay;
    std::string history = "OK 2\n";
    for (int i = 0; i < 100; ++i) history += fmt::format("MSG 11:00 YRB Bob {}\n", i);
    // Nothing of the history is shown until its end is announced.
    CHECK(relay.after(history).history.empty());
    ChatShared seen = relay.after("HIST_END\n");
    // Of 100 messages the newest 80 are kept, 20 to 99.
    REQUIRE(seen.history.size() == 80);
    CHECK(seen.history.front().text == "20");
    // Dated back, so that old messages don't look as if they had just come.
    CHECK(seen.history.back().received <= std::chrono::steady_clock::now() - 30s);
    CHECK(seen.unread == 0);

    // Just two of these lines are messages to show; the empty, unknown and overlong ones are
    // passed over. The literal is split before the final b, which would otherwise be read as part
    // of the hexadecimal escape.
    seen =
        relay.after("MSG 12:00 ABC Ana hello  there\r\nMSG 12:00 ABC Ana \nHIST_END\nUSERS x\nPONG\nWHAT\n" +
                    std::string(20'000, 'x') +
                    "\nMSG   aDA a\x1B\xFF"
                    "b\n");
    REQUIRE(seen.history.size() == 80);
    const ChatMessage &other = seen.history[78], &own = seen.history[79];
    // The two new messages pushed out 20 and 21.
    CHECK(seen.history.front().text == "22");
    CHECK(fmt::format("{}|{}|{}|{}", other.time, other.game, other.nick, other.text) ==
          "12:00|ABC|Ana|hello  there");
    // The control character and the invalid byte are each replaced. The message counts as the
    // user's own although its nick is written in another case.
    CHECK(own.text == "a\uFFFD\uFFFDb");
    CHECK((own.mine && !other.mine));
    CHECK(seen.unread == 1);
}

TEST_CASE("the client comes back by itself, and never sends what was typed while it was away") {
    ChatTimes times = hurried;
    // No time is left for history, so "first" is shown although HIST_END is not sent.
    times.history = 0s;
    Relay relay(times);
    relay.after("OK 1\nMSG 1 A Bob first\n");
    relay.outbox.send("salut à tous");
    CHECK(relay.hear() == "SAY salut à tous");

    relay.socket.reset();
    relay.take_call();
    // The user count is cleared with the connection, but the messages stay to be read.
    CHECK(relay.seen().users == 0);
    CHECK(relay.seen().history.size() == 1);
    relay.say("UNKNOWN_CMD\n");
    relay.take_call();
    CHECK(relay.seen().status == ChatStatus::Outdated);

    // Written before the relay has said OK, so it must be dropped. As the next line heard is "in
    // time", it was not merely delayed.
    relay.outbox.send("too early");
    relay.after("OK 1\n");
    relay.outbox.send("in time");
    CHECK(relay.hear() == "SAY in time");
    // A new OK starts the history afresh.
    CHECK(relay.seen().history.empty());
}

TEST_CASE("a relay that stays silent is pinged, and then given up") {
    ChatTimes times = hurried;
    times.ping_interval = 10ms;
    times.max_silence = 200ms;
    Relay relay(times);
    relay.say("OK 1\n");
    CHECK(relay.hear() == "PING");
    // The pings got no answer, so the client must hang up and call again.
    relay.take_call();
}
