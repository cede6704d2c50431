/*
 * Opens the packaged games as partition, cartridge and archive, and checks the headers, sections,
 * names and icons read from them. Bad images are made from good ones: a Damage names a file, where
 * to cut it and which bytes to change, damaged applies that, and the error's sentence is compared
 * in full. Download Play children are looked up in cartridges and archives, and the place found is
 * then parsed as an archive of its own.
 */
#include <doctest/doctest.h>

#include "base/bytes.h"
#include "base/files.h"
#include "fs/blz.h"
#include "fs/smdh.h"
#include "support/log_capture.h"
#include "support/packaged.h"
#include "support/sandbox.h"

using namespace fs;

namespace {

/// Where the kit puts these in its archives.
constexpr u64 tmd_offset = 0x2E00;
// Comes to 0x3904. Cuts and changes below count from here; a 1 in byte 7 makes the archive count
// as encrypted.
constexpr u64 first_chunk_offset = tmd_offset + 0x140 + 0x9C4;
// Longer than any of the files, so the min in damaged keeps all bytes.
constexpr u64 whole = ~u64{0};

// Offsets in changes count from the start of the file and must lie within what the cut leaves, or
// bytes.at throws. An empty sentence expects the image to open.
struct Damage {
    const char* file;
    u64 length;
    std::vector<std::pair<u64, u8>> changes;
    std::string sentence;
};

// Cuts before it changes. The min keeps resize from padding a shorter file with zeros.
std::vector<u8> damaged(const Damage& damage) {
    std::vector<u8> bytes = packaged_bytes(damage.file);
    bytes.resize(std::min<u64>(bytes.size(), damage.length));
    for (const auto& [offset, value] : damage.changes) bytes.at(offset) = value;
    return bytes;
}

// The offset is printed in hex, the length in decimal. The length is often that of an inner
// region: a game.cci cut at 0x105 leaves 5 bytes of the header at 0x100, hence past_end(0x104, 5).
std::string past_end(u64 offset, u64 length) {
    return fmt::format("read past end of data: offset 0x{:X} in a {}-byte region", offset, length);
}

std::string encrypted_with(std::string_view method) {
    return fmt::format("this NCCH is encrypted (crypto method {}); Morvek needs a decrypted dump", method);
}

} // namespace

TEST_CASE("the same game opens from a partition, a cartridge and an archive") {
    const LogCapture log;
    for (const char* file : {"game.cxi", "game.cci", "game.cia"}) {
        CAPTURE(file);
        const Ncch game = open_packaged(file);
        CHECK(game.header.program_id == packaged_program_id);
        CHECK(game.header.product_code == "MVK-P-TEST");
        CHECK_FALSE(game.header.needs_new_model());
        CHECK(*blz_decompress(game.exefs_section(".code").value()) == packaged_bytes("game.code"));
        CHECK_FALSE(game.exefs_section("banner"));
        CHECK(files_in_level3(level3_of(game)).at("data/title.bin") == "TITLE");
    }
    // Three files but two lines: the bare partition logs nothing.
    CHECK(log.messages() ==
          std::vector<std::string>{"NCSD cartridge, media id 000400000FACE000, image size 0 MiB",
                                   "CIA archive, title 000400000FACE000"});
}

TEST_CASE("the extended header says what the kit was asked for") {
    const Ncch game = open_packaged("game.cxi");
    const ExHeader& header = game.exheader;
    CHECK(header.title == "packaged");
    CHECK(header.code_compressed);
    CHECK(header.text.address == 0x00100000);
    CHECK(header.rodata.address == header.text.address + header.text.mapped_size());
    CHECK(header.bss_size >= 0x2000);
    CHECK(header.stack_size == 0x4001);
    CHECK(header.program_id == packaged_program_id);
    CHECK(header.priority == 0x2A);
    CHECK(header.system_mode == 2);
    CHECK(header.affinity_mask == 1);
    CHECK(header.kernel_version == 0x022C);
    CHECK(header.handle_table_size == 300);
    CHECK(header.services == std::vector<std::string>{"fs:USER", "gsp::Gpu"});
    CHECK(header.dependencies == std::vector<u64>{0x0004013000001102});
    // Bit n stands for system call n. to_ullong throws if a bit from 64 up is set, so a stray one
    // there fails the test too.
    CHECK(header.system_calls.to_ullong() == (1ull << 0x01 | 1ull << 0x03 | 1ull << 0x18 | 1ull << 0x3D));

    std::vector<u8> bytes(game.exheader_bytes().begin(), game.exheader_bytes().end());
    // Overwrites three capability words in a copy of the header. 0xFC000233 carries kernel version
    // 0x0233; in 0xFF000340 the digit 3 is the base memory type and 0x40 the shared device memory.
    base::store(&bytes[0x3D4], std::array<u32, 3>{0xFC000233, 0xFF000340, 0xFF81FF00});
    const ExHeader later = *parse_exheader(bytes);
    CHECK(later.kernel_version == 0x0233);
    CHECK(later.memory_type == ExHeader::MemoryType::base);
    CHECK(later.shared_device_memory);
    CHECK(error_of(parse_exheader(std::span(bytes).first(0x1FF))) == past_end(0x200, 0x1FF));
    // The offset counts from the start of the header, but the length from its second part at
    // 0x200: 0x360 - 0x200 = 0x160.
    CHECK(error_of(parse_exheader(std::span(bytes).first(0x360))) == past_end(0x370, 0x160));
}

