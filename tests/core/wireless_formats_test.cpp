// The bytes that other people's programs rely on. The expected ones were worked out apart from this code.
#include <doctest/doctest.h>

#include "base/sha.h"
#include "core/services/wireless/beacon.h"
#include "support/fake_room.h"

using namespace core;

namespace {

constexpr MacAddress first_member = {0x02, 0x4D, 0x4B, 0, 0, 1};

// The offsets are those of the record that uds_build_beacon reads, among them the node limit at
// 0x1D, the data size at 0x3F and the data from 0x40. Bytes not overwritten here keep the low byte
// of their own offset, so a field copied from the wrong place shows up in the expected beacon.
std::vector<u8> network_record(u8 max_nodes, u8 data_size) {
    std::vector<u8> record = counting_bytes(264);
    const auto put = [&](size_t at, std::string_view hex) { std::ranges::copy(from_hex(hex), &record[at]); };
    put(0x00, "02 4D 4B 00 00 01 0B");
    put(0x0C, "00 1F 32 15");
    put(0x18, "12 34 56 78 01");
    put(0x40, "41 42 43 44");
    record[0x1D] = max_nodes;
    record[0x3F] = data_size;
    return record;
}

} // namespace

// A frame is a 4-byte little-endian length that does not count itself, then a tag and the fields.
// Hello has 1 + 1 + 4 + 1 = 7 bytes. Each direction numbers its own tags: 02 is Send towards the
// room but Members from it.
TEST_CASE("a room's frames") {
    CHECK(**make_frame(to_room::Hello{1, "abc", ""}) == from_hex("07000000 00 01 03 616263 00"));
    CHECK(**make_frame(to_room::Playing{"a"}) == from_hex("03000000 01 01 61"));
    CHECK(**make_frame(to_room::Send{broadcast_mac, {0xAA}}) == from_hex("09000000 02 FFFFFFFFFFFF 01 AA"));
    CHECK(**make_frame(from_room::Members{}) == from_hex("02000000 02 00"));
    CHECK(**make_frame(from_room::Packet{first_member, {0xAA}}) ==
          from_hex("09000000 03 024D4B000001 01 AA"));

    // The largest body is 65536 bytes. Tag, address and payload length take 1 + 6 + 3 of them,
    // which leaves 65526 for the payload.
    CHECK((*make_frame(to_room::Send{{}, std::vector<u8>(max_room_payload)}))->size() == 4 + 65536);
    CHECK(make_frame(to_room::Send{{}, std::vector<u8>(max_room_payload + 1)}).error().message ==
          "a message too large for a room");

    CHECK(decode_room_message(from_hex("02 00 FF FF")));
    // Among these are an unknown tag, a tag of 2^32 that overflows 32 bits, and a list that claims
    // 0xFFFFFFFF members but holds none.
    for (const char* body : {"", "04", "80 80 80 80 10", "01 01 FF", "02 FF FF FF FF 0F"})
        CHECK_FALSE(decode_room_message(from_hex(body)));
    CHECK_FALSE(decode_member_message(from_hex("03")));
}

