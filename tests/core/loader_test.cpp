/*
 * Checks how a game gets into memory: which updates and add-on content join it, where its
 * segments, BSS and stack are placed, and what the configuration page and the shared page hold.
 * The packaged files serve as games and are altered in memory, by another program id, other
 * segment sizes or a flipped byte, to bring out each refusal. The segment tests share a fixture
 * that replaces the game's code through the mods folder and reads the result back through guest
 * addresses. Refusals show as log lines for optional content and as returned messages for the game
 * itself.
 */
#include <doctest/doctest.h>

#include "base/bytes.h"
#include "core/loader/loader.h"
#include "core/loader/mods.h"
#include "support/log_capture.h"
#include "support/packaged.h"
#include "support/sandbox.h"

#include "core/system.h"

using namespace memory;
using namespace fs;
using namespace core;

namespace {

constexpr u32 application_end = fcram_base + default_application_size;

/// A game whose code is replaced: every byte tells the number of its page.
struct Loading {
    // Declared before the system, whose configuration takes this folder's path.
    TempFolder data;
    System system{BootConfig{.clock = 0x123456789AB, .depth_3d = 1.5f, .data_dir = data.path}};
    Ncch game = open_packaged("game.cxi");
    LogCapture log;

    Loading() {
        // Address, pages and size. In the code image each segment starts on a page: .text at 0,
        // .rodata at 0x2000 and .data at 0x3000, which ends at 0x4800.
        game.exheader.text = {0x00100000, 2, 0x1004};
        game.exheader.rodata = {0x00200000, 1, 0x10};
        game.exheader.data = {0x00300000, 2, 0x1800};
        game.exheader.bss_size = 0x2000;
    }

    // Writes the code as a mod and maps it; an empty string means success. The bytes of page 0 are
    // 0x81, those of page 4 are 0x85, so a byte read back tells which page of the image it came
    // from and can't be mistaken for cleared memory.
    std::string map(size_t code_size) {
        std::vector<u8> code(code_size);
        for (size_t i = 0; i < code_size; ++i) code[i] = 0x81 + i / page_size;
        put_file(mods_dir(data.path, packaged_program_id) / "code.bin", code);
        const auto mapped = map_code_segments(system, game);
        return mapped ? "" : mapped.error().message;
    }

    u8 byte_at(u32 address) { return bus_read<u8>(system.memory, address); }
    u32 word_at(u32 address) { return bus_read<u32>(system.memory, address); }
};

} // namespace

TEST_CASE("an update is linked only when it is this game's") {
    const LogCapture log;
    Ncch game = open_packaged("game.cci");
    for (const auto& [file, reason] : {std::pair{"game.cxi", "malformed CIA: an update comes as a CIA"},
                                       {"extras/dlc.cia", "malformed CIA: it is not an update"}}) {
        CHECK_FALSE(load_update(game, packaged_file(file)));
        CHECK(log.has(fmt::format("can't be read, {}, playing without it", reason)));
    }
    // Flipping one bit makes this another game; flipping it again below restores the id.
    game.header.program_id ^= 0x100;
    CHECK_FALSE(load_update(game, packaged_file("extras/update.cia")));
    CHECK(log.has("updates 0004000E0FACE000, not this game, it is left out"));
    CHECK(game.update == nullptr);

    game.header.program_id ^= 0x100;
    REQUIRE(load_update(game, packaged_file("extras/update.cia")));
    CHECK(log.has("the update to v4.2.0 from "));
    // The version packs 6, 6 and 4 bits: 0x1020 is 4, 2 and 0, the v4.2.0 of the log.
    CHECK(game.update->title_version == 0x1020);
    CHECK(game.exheader.title == "updated");
    CHECK(parse_exheader(game.exheader_bytes())->title == "updated");
    CHECK(patched_code(game, std::nullopt)->bytes == packaged_bytes("update.code"));
    // The update brings no icon, so the game's own must still be found behind it.
    CHECK_FALSE(game.update->exefs_section("icon"));
    CHECK(game.exefs_section("icon"));
}

TEST_CASE("add-on content that cannot be used is left out") {
    const LogCapture log;
    const TempFolder folder;
    // Finds the low byte of a content's type in the title metadata, whose records are 0x30 bytes
    // apart. Bit 0 there marks the content as encrypted.
    const auto type_of_content = [](u64 index) { return 0x2E00 + 0x240 + 0x9C4 + 0x30 * index + 7; };
    std::vector<u8> archive = packaged_bytes("extras/dlc.cia");
    // Content 1 is not in the file, so its mark must not matter and this copy is accepted. The
    // second copy also marks content 2, which is there, and is refused.
    archive[type_of_content(1)] = 1;
    put_file(folder / "absent-encrypted.cia", archive);
    archive[type_of_content(2)] = 1;
    put_file(folder / "encrypted.cia", archive);

    Ncch game = open_packaged("game.cia");
    const std::vector paths{packaged_file("game.cci"), packaged_file("extras/update.cia"),
                            folder / "encrypted.cia", packaged_file("encrypted/dlc.cia"),
                            folder / "absent-encrypted.cia"};
    const auto accepted = load_dlc(game, paths);
    REQUIRE(accepted.size() == 1);
    CHECK(accepted[0].image->path() == paths[4]);
    for (const char* text : {"DLC comes as a CIA", "it is not DLC", "2 of its 3 contents"})
        CHECK(log.count(text) == 1);
    CHECK(log.count("this .cia is encrypted") == 2);

    game.header.program_id ^= 0x100;
    CHECK(load_dlc(game, paths).empty());
    CHECK(log.has("is DLC of 0004008C0FACE000, not this game, it is left out"));
}

