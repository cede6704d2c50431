/*
 * Feeds small IPS, BPS and backward LZ inputs to their readers and compares the bytes that come
 * out, or the exact error sentence. In the tables outcome turns success and failure alike into one
 * string, so both can stand side by side. BPS bodies first go through seal_bps, whose matching
 * checksums let the actions themselves be put to the test.
 */
#include <doctest/doctest.h>

#include "fs/blz.h"
#include "fs/patch.h"
#include "fs/seal_bps.h"
#include "support/packaged.h"

using namespace fs;

namespace {

using namespace std::string_literals;

/// The bytes as text, or the error's sentence.
std::string outcome(const FsResult<std::vector<u8>>& result) {
    return result ? std::string(base::text_of(*result)) : result.error().message();
}

const std::string cut_short = "malformed patch: the patch is cut short";
const std::string too_large = "malformed patch: the patched file would be too large";

struct Case {
    std::string input;
    std::string expected;
};

} // namespace

TEST_CASE("the kit's patches give their target") {
    const auto before = packaged_bytes("patches/before.bin");
    const auto after = packaged_bytes("patches/after.bin");
    CHECK(*apply_ips(packaged_bytes("patches/narrow.ips"), before) == after);
    CHECK(*apply_ips(packaged_bytes("patches/wide.ips"), before) == after);

    auto patch = packaged_bytes("patches/checked.bps");
    CHECK(*apply_bps(patch, before) == after);
    CHECK(outcome(apply_bps(patch, after)) == "the patch is for another version of the file");
    CHECK(outcome(apply_bps(std::span(patch).first(15), before)) == "malformed patch: not a BPS patch");
    // The patch's last checksum covers all bytes before it, so one flipped bit is enough for the
    // damage to show.
    patch[20] ^= 1;
    CHECK(outcome(apply_bps(patch, before)) == "malformed patch: the BPS patch is damaged");
}

TEST_CASE("IPS records, runs and truncation") {
    // The s suffix keeps zero bytes that would end a plain literal. The first record has offset 6
    // and length 0, so a run follows: 3 times x, with zeros in the gap after abcd. The bytes after
    // EOF cut the result: ayzd becomes ay at 2, but 8 (octal 10) doesn't lengthen abcd.
    const Case cases[] = {
        {"PATCH\0\0\6\0\0\0\3xEOF"s, "abcd\0\0xxx"s},
        {"PATCH\0\0\1\0\2yzEOF\0\0\2"s, "ay"},
        {"PATCHEOF\0\0\10"s, "abcd"},
        {"IPS32\0\0\0\3\0\1zEEOF\0\0\2"s, "abcz"},
        {"PATCH", cut_short},
        {"PATCH\0\0\1\0\11yzEOF"s, cut_short},
        {"IPS32\xFF\xFF\xFF\xFF\0\1zEEOF"s, too_large},
        {"PATC", "malformed patch: not an IPS patch"},
    };
    for (const auto& [patch, expected] : cases)
        CHECK(outcome(apply_ips(base::bytes_of(patch), base::bytes_of("abcd"))) == expected);
}

TEST_CASE("BPS actions stay inside their buffers") {
    const std::string missed = "malformed patch: the BPS patch made something other than its target";
    const std::string huge = "\x7F\x7F\x7F\x7F\x7F\x7F\x7F\x80";
    // Source size, target size, no metadata, one byte of the source; then the action under test.
    const std::string start = "\x84\x85\x80\x80";
    // In the first case 0x8F is 15: the low two bits, 3, copy from the target, and the length is 3
    // + 1 = 4. Offset 0 repeats the a already written; 0x83 and 0x82 mean -1 and +1, before the
    // output and past what is written.
    const Case cases[] = {
        {start + "\x8F\x80", "aaaaa"},
        {start + "\x8F\x83", cut_short},
        {start + "\x8F\x82", cut_short},
        {start + "\x8E\x82", cut_short},
        {start + "\x8C", cut_short},
        {start + "\x8Dxyz", cut_short},
        {start + "\x8Dwxyz", missed},
        {start + "\x8B\x80", missed},
        {start + huge + "\x80", missed},
        {start + std::string(10, '\0') + "\x80", cut_short},
        {"\x84" + huge + "\x80", too_large},
        {"\x84\x85\x85", cut_short},
        {"\x83\x85\x80", "the patch is for another version of the file"},
    };
    const auto source = base::bytes_of("abcd");
    // Each body is sealed with the checksum of aaaaa, so actions that run through but give other
    // bytes, such as awxyz, end in the missed sentence.
    for (const auto& [body, expected] : cases)
        CHECK(outcome(apply_bps(seal_bps(base::bytes_of(body), source, base::bytes_of("aaaaa")), source)) ==
              expected);
}

TEST_CASE("backward LZ streams") {
    const std::string malformed = "malformed BLZ stream: ";
    // The first footer says that 0x0E of the 15 bytes are packed, which leaves the < alone, and
    // that the output grows by 7 to 22. Read backwards, flag 0x10 means three plain bytes and then
    // a run.
    const Case cases[] = {
        // "abc", then a run that copies 18 bytes from 3 further on. The uncompressed start stays.
        {"<\0\xF0"s + "abc\x10" + "\x0E\0\0\x08\7\0\0\0"s, "<abcabcabcabcabcabcabc"},
        {"\x08\0\0\x08\0\0\0\0"s, "\x08\0\0\x08\0\0\0\0"s},
        {"1234567", malformed + "buffer shorter than the footer"},
        {"\x09\0\0\x08\0\0\0\0"s, malformed + "footer points outside the buffer"},
        {"\x08\0\0\x08\0\0\0\x08"s, malformed + "footer points outside the buffer"},
        {"\0\x80\x0A\0\0\x08\0\0\0\0"s, malformed + "back-reference truncated"},
        {"\0\xF0\x80\x0B\0\0\x08\0\0\0\0"s, malformed + "run underflows the output"},
        {"\0\0ab\x20\x0D\0\0\x08\0\0\0\0"s, malformed + "run reads past the output"},
    };
    for (const auto& [packed, expected] : cases)
        CHECK(outcome(blz_decompress(base::bytes_of(packed))) == expected);
}
