/*
 * Checks how cheats are read, written, marked and run. The first tests handle text alone: single
 * code lines, whole cheat files, the mark that switches a cheat on, and the enhancements chosen by
 * title and build. The later ones put cheats into the system through a shared fixture, call
 * apply_cheats once for each frame they simulate, and read the console's memory to see the effect.
 * The code lines name the scratch memory by its address, 0x00100000.
 */
#include <doctest/doctest.h>

#include "core/cheats/cheat_file.h"
#include "core/cheats/engine.h"
#include "core/cheats/enhancements.h"
#include "core/cheats/program.h"
#include "support/bare_console.h"
#include "support/fake_renderer.h"

using namespace core;
using namespace std::string_literals;

TEST_CASE("a code line is two words of eight digits") {
    const CheatLine line = parse_cheat_line("2123abCD 0000FFFF");
    CHECK((line.ok && line.kind == 2 && line.address == 0x0123ABCD && line.value == 0xFFFF));
    // A first digit of D takes the second digit into the kind as well, while 2 above is a kind
    // alone and leaves seven digits of address.
    CHECK(parse_cheat_line("D3000000-+0000001").kind == 0xD3);
    // Too few digits, a letter past F, a sign, and a separator that is no space. The last literal
    // is split because \xA0 would otherwise swallow the zeros after it.
    for (const char* text : {"0123ABCD 000FFFF", "0123ABCG 0000FFFF", "-0000001 00000000",
                             "00000000\xA0"
                             "00000000"})
        CHECK_MESSAGE(!parse_cheat_line(text).ok, text);
}

TEST_CASE("a cheat file is read leniently and written back in one form") {
    // The first text needs the s suffix, as it holds a NUL, which reading drops. Cheats without
    // lines are not written, a lone [ is an ordinary line, and lines before a heading get a
    // nameless cheat.
    const std::pair<std::string, std::string> rows[] = {
        {"[A]\r\n*verev_enabled\r\n *note \r\n\r\n0000\0000000 1\r\n"s,
         "[A]\n*verev_enabled\n*note\n00000000 1\n\n"},
        {"[empty]\n*verev_enabled\n[ B ]\n[\n[last]", "[ B ]\n[\n\n"},
        {"early\n[été\nx\xFF", "[]\nearly\n\n[ét]\nx\uFFFD\n\n"},
    };
    for (const auto& [text, written] : rows) {
        CHECK(format_cheat_text(parse_cheat_text(text)) == written);
        CHECK(format_cheat_text(parse_cheat_text(written)) == written);
    }
}

TEST_CASE("switching a cheat changes its mark, and no other byte of the file") {
    const std::string before =
        "; from the net\r\n[Heading alone]\r\n[Vie \xE9ternelle]\r\n00200004 00000063\r\n\r\n[Last]\n1";
    REQUIRE(parse_cheat_text(before).size() == 3);
    // The index counts headings, also those without lines. The mark takes the line ending of its
    // file, and the byte E9, which is not valid UTF-8, has to survive.
    const std::string on = mark_cheat(before, 1, true);
    CHECK(on == "; from the net\r\n[Heading alone]\r\n[Vie \xE9ternelle]\r\n*verev_enabled\r\n00200004 "
                "00000063\r\n\r\n[Last]\n1");
    CHECK(parse_cheat_text(on)[1].enabled);
    CHECK(mark_cheat(on, 1, true) == on);
    CHECK(mark_cheat(on, 1, false) == before);
    CHECK(parse_cheat_text(mark_cheat(before, 0, true))[0].enabled);
    CHECK(mark_cheat(before, 9, true) == before);
}

TEST_CASE("enhancements are offered to their title and build alone") {
    // The title id is hexadecimal. The id before D ends in AB too, but must not be cut down to
    // 0xAB, so neither c2 nor D may appear.
    constexpr std::string_view text =
        "# = 1\r\n= 00Ab Ours\r\nlost\r\nA | rev0 | Ann | Fast | more\r\n a1 \r\n"
        "B | update 1.4\r\nb1\r\nC | any | Cy\r\nc1\r\n"
        "= 100000000000000AB\r\nc2\r\nD | any\r\nd1\r\n";
    const EnhancementEntry a{"A", "Ann", "Fast", {"a1"}}, b{"B", "", "", {"b1"}}, c{"C", "Cy", "", {"c1"}};
    CHECK(parse_enhancements(0xAB, "rev0", text) == std::vector{a, c});
    CHECK(parse_enhancements(0xAB, "update 1.4", text) == std::vector{b, c});
    CHECK(parse_enhancements(1, "rev0", text).empty());
}

namespace {

struct Cheating : BareConsole {
    Cheat& add(std::vector<std::string> lines) {
        Cheat& cheat = system.cheats.emplace_back(Cheat::create("test", std::move(lines)));
        cheat.enabled = true;
        return cheat;
    }
};

} // namespace

TEST_CASE_FIXTURE(Cheating, "an enhancement that is switched off puts back what the title has left alone") {
    constexpr u32 read_only = 0x00300000;
    memory.map_physical(read_only, memory::vram_base, memory::page_size, memory::permission::read,
                        memory::MemoryState::Code);
    write_words(scratch, {0x44332211});
    // The first two lines write the same word, so what is saved must be 0x44332211 and not
    // 0x01010101. The third writes two bytes across a word boundary, EF at 0x00300003 and BE after
    // it.
    Cheat& cheat = add({"00100000 01010101", "00100000 AABBCCDD", "10300003 0000BEEF"});
    cheat.is_enhancement = true;
    apply_cheats(system);
    CHECK(read_words(read_only, 2) == std::vector<u32>{0xEF000000, 0xBE});

    write_bytes(scratch + 1, {0x77});
    cheat.enabled = false;
    apply_cheats(system);
    // The title changed the second byte from CC to 77, so that one stays, and the other three
    // return to 11, 33 and 44.
    CHECK(read_words(scratch, 1)[0] == 0x44337711);
    CHECK(read_words(read_only, 2) == std::vector<u32>{0, 0});
    CHECK(cheat.saved_bytes.empty());
}

TEST_CASE_FIXTURE(Cheating, "no cheat goes past its lines for one frame") {
    // Each round adds 1 and stores the sum, so the stored word counts the rounds, at five lines a
    // round.
    add({"C0000000 FFFFFFFF", "D4000000 00000001", "D3000000 00000000", "D6000000 00100000",
         "D2000000 00000000"});
    apply_cheats(system);
    CHECK(read_words(scratch, 1)[0] == max_cheat_lines / 5);

    // Unbounded, these 4 GiB of zeros would reach the scratch memory.
    system.cheats.clear();
    add({"E0000000 FFFFFFFF"});
    apply_cheats(system);
    CHECK(read_words(scratch, 1)[0] == max_cheat_lines / 5);
}

TEST_CASE_FIXTURE(Cheating, "a cheat reads what the computer's GPU has drawn") {
    FakeRenderer::install(system.gpu).on_write_back = [&](auto&, auto) { write_words(scratch, {42}); };
    add_watch_range(memory, memory::WatchSet::reads, scratch, 4);
    // Loads from the watched word and stores 16 bytes further on; 42 arrives there only if the
    // write-back ran before the load.
    add({"D9000000 00100000", "D6000000 00100010"});
    apply_cheats(system);
    CHECK(read_words(scratch + 16, 1)[0] == 42);
    CHECK(!memory.hooks);
}
