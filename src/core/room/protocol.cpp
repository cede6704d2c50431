/*
 * Turns the messages of a room into frames and back. `frame_of` encodes a message behind an empty
 * header and then fills in the length; `read_body` goes the other way, taking the header, checking
 * the length and then reading the body, which is decoded by its tag. The `fields` functions serve
 * both directions, so what is written and what is read cannot drift apart. The helpers at the end
 * deal with dead connections and with text that came from a peer.
 */
#include "core/room/protocol.h"

#include "base/compact.h"
#include "base/text.h"

namespace core {

// Each list names every member first, so that a new one does not compile until it is sent.
template <class A, Like<Member> T> void fields(A& a, T& member) {
    auto& [nickname, mac, playing] = member;
    a.text(nickname);
    a.raw(mac);
    a.text(playing);
}

// clang-format off
namespace to_room {
template <class A, Like<Hello> T>   void fields(A& a, T& t) { auto& [version, name, password] = t; a.u32(version); a.text(name); a.text(password); }
template <class A, Like<Playing> T> void fields(A& a, T& t) { auto& [text] = t; a.text(text); }
template <class A, Like<Send> T>    void fields(A& a, T& t) { auto& [to, payload] = t; a.raw(to); a.bytes(payload); }
} // namespace to_room

namespace from_room {
template <class A, Like<Welcome> T> void fields(A& a, T& t) { auto& [mac, text] = t; a.raw(mac); a.text(text); }
template <class A, Like<Refused> T> void fields(A& a, T& t) { auto& [reason] = t; a.text(reason); }
template <class A, Like<Members> T> void fields(A& a, T& t) { auto& [members] = t; a.seq(members); }
template <class A, Like<Packet> T>  void fields(A& a, T& t) { auto& [from, payload] = t; a.raw(from); a.bytes(payload); }
} // namespace from_room
// clang-format on

namespace {

using FrameHeader = std::array<u8, sizeof(u32)>;

static_assert(room_protocol_version == 1 && std::variant_size_v<MemberMessage> == 3 &&
                  std::variant_size_v<RoomMessage> == 4,
              "with a new kind of message, raise the version, and both here");

base::Error too_large() {
    return base::fail("a message too large for a room");
}

base::Result<RoomFrame> frame_of(const auto& message) {
    base::CompactWriter writer;
    // Keeps room for the length, which is known only when the message is encoded.
    writer.raw(FrameHeader{});
    writer.tag(message);
    auto bytes = writer.finish();
    TRY(bytes);
    // The length leaves out its own 4 bytes: a frame of 16 bytes says 12.
    const size_t body_size = bytes->size() - sizeof(FrameHeader);
    if (body_size > max_frame_body) return too_large();
    base::store(bytes->data(), static_cast<u32>(body_size));
    return std::make_shared<const std::vector<u8>>(std::move(*bytes));
}

base::Result<void> receive(const base::Socket& socket, std::span<u8> buffer, base::Deadline deadline) {
    if (const auto received = socket.receive_all(buffer, deadline); !received)
        return base::Error{received.error().message};
    return {};
}

// The deadline is a point in time that both reads share, so a late header leaves less time for the
// body.
base::Result<std::vector<u8>> read_body(const base::Socket& socket, base::Deadline deadline) {
    FrameHeader header;
    TRY(receive(socket, header, deadline));
    const u32 size = base::load<u32>(header.data());
    // Comes before the allocation, so that a peer's number can claim no more than 64 KiB.
    if (size > max_frame_body) return too_large();
    std::vector<u8> body(size);
    TRY(receive(socket, body, deadline));
    return body;
}

} // namespace

base::Result<RoomFrame> make_frame(const MemberMessage& message) {
    return frame_of(message);
}

base::Result<RoomFrame> make_frame(const RoomMessage& message) {
    return frame_of(message);
}

base::Result<MemberMessage> decode_member_message(std::span<const u8> body) {
    return base::decode_compact<MemberMessage>(body, base::as::tag);
}

base::Result<RoomMessage> decode_room_message(std::span<const u8> body) {
    return base::decode_compact<RoomMessage>(body, base::as::tag);
}

base::Result<MemberMessage> read_member_message(const base::Socket& socket, base::Deadline deadline) {
    const auto body = read_body(socket, deadline);
    TRY(body);
    return decode_member_message(*body);
}

base::Result<RoomMessage> read_room_message(const base::Socket& socket, base::Deadline deadline) {
    const auto body = read_body(socket, deadline);
    TRY(body);
    return decode_room_message(*body);
}

// A peer that stays silent for 10 s is probed 4 times, 5 s apart: 10 + 4 * 5 = 30 s.
void watch_connection(const base::Socket& socket) {
    using namespace std::chrono_literals;
    // A wireless line may be dead for 15 s. TCP doubles the time between its tries, so the one that gets
    // through may come as much later again.
    socket.keep_alive(10s, 5s, 4);
}

// Steps back from the cut until the first byte left out begins a character. Of 61 E2 82 AC, cut to
// 3 bytes, AC and 82 are continuations, so the size falls to 1 and only 61 stays. A text that fits
// is returned whole.
std::string cut_text(std::string_view text, size_t size) {
    const auto continues_character = [](char byte) { return (byte & 0xC0) == 0x80; };
    while (size > 0 && size < text.size() && continues_character(text[size])) --size;
    return std::string(text.substr(0, size));
}

std::string printable(std::string_view text, size_t max_shown_bytes) {
    std::u32string characters = base::to_code_points(cut_text(text, max_shown_bytes));
    for (char32_t& character : characters) {
        // Line breaks count too, so a nickname cannot start a line of its own in the log.
        const bool is_control = character < 0x20 || (character >= 0x7F && character < 0xA0);
        if (is_control) character = base::replacement_character;
    }
    return base::to_utf8(characters);
}

} // namespace core