TEST_CASE("each kind of bad image gets its own sentence") {
    const u64 romfs = open_packaged("game.cxi").header.romfs.offset;
    const std::string bad_romfs = "the RomFS can't be read, the dump is still partly encrypted or damaged: ";
    // Reached in three ways: a cut before the first partition at 0x4000, a cleared size at 0x124
    // in the partition table, and an archive whose content bits at 0x20 no longer include the
    // first.
    const std::string no_executable = "cartridge has no executable partition";
    // Some changes must do no harm. Method 0x0B at 0x18B is ignored while the flags at 0x18F say
    // that nothing is encrypted. Clearing those flags or spoiling 0x401 still lets the game open;
    // both together read as encryption. A broken RomFS magic passes once 0x18F is 6, where the 2
    // means that there is no RomFS to read. The magic changed at 0x4103 is reported at 0x100,
    // counted from the partition.
    const Damage cases[] = {
        {"game.cxi", 0, {}, "unrecognized ROM format"},
        {"game.cci", 0x104, {}, "unrecognized ROM format"},
        {"game.elf", whole, {}, "unrecognized ROM format"},
        {"game.cci", 0x105, {}, past_end(0x104, 5)},
        {"game.cci", 0x191, {}, past_end(0x191, 0x91)},
        {"game.cci", 0x3000, {}, no_executable},
        {"game.cci", whole, {{0x124, 0}, {0x125, 0}}, no_executable},
        {"game.cci",
         whole,
         {{0x4103, 'X'}},
         "bad magic at 0x100: expected [78, 67, 67, 72], got [78, 67, 67, 88]"},
        {"game.cxi", 0x150, {}, past_end(0x188, 0x50)},
        {"game.cxi", 0x1B6, {}, past_end(0x1B4, 0xB6)},
        {"game.cxi", 0x5FF, {}, past_end(0x200, 0x5FF)},
        {"game.cxi", 0x700, {}, past_end(0x7E0, 0x100)},
        {"game.cxi", whole, {{0x18B, 0x0B}}, ""},
        {"encrypted/whole.cxi", whole, {}, encrypted_with("0x0B")},
        {"encrypted/first_method.cxi", whole, {}, encrypted_with("0x00")},
        {"encrypted/code.cxi", whole, {}, encrypted_with("0x01")},
        {"encrypted/romfs.cxi", whole, {}, encrypted_with("0x01")},
        {"encrypted/in_name.cxi", whole, {}, ""},
        {"encrypted/in_name.cxi", romfs + 3, {}, bad_romfs + past_end(0, 3)},
        {"game.cxi", whole, {{0x18F, 0}}, ""},
        {"game.cxi", whole, {{0x401, 0xFF}}, ""},
        {"game.cxi", whole, {{0x401, 0xFF}, {0x18F, 0}}, encrypted_with("0x00")},
        {"game.cxi",
         whole,
         {{romfs + 3, 'D'}},
         bad_romfs + "bad magic at 0x0: expected [73, 86, 70, 67], got [73, 86, 70, 68]"},
        {"game.cxi", whole, {{romfs + 3, 'D'}, {0x18F, 6}}, ""},
        {"game.cxi", whole, {{romfs + 6, 2}}, bad_romfs + "malformed RomFS: unexpected IVFC version"},
        {"game.cxi", whole, {{romfs + 0x4C, 32}}, bad_romfs + "malformed RomFS: absurd level 3 block size"},
        {"game.cxi",
         whole,
         {{romfs + 0x1000, 0x30}},
         bad_romfs + "malformed RomFS: level 3 header is not 0x28 bytes"},
        {"game.cxi", romfs + 0x1012, {}, bad_romfs + past_end(romfs + 0x1010, 0x12)},
        {"extras/update.cia", whole, {}, "this .cia is an update, not a game"},
        {"extras/dlc.cia", whole, {}, "this .cia is downloadable content, not a game"},
        {"game.cia", 0x2020, {}, past_end(tmd_offset, 0x2020)},
        {"game.cia", first_chunk_offset + 7, {}, past_end(first_chunk_offset + 8, 7)},
        {"game.cia", whole, {{tmd_offset + 3, 6}}, "malformed CIA: unknown TMD signature type"},
        {"game.cia", whole, {{0x20, 0x7F}}, no_executable},
        {"game.cia",
         whole,
         {{first_chunk_offset + 7, 1}},
         "this .cia is encrypted; Morvek needs a decrypted one"},
    };
    for (const Damage& damage : cases)
        CHECK(error_of(open_title_image(std::make_shared<RomImage>(damaged(damage)))) == damage.sentence);
    CHECK(error_of(open_title_image(packaged_file("missing.cxi"))).starts_with("i/o error: "));
}

