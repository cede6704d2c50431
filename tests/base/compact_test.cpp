/*
 * Pins down the bytes of the compact encoding and the reasons for which input is refused. A term,
 * such as `as::u32` or one of the lambdas here, is called with a reader or writer and a value, and
 * so describes both directions at once. `check_form` takes a value through both, and `failure`
 * gives the message of a refused input. The last two tests cover counts larger than the data, and
 * values that have no valid form.
 */
#include <doctest/doctest.h>

#include "base/compact.h"
#include "base/sha.h"
#include "base/text.h"

using namespace base;

namespace {

enum class Mode : u8 { user = 0x10, supervisor = 0x13, system = 0x1F };
// The position in this list is what gets written, not the enumerator's value: Mode::system is 0x1F
// but becomes 02. Another order here would change the bytes.
constexpr std::array modes{Mode::user, Mode::supervisor, Mode::system};
enum class Side : u8 { left, right };

constexpr auto as_mode = [](auto& a, auto& mode) { a.tag(mode, modes); };
// Without a list, the last enumerator sets the limit: 01 is still a Side, 02 is refused.
constexpr auto as_side = [](auto& a, auto& side) { a.tag(side, Side::right); };

struct Quit {
    bool operator==(const Quit&) const = default;
};

struct Hello {
    u32 version;
    std::string nickname, password;
    bool operator==(const Hello&) const = default;
};

// The order of these calls is the order of the bytes. Hello{1, "abc", ""} becomes 01, then 03 61
// 62 63, then 00 for the empty password.
template <class A, Like<Hello> T> void fields(A& a, T& t) {
    a.u32(t.version);
    a.text(t.nickname);
    a.text(t.password);
}

using Message = std::variant<Hello, Quit>;

// Expects hex numbers of at most FF between blanks, since each parsed word is dereferenced
// unchecked.
std::vector<u8> from_hex(std::string_view text) {
    std::vector<u8> bytes;
    for (const auto& word : split_words(text)) bytes.push_back(*parse_integer<u8>(word, 16));
    return bytes;
}

/// Checks both directions. Also, bytes after the value must be ignored, and shorter input refused.
template <class T> void check_form(const T& value, auto term, std::string_view hex) {
    CAPTURE(hex);
    std::vector<u8> bytes = from_hex(hex);
    CHECK(digest_text(*encode_compact(value, term)) == digest_text(bytes));
    // Tries each proper prefix, from no bytes at all to one byte too few.
    for (size_t size = 0; size < bytes.size(); ++size)
        CHECK(decode_compact<T>(std::span(bytes).first(size), term).error().message ==
              "Hit the end of buffer, expected more data");
    bytes.push_back(0xFF);
    // The inner parentheses hand doctest a single bool instead of two operands to take apart and
    // print.
    CHECK((*decode_compact<T>(bytes, term) == value));
}

// Success gives a text as well, so a test can compare either outcome in the same way.
template <class T> std::string failure(auto term, std::string_view hex) {
    const auto value = decode_compact<T>(from_hex(hex), term);
    return value ? "accepted" : value.error().message;
}

} // namespace

TEST_CASE("each term has its bytes") {
    check_form(u32{127}, as::u32, "7F");
    // Seven bits go into each byte, the lowest first, and the top bit says that more follow. 128
    // has seven zero bits and then a 1, hence 80 01.
    check_form(u32{128}, as::u32, "80 01");
    check_form(u32{16384}, as::u32, "80 80 01");
    check_form(UINT32_MAX, as::u32, "FF FF FF FF 0F");
    check_form(UINT64_MAX, as::u64, "FF FF FF FF FF FF FF FF FF 01");
    check_form(u16{65535}, as::u16, "FF FF 03");
    check_form(i8{-2}, as::byte, "FE");
    // Signed numbers are folded so that small ones stay short: n becomes 2n, or -2n - 1 when
    // negative. So -2 is written as 3, and INT32_MIN as the largest u32.
    check_form(-2, as::z32, "03");
    check_form(INT32_MIN, as::z32, "FF FF FF FF 0F");
    check_form(INT32_MAX, as::z32, "FE FF FF FF 0F");
    check_form(i16{-32768}, as::z16, "FF FF 03");
    check_form(std::pair{1.0f, -2.0}, as::pair(as::f32, as::f64), "00 00 80 3F 00 00 00 00 00 00 00 C0");
    check_form(std::optional<u32>{}, as::opt(as::u32), "00");
    check_form(std::optional<u32>{5}, as::opt(as::u32), "01 05");
    check_form(text_to_path("é"), as::path, "02 C3 A9");
    check_form(std::vector<u8>{0xAA}, as::bytes, "01 AA");
    check_form(std::array<u8, 2>{1, 0xAA}, as::raw, "01 AA");
    // A seq starts with its count, while the array below relies on its type for the length. 300 is
    // 44 + 2 * 128, hence AC 02.
    check_form(std::vector<u32>{1, 300}, as::seq(as::u32), "02 01 AC 02");
    check_form(std::vector<bool>{true, false}, as::seq(as::flag), "02 01 00");
    check_form(std::array<u32, 2>{1, 300}, as::seq(as::u32), "02 01 AC 02");
    check_form(std::array<u32, 2>{1, 300}, as::array(as::u32), "01 AC 02");
    check_form(
        std::set<u16>{9, 7}, [](auto& a, auto& x) { a.set(x, as::u16); }, "02 07 09");
    check_form(
        std::map<u32, std::string>{{3, "a"}}, [](auto& a, auto& x) { a.map(x, as::u32, as::text); },
        "01 03 01 61");
    check_form(Mode::system, as_mode, "02");
    check_form(Side::right, as_side, "01");
    // The alternative's position comes first, then its fields. Quit has none, so its position is
    // the whole message.
    check_form(Message{Hello{1, "abc", ""}}, as::tag, "00 01 03 61 62 63 00");
    check_form(Message{Quit{}}, as::tag, "01");
}