TEST_CASE_FIXTURE(Loading, "segments, BSS and stack go from the top of FCRAM downwards") {
    REQUIRE(map(0x4800) == "");
    REQUIRE(map_main_stack(system.memory, game.exheader));
    // Each block lies directly below the one before it in physical memory, in the order in which
    // it was mapped, whatever the virtual addresses are. The BSS begins on the page after .data,
    // and the stack ends at 0x10000000.
    const MemoryRegion expected[] = {
        {0x00100000, 0x2000, application_end - 0x2000, 5, MemoryState::Code},
        {0x00200000, 0x1000, application_end - 0x3000, 1, MemoryState::Code},
        {0x00300000, 0x2000, application_end - 0x5000, 3, MemoryState::Code},
        {0x00302000, 0x2000, application_end - 0x7000, 3, MemoryState::Private},
        {0x0FFFB000, 0x5000, application_end - 0xC000, 3, MemoryState::Locked},
    };
    CHECK(system.memory.regions.size() == std::size(expected));
    for (const MemoryRegion& region : expected) CHECK(system.memory.regions.at(region.base) == region);
    // The last byte of .data is at 0x3017FF. The rest of its page is beyond the code and reads 0,
    // like the BSS.
    for (const auto& [address, value] :
         {std::pair{0x101FFF, 0x82}, {0x200000, 0x83}, {0x3017FF, 0x85}, {0x301800, 0}, {0x302000, 0}})
        CHECK(byte_at(address) == value);
}

TEST_CASE_FIXTURE(Loading, "a mod's code past the data lands in the BSS") {
    game.exheader.memory_type = ExHeader::MemoryType::system;
    // The image has .data at 0x3000, whose two pages end at 0x5000. The next 0x2000 bytes fill the
    // BSS and the last 0x1000 are dropped. The BSS therefore ends with byte 0x6FFF of the image,
    // from page 6, which is 0x87.
    REQUIRE(map(0x8000) == "");
    CHECK(byte_at(0x303FFF) == 0x87);
    CHECK(system.memory.regions.at(0x100000).physical_address > application_end);
    CHECK(log.has("0x2000 bytes of code past .data, from a mod, are in the BSS at 0x00302000"));
    CHECK(log.has("0x1000 bytes of a mod's code reach past the BSS and are left out"));
}

TEST_CASE_FIXTURE(Loading, "data that counts the BSS as its own is there as far as the code goes") {
    // One byte of .data is present, although the header counts 0x1800. It is copied and the rest
    // stays zero.
    REQUIRE(map(0x3001) == "");
    CHECK(word_at(0x300000) == 0x84);
}

TEST_CASE_FIXTURE(Loading, "a header that asks for too much fails with a sentence") {
    // One byte short of 0x3000, where .data begins. Without .data the image has to reach only the
    // end of .rodata, 0x2000 + 0x10, which the next call meets exactly.
    CHECK(map(0x2FFF) == "the code image is too small for the segments the exheader describes");
    game.exheader.data.pages = 0;
    CHECK(map(0x2010) == "");
    // Rounded up to whole pages in 32 bits, this size would wrap to 0 and seem to fit; it has to
    // fail instead. The stack size below is the same case.
    game.exheader.bss_size = 0xFFFFFFFF;
    CHECK(map(0x2010) == "there is not enough FCRAM for BSS");
    // In 32 bits 0x100001 pages of 0x1000 bytes would wrap to 0x1000, a single page.
    game.exheader.text.pages = 0x100001;
    CHECK(map(0x2010) == "there is not enough FCRAM for a code segment");
    game.exheader.stack_size = 0xFFFFFFFF;
    CHECK(map_main_stack(system.memory, game.exheader).error().message ==
          "there is not enough FCRAM for the main stack");
}

TEST_CASE_FIXTURE(Loading, "the configuration page and the shared page") {
    init_config_and_shared_page(system, {2, default_application_size});
    // Offsets from 0x1000 on belong to the shared page. The clock is split into a low and a high
    // word, 0x456789AB and 0x123, and appears twice. The 3D depth of 1.5 is limited to 1.0, which
    // is 0x3F800000 as a float.
    const std::map<u32, u32> expected{
        {0x0030, 2},          {0x0000, 0x02340000}, {0x0010, 2},          {0x0014, 0x0101},
        {0x0018, 0xF297},     {0x0040, 0x4000000},  {0x0044, 0x2000000},  {0x0048, 0x2000000},
        {0x0060, 0x02340000}, {0x0064, 2},          {0x0068, 0xF297},     {0x1004, 0x0101},
        {0x1020, 0x456789AB}, {0x1024, 0x123},      {0x1030, 0x0FFB0FF0}, {0x1040, 0x456789AB},
        {0x1044, 0x123},      {0x1050, 0x0FFB0FF0}, {0x1060, 0x0007F440}, {0x1064, 0x02030100},
        {0x1080, 0x3F800000}, {0x1084, 0x1500},
    };
    // Collects the words that are not zero from both pages, so a value at an unexpected offset
    // fails the comparison just as a missing one does.
    std::map<u32, u32> found;
    for (u32 offset = 0; offset < 2 * page_size; offset += 4)
        if (const u32 word = word_at(0x1FF80000 + offset)) found[offset] = word;
    CHECK(found == expected);
    CHECK(system.memory.query(0x1FF81000) == MemoryInfo{0x1FF81000, 0x1000, 1, MemoryState::Static});
    CHECK(system.memory.query(0x1F000000) == MemoryInfo{0x1F000000, 0x600000, 3, MemoryState::Static});
    CHECK(system.memory.query(0x1FF00000) == MemoryInfo{0x1FF00000, 0x80000, 3, MemoryState::Static});
}
