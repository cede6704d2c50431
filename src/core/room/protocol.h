// What a room and its members say to each other over TCP. Other people's copies of the program speak it, so
// it is fixed to the byte: a frame is a 32-bit length and one message in the compact encoding, in which the
// order of the kinds and of their fields is that of the declarations below.
//
// A member says `Hello` and hears `Welcome` or `Refused`. From then on it sends `Playing` and `Send`, and
// hears `Members` after every change and a `Packet` for every `Send` that is meant for it.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "base/socket.h"
#include "core/room/address.h"

namespace core {

/// Raise it with every new kind or field.
inline constexpr u32 room_protocol_version = 1;
inline constexpr size_t max_frame_body = 0x10000;
/// What is left of a frame's body after the longest head of a `Send` or `Packet`.
inline constexpr size_t max_room_payload = max_frame_body - 10;
/// How long a whole `Hello` may take, and the answer to it.
inline constexpr std::chrono::seconds greeting_time{5};

struct Member {
    std::string nickname;
    MacAddress mac{};
    /// Empty when no game runs.
    std::string playing;

    bool operator==(const Member&) const = default;
};

namespace to_room {
struct Hello {
    u32 version = room_protocol_version;
    std::string nickname, password;
};
struct Playing {
    std::string text;
};
struct Send {
    MacAddress to{};
    std::vector<u8> payload;
};
} // namespace to_room

namespace from_room {
struct Welcome {
    /// The newcomer's address.
    MacAddress mac{};
    /// The room's name.
    std::string text;
};
struct Refused {
    std::string reason;
};
/// The reason that a player can mend without anybody's help.
inline constexpr std::string_view nickname_taken = "someone in the room has that nickname";
struct Members {
    std::vector<Member> members;
};
struct Packet {
    MacAddress from{};
    std::vector<u8> payload;
};
} // namespace from_room

using MemberMessage = std::variant<to_room::Hello, to_room::Playing, to_room::Send>;
using RoomMessage =
    std::variant<from_room::Welcome, from_room::Refused, from_room::Members, from_room::Packet>;

/// Payloads that begin with these are beacons and a game's own data. Either is worth nothing once it is late,
/// since the next one follows soon. All else must arrive.
inline constexpr u8 beacon_kind = 0, data_kind = 6;

inline bool is_momentary(std::span<const u8> payload) {
    return !payload.empty() && (payload.front() == beacon_kind || payload.front() == data_kind);
}

/// Length and body. All who are sent the same message share its bytes.
using RoomFrame = std::shared_ptr<const std::vector<u8>>;

/// These fail for a message that no reader would accept.
base::Result<RoomFrame> make_frame(const MemberMessage& message);
base::Result<RoomFrame> make_frame(const RoomMessage& message);

/// A frame's body. Bytes after the message are ignored.
base::Result<MemberMessage> decode_member_message(std::span<const u8> body);
base::Result<RoomMessage> decode_room_message(std::span<const u8> body);

/// After a failure the connection is of no more use.
base::Result<MemberMessage> read_member_message(const base::Socket& socket, base::Deadline deadline);
base::Result<RoomMessage> read_room_message(const base::Socket& socket, base::Deadline deadline);

/// For both ends: a peer whose computer has fallen silent is given up after half a minute.
void watch_connection(const base::Socket& socket);

/// At most `size` bytes of the text, and only whole characters.
std::string cut_text(std::string_view text, size_t size);

/// A peer's text as one line of moderate length, for the log or a window.
std::string printable(std::string_view text, size_t max_shown_bytes = 256);

} // namespace core