TEST_CASE("every wireless message, as bytes and as text") {
    using namespace wireless;
    const struct {
        WirelessMessage message;
        const char *bytes, *text;
    } cases[] = {
        {Beacon{11, {}}, "00 0B 00", "Beacon { channel: 11, frame: [] }"},
        {Join{0x12345678, false, from_hex("70617373"), {0, 1}}, "01 F8ACD19101 00 04 70617373 02 0001",
         "Join { network_id: 305419896, spectator: false, passphrase: [..], node: [0, 1] }"},
        {Welcome{200, {7}, {}}, "02 C801 01 07 00", "Welcome { node_id: 200, network: [7], peers: [] }"},
        {Refused{}, "03", "Refused"},
        {Peers{{{1, first_member, {}}}}, "04 01 01 024D4B000001 00",
         "Peers([Peer { node_id: 1, mac: [2, 77, 75, 0, 0, 1], node: [] }])"},
        {Leave{}, "05", "Leave"},
        {Data{0x1234, 1, 2, 0xFFFF, {0x7F}}, "06 B424 01 02 FFFF03 01 7F",
         "Data { network_id: 4660, channel: 1, from: 2, to: 65535, payload: [127] }"},
        {DlpOffer{{300, {9}, 128, 200, 201, true}}, "07 AC02 01 09 8001 C8 C9 01",
         "DlpOffer(Offer { child: 300, smdh: [9], size: 128, guests: 200, most: 201, sends_child: true })"},
        {DlpJoin{{5}}, "08 01 05", "DlpJoin { node: [5] }"},
        {DlpTaken{2}, "09 02", "DlpTaken { node_id: 2 }"},
        {DlpRefused{}, "0A", "DlpRefused"},
        {DlpStart{}, "0B", "DlpStart"},
        {DlpNeed{true}, "0C 01", "DlpNeed { needs: true }"},
        {DlpPiece{32768, 100000, {0xAA, 0xBB}}, "0D 808002 A08D06 02 AABB",
         "DlpPiece { offset: 32768, total: 100000, data: [170, 187] }"},
        {DlpReady{}, "0E", "DlpReady"},
        {DlpBegin{{1}}, "0F 01 01", "DlpBegin { passphrase: [..] }"},
        {DlpLeave{}, "10", "DlpLeave"},
    };
    // The decoder is fed the expected bytes, not the encoder's output, so a mistake shared by both
    // cannot cancel out. The text form also has to hide passphrases.
    for (const auto& [message, bytes, text] : cases) {
        CHECK(*encode_wireless_message(message) == from_hex(bytes));
        CHECK(wireless_message_text(*decode_wireless_message(from_hex(bytes))) == text);
    }

    CHECK(decode_wireless_message(from_hex("0E FF")));
    // In order: nothing, a tag past the last one, a bool of 2, a node id of 65536, a number cut
    // short, and a length of 0x7FFFFFFF with five bytes behind it.
    for (const char* bytes : {"", "11", "0C 02", "09 808004", "0D 80", "0D 00 00 FFFFFFFF07 0102030405"})
        CHECK_FALSE(decode_wireless_message(from_hex(bytes)));
}

// Node slots go by id and the limit is two, so peer 3 gets none and the second slot stays zero.
TEST_CASE("the beacon of a host that is alone") {
    const std::vector<Peer> peers = {{1, first_member, counting_bytes(40)}, {3, {}, counting_bytes(40)}};
    CHECK(
        uds_build_beacon(network_record(2, 4), peers) ==
        from_hex("00E9A435000000006400310400080000000000000000DD07001F32140A0000DD38001F32151011121314151617"
                 "1234567801021E1F202122232425262728292A48807BD3A83A43D0B283B4A9C75F1AD109C845EC0441424344DD"
                 "52001F3218000000000000000000000000000000000001070605040302010009080B0A0D0C0F0E111013121514"
                 "171619181B1A0001000000000000000000000000000000000000000000000000000000000000"));
}

// The data size of 250 is cut to 200, which the total of 795 bytes depends on. Sixteen nodes need
// 18 + 16 * 30 = 498 bytes, split as 250 and 248 over two elements that each begin with a 4-byte
// header.
TEST_CASE("the longest beacon, and the node list read back from it") {
    std::vector<Peer> peers;
    NodeList expected{};
    for (u8 id = 1; id <= 16; ++id) {
        peers.push_back({id, {}, counting_bytes(40, 7 * id)});
        std::copy_n(peers.back().node.begin(), 28, &expected[40 * (id - 1)]);
        expected[40 * (id - 1) + 32] = id;
    }
    const std::vector<u8> beacon = uds_build_beacon(network_record(16, 250), peers);
    REQUIRE(beacon.size() == 795);
    CHECK(base::digest_text(base::sha256(beacon)) ==
          "a493869360644961c88e9fb1b6d7db83bc61b62579e1355cffaade70549556c8");

    const auto first = std::span(beacon).subspan(287, 254), second = std::span(beacon).last(252);
    // The node count of 200 is more than a list can hold and is limited to 16.
    CHECK(read_node_list(first, second, 200) == expected);
    // Three bytes are less than the second element's header, so it adds nothing. The first alone
    // holds 232 bytes of nodes: seven whole ones, and a partial eighth that is dropped.
    std::fill(expected.begin() + 7 * 40, expected.end(), 0);
    CHECK(read_node_list(first, second.first(3), 16) == expected);
}
