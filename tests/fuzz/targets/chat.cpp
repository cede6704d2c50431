// All that a relay says in one connection, through the real client and on to the panel.
// Watches: frontend/chat/*.cpp frontend/ui/windows/chat.cpp frontend/gui/@(text|fonts).cpp
// Watches: core/room/protocol.cpp base/text.cpp
#include "base/socket.h"
#include "frontend/chat/client.h"
#include "fuzz/target.h"
#include "support/clicking.h"

using namespace frontend;
using namespace std::chrono_literals;

namespace {

/// Nothing times out, and a new attempt follows at once.
constexpr ChatTimes hurried{1h, 1h, 1h, 1h, 0s, 0s, 0s};

struct Chat : FuzzTarget {
    Chat() {
        user.stage([](UiFrame& frame) { frame.running.emplace(); });
        chat.identity = {fmt::format("127.0.0.1:{}", listener.port()), "Ada", "YRB"};
        client = std::jthread([this](std::stop_token stop) {
            chat_overlay_client(chat.identity, *chat.shared, chat.outgoing, stop, hurried);
        });
        take_call();
    }

    Seeds seeds() override {
        return seeds_of_texts({"OK 2\nMSG 12:00 YRB Bob salut à tous\nHIST_END\nUSERS 3\nPONG\n"
                               "MSG 12:01 YRB ada 日本語 ## %s \xFF\x07 🙂\r\nMSG a b c d\n",
                               "ERR UNKNOWN_CMD\n"});
    }

    void feed(Input input) override {
        chat.shared->with([](ChatShared& shared) { shared = {}; });
        (void)socket->send_all(input, base::deadline_in(1min));
        // When the client calls again, it has taken all of the input.
        take_call();

        const ChatShared seen = chat.shared->with([](const ChatShared& shared) { return shared; });
        promised(seen.history.size() <= max_chat_history, "the history is bounded");
        for (const ChatMessage& message : seen.history)
            for (const std::string& text : {message.time, message.game, message.nick, message.text})
                promised(is_one_clean_line(text), "a message is plain text");
        // The panel's time stands still, while the client's is the computer's.
        user.now = std::chrono::steady_clock::now();
        for (const bool open : {false, true}) {
            chat.chat_open = open;
            user.move_mouse(0, 0);
        }
    }

    void take_call() {
        socket.reset();
        socket = *listener.accept(base::deadline_in(1min));
        for (u8 byte = 0; byte != '\n';)
            promised(socket->receive_all({&byte, 1}, base::deadline_in(1min)).ok(), "the client subscribes");
    }

    Clicking user;
    ChatOverlay& chat = user.app.chat;
    base::Listener listener = *base::Listener::open("127.0.0.1:0");
    std::optional<base::Socket> socket;
    std::jthread client;
};

const Listed<Chat> listed("chat");

} // namespace
