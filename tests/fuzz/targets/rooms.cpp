// All that a stranger sends to an open room, in which a member must go on undisturbed; and the same bytes as
// all that a room says to a member.
// Watches: core/room/*.cpp base/compact.cpp base/text.cpp
#include "core/room/server.h"
#include "fuzz/target.h"

using namespace core;
using namespace std::chrono_literals;

namespace {

// Opens a connection to a port on this machine and waits at most a minute for it. Both halves of
// the target use it: in one, the input goes to a real room as a stranger's bytes while a lasting
// member looks on; in the other, a listener plays the room and the input is what it says to a
// member. The room and its member live through all inputs, so each stranger must leave them in
// working order.
base::Socket call(u16 port) {
    const auto addresses = *base::resolve_address(fmt::format("127.0.0.1:{}", port));
    return *base::Socket::connect(addresses, base::deadline_in(1min));
}

template <class Message> std::vector<u8> frames(std::initializer_list<Message> messages) {
    std::vector<u8> bytes;
    for (const Message& message : messages) {
        const RoomFrame frame = *make_frame(message);
        bytes.insert(bytes.end(), frame->begin(), frame->end());
    }
    return bytes;
}

struct Rooms : FuzzTarget {
    // The member joins once, before the first input; its one message is answered by one, which
    // must be readable.
    Rooms() {
        say(to_room::Hello{.nickname = "Ada", .password = "word"});
        promised(read_room_message(member, base::deadline_in(1min)).ok(), "the member is welcome");
    }

    Seeds seeds() override {
        // Eve gives the room's own password, so this seed can get past the greeting.
        return {frames<MemberMessage>({to_room::Hello{.nickname = "Eve", .password = "word"},
                                       to_room::Playing{"é"}, to_room::Send{broadcast_mac, {1, 2}}}),
                frames<RoomMessage>({from_room::Welcome{{2}, "Room"},
                                     from_room::Members{{{"Eve", {2}, "A game"}}},
                                     from_room::Packet{{3}, {1, 2}}, from_room::Refused{"no"}})};
    }

    void feed(Input input) override {
        hear_as_room(input);
        hear_as_member(input);
    }

    void say(const MemberMessage& message) const {
        promised(member.send_all(**make_frame(message), base::deadline_in(1min)).ok(), "the member stays");
    }

    void hear_as_room(Input input) {
        // This ends whatever frame is under way, and begins one that is too long, so the room hangs up.
        const base::Socket stranger = call(room->port());
        const std::vector<u8> last_straw(max_frame_body + 8, 0xFF);
        // Failures to send are ignored, since the room may hang up before all the bytes are out.
        for (const Input bytes : {input, Input(last_straw)})
            (void)stranger.send_all(bytes, base::deadline_in(1min));
        // Takes in whatever the room still sends until a read fails, as it does once the room has
        // hung up.
        while (read_room_message(stranger, base::deadline_in(1min))) {
        }

        // The count only goes up, so an older list of members can't be mistaken for the answer to
        // this message.
        const std::string mark = fmt::to_string(++strangers);
        say(to_room::Playing{mark});
        for (;;) {
            const auto heard = read_room_message(member, base::deadline_in(1min));
            promised(heard.ok(), "all that the room passes on can be read");
            const auto* list = std::get_if<from_room::Members>(&*heard);
            // Messages caused by the stranger may arrive first and are skipped. The member is
            // looked for in place 0, as the first to have joined.
            if (list && list->members.at(0).playing == mark) return;
        }
    }

    void hear_as_member(Input input) const {
        // The connection is made before it is accepted, which works on one thread because the
        // listening socket queues it. The accepted end is a temporary that closes after sending,
        // so the reading below comes to an end.
        const base::Socket socket = call(listener.port());
        (void)listener.accept(base::deadline_in(1min))->send_all(input, base::deadline_in(1min));
        while (succeeded(read_room_message(socket, base::deadline_in(1min)))) {
        }
    }

    // Port 0 lets the system choose a free one, which member then asks for; the room must
    // therefore be declared first.
    std::unique_ptr<Room> room = *room_open(0, {.password = "word", .interface_address = "127.0.0.1"});
    base::Socket member = call(room->port());
    u64 strangers = 0;
    base::Listener listener = *base::Listener::open("127.0.0.1:0");
};

const Listed<Rooms> listed("rooms");

} // namespace
