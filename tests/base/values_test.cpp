/*
 * Covers small value types and conversions: results, saturating casts, byte reading, text, zeroed
 * memory, log formatting and durations. Each test stands alone and compares fixed inputs with
 * exact outputs, mostly at the edges of a range or with malformed data.
 */
#include <doctest/doctest.h>

#include "base/bytes.h"
#include "base/result.h"
#include "base/sat.h"
#include "base/text.h"
#include "base/zeroed_memory.h"
#include "support/log_capture.h"

TEST_CASE("an error passes up through results of other types") {
    const auto make = [](int n) -> base::Result<std::unique_ptr<int>> {
        if (n < 0) return base::fail("{} is negative", n);
        return std::make_unique<int>(n);
    };
    const auto is_even = [&](int n) -> base::Result<bool> {
        const auto made = make(n);
        // Returns early with the error of made, although that result holds a pointer and this one
        // a bool.
        TRY(made);
        // The first star opens the result, the second follows the pointer.
        return **made % 2 == 0;
    };
    CHECK(is_even(3).ok());
    // 3 gives a success that holds false, so ok and the value must be asked separately.
    CHECK_FALSE(*is_even(3));
    CHECK(fmt::format("{}", is_even(-2).error()) == "-2 is negative");
    // Opening a failed result throws, with the error's message.
    CHECK_THROWS_WITH(*is_even(-2), "-2 is negative");
}

TEST_CASE("sat truncates, saturates and takes NaN as 0") {
    CHECK(base::sat<i32>(-1.9f) == -1);
    // This is 2 to the power of 31, one more than the largest i32.
    CHECK(base::sat<i32>(2147483648.0f) == INT32_MAX);
    CHECK(base::sat<u32>(-0.5) == 0);
    CHECK(base::sat<u64>(1e30) == UINT64_MAX);
    CHECK(base::sat<i16>(-INFINITY) == INT16_MIN);
    CHECK(base::sat<u8>(NAN) == 0);
    CHECK(base::sat<u8>(-1) == 0);
    CHECK(base::sat<i32>(0xFFFFFFFFu) == INT32_MAX);
}

TEST_CASE("a byte reader never leaves its bytes") {
    const u8 bytes[] = {1, 2, 3, 4, 5};
    base::ByteReader reader(bytes);
    CHECK(reader.read<u16>() == 0x0201);
    CHECK(reader.read_big_endian<u16>() == 0x0304);
    // Reads at offset 1, bytes 2 to 5 with the lowest first, and so ends exactly at the last byte.
    CHECK(reader.at<u32>(1) == 0x05040302);
    CHECK(reader.ok());
    // One byte is left where two are needed. The read gives 0, and ok stays the way to tell this
    // from a real zero.
    CHECK(reader.read<u16>() == 0);
    CHECK_FALSE(reader.ok());
    // 2 + UINT64_MAX wraps to 1, which would look like a place inside the five bytes if the sum
    // were compared.
    CHECK_FALSE(base::slice(bytes, 2, UINT64_MAX));
    CHECK_FALSE(base::slice(bytes, UINT64_MAX, 2));
}

TEST_CASE("text converts both ways and mends what is malformed") {
    const std::string text = "aé日🎮";
    CHECK(base::to_utf16(text) == u"aé日🎮");
    CHECK(base::to_utf8(u"aé日🎮") == text);
    CHECK(base::path_to_text(base::text_to_path(text)) == text);
    // 0xD83C is the first half of a pair. Without its second half it becomes one replacement
    // character, and the x after it survives.
    CHECK(base::to_utf8(std::u16string{0xD83C, 'x'}) == "\uFFFDx");
    // As Python's bytes.decode(errors="replace"): cut short, overlong, a surrogate.
    CHECK(base::lossy_utf8("\xE6\x97|\xC0\x80|\xED\xA0\x80") == "\uFFFD|\uFFFD\uFFFD|\uFFFD\uFFFD\uFFFD");
    // These bytes would mean U+110000, one past the last code point.
    CHECK_FALSE(base::is_utf8("\xF4\x90\x80\x80"));

    CHECK(base::trim("\u3000 a b\u00A0\r\n") == "a b");
    // A line break at the end does not start another line, but an empty line in the middle counts.
    CHECK(base::split_lines("a\r\n\nb\n") == std::vector<std::string_view>{"a", "", "b"});
    CHECK(base::parse_integer<u8>("+ff", 16) == 255);
    // 128 is one too many for i8, and blanks are not trimmed.
    for (const char* wrong : {"", "+", "+-1", "128", "1 "}) CHECK_FALSE(base::parse_integer<i8>(wrong));
}

TEST_CASE("zeroed memory keeps its address when it moves") {
    base::ZeroedArray<u64> first(1 << 24);
    // 128 MiB are reserved. The same address after the move shows that the memory changed hands
    // and was not copied.
    u64* last = &first[first.size() - 1];
    CHECK(*last == 0);
    const auto second = std::move(first);
    CHECK(&second.span().back() == last);
}

TEST_CASE("records above the wanted level are dropped") {
    constexpr base::Log logger{"test"};
    const LogCapture log(base::LogLevel::warn);
    logger.warn("0x{:08X} {:.1f}", 0xABC, 0.25 + 1);
    logger.info("unwanted");
    // 1.25 lies exactly between 1.2 and 1.3 and goes to the even digit.
    CHECK(log.messages() == std::vector<std::string>{"0x00000ABC 1.2"});
}

TEST_CASE("lower case knows every script, the dotted I and the sigma that ends a word") {
    CHECK(base::unicode_lower("Zèbre ÉCOLE ЖУК Ａ 漢") == "zèbre école жук ａ 漢");
    // The dotted capital becomes an i and a combining dot, so the text may grow.
    CHECK(base::unicode_lower("İI") == "i\u0307i");
    // A sigma at the end of a word takes its final form, also before a full stop. One that stands
    // alone does not, nor one followed by an apostrophe and another letter.
    CHECK(base::unicode_lower("ΟΔΟΣ ΣΑΣ. Σ ΑΣ'Α") == "οδος σας. σ ασ'α");
}

TEST_CASE("a duration has just the decimals that it needs") {
    using namespace std::chrono_literals;
    CHECK(base::duration_text(0ns) == "0ns");
    CHECK(base::duration_text(830ns) == "830ns");
    // The largest unit that gives at least 1 is chosen, and zeros at the end of the decimals go:
    // 14.032600 becomes 14.0326, while the zeros of 100s stay.
    CHECK(base::duration_text(14'032'600ns) == "14.0326ms");
    CHECK(base::duration_text(2500ms) == "2.5s");
    CHECK(base::duration_text(100s) == "100s");
}
