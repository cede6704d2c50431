// A cheat file: read, written and read again, then run against a title's memory.
// Watches: core/cheats/*.cpp memory/access.cpp base/text.cpp
#include "core/cheats/cheat_file.h"
#include "core/cheats/engine.h"
#include "core/cheats/enhancements.h"
#include "fuzz/target.h"
#include "support/bare_console.h"

using namespace core;

namespace {

// Reads the input as text with the parsers for enhancements and for cheats, then runs the
// resulting cheats on a bare console. The list must first survive being formatted and parsed
// again, judged by name, notes, lines and enabled state. It is then switched on and applied,
// reversed, switched off and applied again, after which the scratch memory must hold zeros as it
// did before.
bool is_same(const Cheat& a, const Cheat& b) {
    return std::tie(a.name, a.notes, a.lines, a.enabled) == std::tie(b.name, b.notes, b.lines, b.enabled);
}

struct Cheats : FuzzTarget {
    Seeds seeds() override {
        return seeds_of_texts(
            {"[Writes]\n*verev_enabled\n*A note.\n00100004 00000063\n10100FFF 0000ABCD\n"
             "2010FFFF 00000001\nE0100020 00000009\n01020304 05060708\n09000000 00000000\n",
             "[Conditions]\r\n30100000 00000001\r\n90100000 FF000000\r\nDD000000 00000000\r\n"
             "B0100004 00000000\r\nD0000000 00000000\r\nD2000000 00000000\r\n",
             "D3000000 00100000\nD9000000 00000004\nC0000000 00000008\nD4000000 00000001\n"
             "D7000000 0000FFF8\nDC000000 00000001\nD1000000 00000000\n",
             "= 0000000000000001 A title\nWide | any | Ada | A note.\n00100000 00000001\n"});
    }

    void feed(Input input) override {
        const std::string_view text = base::text_of(input);
        parse_enhancements(1, "rev0", text);
        // A reference to the system's own list, so the flags and the order changed below are what
        // apply_cheats works on. The round trip has to be checked before those flags are
        // overwritten.
        std::vector<Cheat>& cheats = console.system.cheats = parse_cheat_text(text);
        promised(std::ranges::equal(cheats, parse_cheat_text(format_cheat_text(cheats)), is_same),
                 "a saved file gives the same cheats");

        // The console outlives each input, so its scratch memory is cleared before the next cheats
        // run.
        console.write_bytes(BareConsole::scratch, zeros);
        for (Cheat& cheat : cheats) cheat.enabled = cheat.is_enhancement = true;
        apply_cheats(console.system);
        // Cheats that change the same byte must put it back in the reverse order.
        std::ranges::reverse(cheats);
        for (Cheat& cheat : cheats) cheat.enabled = false;
        apply_cheats(console.system);
        promised(console.read_bytes(BareConsole::scratch, BareConsole::scratch_size) == zeros,
                 "an enhancement that is switched off leaves nothing behind");
    }

    BareConsole console;
    const std::vector<u8> zeros = std::vector<u8>(BareConsole::scratch_size);
};

const Listed<Cheats> listed("cheats");

} // namespace