TEST_CASE("bad input fails with its own reason") {
    // The last byte may only fill the bits that are left. A u16 has two after 14, so 03 is the
    // most and 04 would be bit 16; likewise 10 is bit 32 of a u32, and 02 is bit 64 of a u64.
    for (const std::string& text :
         {failure<u16>(as::u16, "FF FF 04"), failure<u32>(as::u32, "80 80 80 80 10"),
          failure<u32>(as::u32, "80 80 80 80 80 00"), failure<u64>(as::u64, "80 80 80 80 80 80 80 80 80 02")})
        CHECK(text.starts_with("A varint did not terminate"));
    // Needless zero bits are accepted as long as the length allows them: this is 1 in three bytes.
    CHECK(failure<u32>(as::u32, "81 80 00") == "accepted");

    CHECK(failure<bool>(as::flag, "02") == "Found a bool that wasn't 0 or 1");
    CHECK(failure<std::optional<u8>>(as::opt(as::byte), "02 00").starts_with("The tag of an optional"));
    CHECK(failure<Hello>(as::record, "01 01 FF") == "Tried to parse invalid utf-8");

    const auto exactly_two = [](auto& a, auto& x) { a.seq(x, as::flag, 2); };
    for (const std::string& text :
         {failure<Mode>(as_mode, "03"), failure<Side>(as_side, "02"), failure<Message>(as::tag, "02"),
          failure<u8>(as::u32, "80 02"), failure<std::vector<bool>>(exactly_two, "01 01"),
          failure<std::array<u8, 1>>(as::seq(as::byte), "02 01 01")})
        CHECK(text.starts_with("Deserialization error"));
    // The elements are read before their number is judged, so the bad bool is reported rather than
    // the wrong count.
    CHECK(failure<std::vector<bool>>(exactly_two, "01 02").starts_with("Found a bool"));
}

TEST_CASE("a huge count takes neither memory nor time") {
    // The first six bytes are the count 0x20 << 35, which is 2^40. Just two bytes follow it.
    const auto bytes = from_hex("80 80 80 80 80 20 01 02");
    std::vector<u64> numbers;
    CompactReader reader(bytes);
    reader.seq(numbers, as::u64);
    CHECK(reader.failure() == CompactReader::Failure::end_of_data);
    // Memory has to grow with the elements that were really read, not with the count.
    CHECK(numbers.capacity() <= 4);
    // A Quit takes no bytes, so reading elements would never reach the end of the data. The count
    // itself has to be refused.
    CHECK_FALSE(decode_compact<std::vector<Quit>>(bytes, as::seq()).ok());
    CHECK_FALSE(decode_compact<std::string>(bytes, as::text).ok());
}

TEST_CASE("the writer writes nothing that the reader would refuse") {
    using Unit = std::filesystem::path::value_type;
    // On Windows this is half of a surrogate pair. Elsewhere the cast leaves the byte FF, which
    // UTF-8 never contains.
    const std::filesystem::path malformed(std::basic_string(1, static_cast<Unit>(0xD8FF)));
    CHECK_FALSE(encode_compact(malformed, as::path).ok());
    CHECK_FALSE(encode_compact(Mode{0}, as_mode).ok());
    // Unlike a path, a malformed text is mended: the bad byte becomes U+FFFD, which is three bytes
    // long.
    CHECK(*encode_compact(std::string("\xFF"), as::text) == from_hex("03 EF BF BD"));
}