TEST_CASE("an archive's absent content takes no room") {
    const RomImage image(packaged_bytes("extras/dlc.cia"));
    const Cia cia = *parse_cia(image.bytes());
    REQUIRE(cia.contents.size() == 3);
    // Content 1 is listed but absent, so content 2 starts at the same place. Asking for 1 gives
    // nothing, and so does 3, one past the end of the list.
    CHECK(cia.contents[1].offset == cia.contents[2].offset);
    CHECK_FALSE(cia_content_romfs(cia, image, 1));
    CHECK_FALSE(cia_content_romfs(cia, image, 3));
    const ImageRange level3 = cia_content_romfs(cia, image, 2).value();
    CHECK(level3.offset + level3.size == image.bytes().size());
    CHECK(files_in_level3(image.bytes().subspan(level3.offset)).at("pack.txt") == "pack 2");
    CHECK_FALSE(cia_smdh(image.bytes()));
    // Six bits, six bits and four: 0x1020 >> 10 is 4, (0x1020 >> 4) & 63 is 2, and the low four
    // are 0.
    CHECK(title_version_text(0x1020) == "4.2.0");
    CHECK(title_version_text(0xFFFF) == "63.63.15");
}

TEST_CASE("a cartridge's Download Play child is found, unless it is cut off") {
    const std::vector<u8> cartridge = packaged_bytes("host.cci");
    const ImageRange place = find_dlp_child(cartridge).value();
    const auto child = std::span(cartridge).subspan(place.offset, place.size);
    CHECK(parse_cia(child)->title_id == 0x000400010FACE000);
    CHECK(parse_smdh(cia_smdh(child).value()).value().publisher == "First publisher");
    CHECK_FALSE(cia_smdh(child.first(child.size() - 1)));

    // With its last byte missing the child isn't reported at all, rather than as a shorter range.
    CHECK_FALSE(find_dlp_child(std::span(cartridge).first(place.offset + place.size - 1)));
    constexpr u64 partition = 0x4000;
    // A partition alone works too. The place counts from the bytes handed in, so it is 0x4000
    // less.
    CHECK(find_dlp_child(std::span(cartridge).subspan(partition)).value().offset == place.offset - partition);
}

TEST_CASE("a Download Play child in a partition of its own comes first, and a system update is none") {
    const std::vector<u8> card = *base::read_file(title_file("markers/card.cci"));
    CHECK(find_dlp_child(card).value().size == *base::size_of_file(title_file("markers/child.cia")));
    const std::vector<u8> archive = packaged_bytes("host.cia");
    const ImageRange place = find_dlp_child(archive).value();
    CHECK(parse_cia(std::span(archive).subspan(place.offset))->title_id == 0x000400010FACE000);
    CHECK_FALSE(find_dlp_child(packaged_bytes("game.cci")));
}

TEST_CASE("names fall back from English, and the icon comes out upright") {
    const Ncch game = open_packaged("game.cxi");
    const auto smdh = game.exefs_section("icon").value();
    const SmdhInfo info = parse_smdh(smdh).value();
    CHECK(info.title == "Line one line two");
    CHECK(info.publisher == "First publisher");
    CHECK(smdh_names(smdh, 2).value().title == std::string(64, 'x'));
    CHECK_FALSE(parse_smdh(smdh.first(smdh.size() - 1)));

    // Red rises to the right in 5 bits and green downwards in 6, so a flipped or swapped icon
    // differs. The integer divisions must keep their order to round alike: x = 8 gives 5, then 5 *
    // 255 / 31 = 41.
    std::vector<u8> gradient;
    for (u32 y = 0; y < smdh_icon_side; ++y)
        for (u32 x = 0; x < smdh_icon_side; ++x)
            gradient.insert(gradient.end(), {u8(5 * x / 8 * 255 / 31), u8(5 * y / 4 * 255 / 63), 255, 255});
    CHECK(std::ranges::equal(info.icon, gradient));

    std::vector<u8> with_english(smdh.begin(), smdh.end());
    // Names start after 8 bytes and take 0x200 per language, so 0x208 begins the second, English.
    // It was empty, so one letter makes a whole name.
    with_english[0x208] = 'E';
    CHECK(parse_smdh(with_english).value().title == "E");
}
