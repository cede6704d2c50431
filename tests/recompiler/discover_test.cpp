/*
 * Runs discover_functions on small hand-assembled modules and checks which functions, entries and
 * instructions it finds, and which bytes it takes for data. Most tests write their code as a list
 * of words, in which branch, at and addresses work with word indices, and module_of turns the list
 * into a module with seeds where the walk begins. Further tests cover jump tables, doubtful
 * pointers and the scan of the gaps between functions, and use large or random input to bound the
 * work and the size of the result. The last ones cover hints: how their files are read and
 * written, and how gather_hints adds them to a module and discovers again.
 */
#include "recompiler/discover/discover.h"

#include <random>
#include <set>

#include <doctest/doctest.h>

#include "base/bytes.h"
#include "base/files.h"
#include "recompiler/abi/hints.h"
#include "recompiler/abi/library.h"
#include "recompiler/discover/hints.h"
#include "support/sandbox.h"

using namespace recompiler;

namespace {

using Words = std::vector<u32>;

constexpr u32 origin = 0x00100000;
constexpr u32 nop = 0xE1A00000;
constexpr u32 nop_if_equal = 0x01A00000;
constexpr u32 bx_lr = 0xE12FFF1E;
constexpr u32 push_r4_lr = 0xE92D4010;
/// Has a condition, so that the gap scan passes it over.
constexpr u32 filler = 0;

/// The address of word number `index`.
constexpr u32 at(u32 index) {
    return origin + 4 * index;
}

Words addresses(Words indices) {
    for (u32& index : indices) index = at(index);
    return indices;
}

// `from` and `to` are word indices. The PC reads two words ahead, so branch(0, 5) encodes 3. The
// mask keeps backward distances within 24 bits, and the top byte holds the condition and whether
// it is a call: 0xEA is b, 0xEB is bl and 0x0A is beq.
constexpr u32 branch(u32 from, u32 to, u32 top_byte = 0xEA) {
    return top_byte << 24 | ((to - from - 2) & 0xFFFFFF);
}

GuestModule module_of(const Words& words, std::vector<Seed> seeds = {{origin, StartKind::EntryPoint}}) {
    GuestModule module{.code_base = origin, .seeds = std::move(seeds)};
    for (const u32 word : words) base::append(module.code, word);
    return module;
}

// Thumb functions are listed by their odd address, although the map keeps them under the even one.
Words starts(const DiscoveryResult& found) {
    Words list;
    for (const auto& [start, function] : found.functions) list.push_back(start | function.thumb);
    return list;
}

} // namespace

TEST_CASE("a walk follows branches and calls, and steps around literals") {
    const auto found = discover_functions(module_of({
        branch(0, 5, 0x0A),                 // beq
        branch(1, 7, 0xEB),                 // bl
        0x112FFF1E,                         // bxne lr
        0xE51FF004,                         // ldr pc, [pc, #-4]
        at(8) + 1, branch(5, 0x5000, 0xEB), // bl, out of the module
        bx_lr, bx_lr,
        0x47702001, // Thumb: movs r0, #1; bx lr
    }));
    REQUIRE(starts(found) == Words{at(0), at(7), at(8) + 1});
    // Word 4 is missing because the load at word 3 reads it as an address. It leads to the Thumb
    // function at word 8.
    CHECK(found.functions.at(at(0)).instructions == addresses({0, 1, 2, 3, 5, 6}));
    // Word 5 is the target of the beq, and words 2 and 6 follow calls, where the callee comes
    // back. Word 3 is reached only by falling through the bxne, so it is no entry.
    CHECK(found.functions.at(at(0)).entries == addresses({0, 2, 5, 6}));
    CHECK(found.functions.at(at(7)).kind == StartKind::Traced);
    CHECK(found.functions.at(at(8)).instructions == Words{at(8), at(8) + 2});
    CHECK(found.byte_kinds[4 * 4] == ByteKind::data);
}

TEST_CASE("a table of addresses is bounded by the comparison before it, or by what is relocated") {
    GuestModule module =
        module_of({0xE3500001, 0x979FF100, bx_lr, at(6), at(7), at(8), bx_lr, bx_lr, 0x0120FF1E});
    // Reads the module by reference, so the changes below build on each other.
    const auto cases = [&] { return discover_functions(module).functions.at(origin).instructions; };
    // The table starts at word 3, two words behind the jump. The comparison with 1 lets through
    // the indices 0 and 1, so only words 6 and 7 are cases.
    CHECK(cases() == addresses({0, 1, 2, 6, 7}));

    // Byte 2 of the little-endian word holds the register, so the comparison now tests r1 and says
    // nothing about the index in r0. The table then runs on until word 6, which is not an address
    // in the module.
    module.code[2] = 0x51; // compares another register
    CHECK(cases() == addresses({0, 1, 2, 6, 7, 8}));

    // With a list of relocated words, a table entry has to be in it. Word 4 is not, so the table
    // ends after its first entry.
    module.relocated_words = Words{at(3)};
    CHECK(cases() == addresses({0, 1, 2, 6}));
}

TEST_CASE("a table of addresses lies where the ADR before its load says") {
    constexpr u32 load = 0xE791F100; // ldr pc, [r1, r0, lsl #2]
    const auto cases = [](const Words& words) {
        return discover_functions(module_of(words)).functions.at(origin).instructions;
    };
    // The PC at word 0 reads as word 2, so adding 4 places the table at word 3.
    const Words ahead = {0xE28F1004, nop, load, at(6), at(5), bx_lr, bx_lr}; // add r1, pc, #4
    CHECK(cases(ahead) == addresses({0, 1, 2, 5, 6}));
    // The PC at word 2 reads as word 4, and 12 bytes back is word 1. The table ends at word 2,
    // where the code begins, and the nop behind the load is not reached.
    const Words behind = {branch(0, 2), at(5), 0xE24F100C, load, nop, bx_lr}; // sub r1, pc, #12
    CHECK(cases(behind) == addresses({0, 2, 3, 5}));
    // The address goes to r2 but the load uses r1, so no table may be assumed.
    const Words none = {0xE28F2004, nop, load, at(6), at(5), bx_lr, bx_lr}; // add r2, pc, #4
    CHECK(cases(none) == addresses({0, 1, 2}));
}

TEST_CASE("a table that many jumps share is read once") {
    constexpr u32 half = 0x10000;
    Words words;
    // Each group of three makes a jump whose table begins three words after that of the group
    // before it, so nearly all tables overlap. Reading each to its end would take about 700
    // million steps. The comparison allows far more cases than there are words, so it does not
    // limit them.
    while (words.size() < half)
        words.insert(words.end(), {0xE28F1701, 0xE35004FF, 0x9791F100}); // add r1, pc, #4 * half; cmp; ldrls
    words.insert(words.end(), half, origin);
    // Only the code words are instructions. The second half consists of table entries, all of
    // which lead back to the origin.
    CHECK(discover_functions(module_of(words)).functions.at(origin).instructions.size() ==
          words.size() - half);
}

TEST_CASE("a table of branches is walked to its end and no further") {
    // The PC at word 0 reads as word 2, so word 1 is where the jump goes on when its condition
    // fails, and the table begins at word 2. The filler at word 3 is no branch and ends it.
    const auto found =
        discover_functions(module_of({0x908FF100, branch(1, 4), branch(2, 5), filler, bx_lr, bx_lr}));
    CHECK(found.functions.at(origin).instructions == addresses({0, 1, 2, 4, 5}));
}

TEST_CASE("an unrolled loop is entered at its plain instructions, or at every third") {
    // The first word multiplies r3 by 3, as r3 + r3 * 2, and the second adds r3 * 4 to the PC.
    constexpr u32 triple_r3 = 0x10833083, add_pc_r3 = 0x108FF103;
    const auto entries = [](u32 before, u32 body) {
        Words words{before, add_pc_r3, nop};
        words.insert(words.end(), 5, body);
        words.push_back(bx_lr);
        return discover_functions(module_of(words)).functions.at(origin).entries;
    };
    // The jump at word 1 counts from word 3. With the index tripled, only each third word from
    // there can be reached, which gives 3 and 6.
    CHECK(entries(triple_r3, nop) == addresses({0, 3, 6}));
    CHECK(entries(nop, nop) == addresses({0, 3, 4, 5, 6, 7}));
    // Here the body consists of addresses and not of plain instructions, so the jump adds no
    // entry.
    CHECK(entries(nop, at(8)) == addresses({0}));
}

TEST_CASE("a switch that counts instructions has the cases of its table, whatever that is made of") {
    constexpr u32 table = 0x00200000, compare_number = 0xE3500002, compare_r2 = 0xE1500002;
    const auto walked = [&](u32 compare, u32 load, std::vector<u8> constants) {
        GuestModule module = module_of({0xE59F3028, // ldr r3, =table
                                        0xE59F2028, // ldr r2, =2
                                        0xED9F3B09, // vldr d3, which is not r3
                                        compare, branch(4, 11, 0x8A), load,
                                        0xE08FF100, // add pc, pc, r0, lsl #2
                                        nop, bx_lr, bx_lr, bx_lr, bx_lr, table, 2, 0});
        module.constants = std::move(constants);
        module.constants_base = table;
        return discover_functions(module).functions.at(origin).instructions;
    };
    const Words all_but_7_and_9 = addresses({0, 1, 2, 3, 4, 5, 6, 8, 10, 11});
    // The bound may stand in the comparison itself or in r2, loaded from a literal that also holds
    // 2. Both must give three cases.
    for (const u32 compare : {compare_number, compare_r2}) {
        // The add counts from word 8, so the table values 0, 2 and 0 lead to words 8 and 10. Word
        // 11 is the default, and nothing leads to 7 or 9.
        CHECK(walked(compare, 0xE7D30000, {0, 2, 0}) == all_but_7_and_9);                // ldrb r0, [r3, r0]
        CHECK(walked(compare, 0xE19300B0, {0, 0, 2, 0, 0, 0}) == all_but_7_and_9);       // ldrh
        // 0xFC is -4 as a signed byte and leads back from word 8 to word 4, which is known
        // already. Read without its sign it would lead 252 words ahead, outside the module.
        CHECK(walked(compare, 0xE19300D0, {0, 2, 0xFC}) == all_but_7_and_9);             // ldrsb
        CHECK(walked(compare, 0xE19300F0, {0, 0, 2, 0, 0xFC, 0xFF}) == all_but_7_and_9); // ldrsh
    }
}

TEST_CASE("a Thumb switch has the cases of its table among the constants, and not the next function's") {
    constexpr u32 table = 0x00200000;
    GuestModule module = module_of(
        {
            0x4A02B500, // push {lr}; ldr r2, =table
            0x469F5813, // ldr r3, [r2, r0]; mov pc, r3
            0xBD002001, // movs r0, #1; pop {pc}
            table,
            0xBD002002, // movs r0, #2; pop {pc}
            0xBD00B500, // the next function
        },
        {{origin + 1}, {at(4), StartKind::Pointer}});
    // There is no comparison to bound this table. Its fourth pointer lies in the function at word
    // 5, behind a push of its own, and has to end it. The cases are even addresses because a move
    // to the PC keeps the Thumb state.
    module.constant_pointers = {
        {table, at(4)}, {table + 4, at(2) + 2}, {table + 8, at(2)}, {table + 12, at(5) + 2}};
    const DiscoveryResult found = discover_functions(module);
    // The seed at word 4 does not start a function of its own, because the switch reaches it as a
    // case.
    CHECK(starts(found) == Words{origin + 1});
    CHECK(found.functions.at(origin).entries == Words{origin, at(2), at(2) + 2, at(4)});
}

TEST_CASE("a Thumb switch that calls a helper has its cases in the bytes behind the call") {
    const auto found = discover_functions(module_of(
        {
            0xE806F000, // blx helper
            0x00040301, // the number of cases, 1; then where it and the default begin, in halfwords from here
            0x20032002, // movs r0, #2, which nothing reaches; movs r0, #3
            0x46C04770, // bx lr
            0xE55EC001, 0xE153000C, 0x37DE3003, 0x27DE300C, 0xE08E3083, 0xE12FFF13, // the helper
        },
        {{origin + 1}}));
    REQUIRE(starts(found) == Words{origin + 1, at(4)});
    // Offsets count from the byte that holds the number of cases, at byte 4 of the code. 3
    // halfwords further is byte 10, or at(2) + 2, and 4 halfwords further is byte 12, or at(3).
    // The helper is ARM code, so its start is even.
    CHECK(found.functions.at(origin).entries == Words{origin, at(2) + 2, at(3)});
}

TEST_CASE("a walk ends where an override takes over") {
    const auto found = discover_functions(module_of({branch(0, 2, 0x0A), nop, nop, branch(3, 2, 0x1A), bx_lr},
                                                    {{origin}, {at(2), StartKind::Override}}));
    // Word 2 is reached both by the branch and by falling through from word 1. Neither way may
    // draw the overridden code into the first function.
    CHECK(found.functions.at(origin).instructions == addresses({0, 1}));
    CHECK(found.functions.at(at(2)).instructions == addresses({2, 3, 4}));
}

TEST_CASE("many ways into one long run do not copy it without end, and hints not at all") {
    constexpr u32 ways = 100;
    // The longer run is also one that discovery tries to cut up.
    for (const u32 length : {5'000, 12'000}) {
        for (const StartKind kind : {StartKind::Export, StartKind::Hint}) {
            Words words(length, nop);
            words.push_back(bx_lr);
            std::vector<Seed> seeds;
            for (u32 way = 1; way <= ways; ++way) seeds.push_back({at(way), kind});
            seeds.push_back({origin});

            size_t instructions = 0;
            std::set<u32> entries;
            // Functions may overlap, so instructions are counted once for each function that holds
            // them, while the set counts each entry once.
            for (const auto& [start, function] : discover_functions(module_of(words, seeds)).functions) {
                instructions += function.instructions.size();
                entries.insert(function.entries.begin(), function.entries.end());
            }
            // If all 101 starts copied the rest of the run, the total would be near 100 times its
            // length. Exports may cost up to 9 times, but hints only become entries of code that
            // is already held.
            CHECK(instructions <= (kind == StartKind::Hint ? 1 : 9) * words.size());
            CHECK(entries.size() == ways + 1);
        }
    }
}

TEST_CASE("a pointer to something that does not look like code leaves no trace") {
    const auto follow_pointer = [](size_t conditional) {
        // The seed at word 2 is itself a conditional call, to word 1, and counts as the first of
        // the `conditional` instructions.
        Words words{bx_lr, filler, branch(2, 1, 0x0B)};
        words.insert(words.end(), conditional - 1, nop_if_equal);
        words.push_back(bx_lr);
        return discover_functions(module_of(words, {{at(2), StartKind::Pointer}}));
    };
    CHECK(starts(follow_pointer(14)) == addresses({0, 1, 2}));

    const DiscoveryResult rejected = follow_pointer(15);
    CHECK(starts(rejected) == addresses({0}));
    // Only the 4 bytes of the return at word 0 remain marked as code. The rejected walk has to
    // take back its own marks and also the function at word 1 that it called.
    CHECK(std::count(rejected.byte_kinds.begin(), rejected.byte_kinds.end(), ByteKind::instruction) == 4);

    // Ten Thumb instructions that go nowhere count only when one of them is a push.
    Words thumb(5, 0x20012001);
    CHECK(discover_functions(module_of(thumb, {{origin + 1, StartKind::Pointer}})).functions.empty());
    // The low halfword comes first, so this puts `push {r4, lr}` in front.
    thumb[0] = 0x2001B510;
    CHECK(starts(discover_functions(module_of(thumb, {{origin + 1, StartKind::Pointer}}))) ==
          Words{origin + 1});
}

TEST_CASE("where a pointer leads into known code, that code gets an entry") {
    const auto found =
        discover_functions(module_of({nop, nop, nop, bx_lr, filler, branch(5, 2)},
                                     {{at(1), StartKind::Pointer}, {at(5), StartKind::Pointer}, {origin}}));
    REQUIRE(starts(found) == addresses({0, 5}));
    // Word 1 becomes an entry through the pointer and word 2 through the branch at word 5,
    // although both pointers are listed before the function that holds the code.
    CHECK(found.functions.at(at(0)).entries == addresses({0, 1, 2}));
    // The branch leaves for the other function, so the code from word 2 on is not copied into this
    // one.
    CHECK(found.functions.at(at(5)).instructions == addresses({5}));
}

TEST_CASE("the gap scan takes pushes anywhere, and other code only behind something known") {
    const auto found =
        discover_functions(module_of({bx_lr, bx_lr, filler, bx_lr, 0xE92D0000, push_r4_lr, bx_lr, bx_lr}));
    // Word 1 lies directly behind known code and word 7 behind the function with the push. Word 3
    // follows only the filler, and the push at word 4 has an empty register list, so neither is
    // taken.
    CHECK(starts(found) == addresses({0, 1, 5, 7}));

    // Each of these functions needs a pass of its own.
    CHECK(discover_functions(module_of(Words(100'000, bx_lr))).functions.size() == 100'000);
}

TEST_CASE("a giant function is cut at its far branches") {
    const auto chain = [](u32 link_size) {
        Words words(3 * 4200, filler);
        for (u32 link = 0; link < 3; ++link) {
            const u32 first = link * 4200;
            // The filler is conditional, so a walk runs through it to the return. The branch of
            // the last link leads past the end of the module.
            words[first] = branch(first, first + 4200, 0x0A);
            words[first + link_size] = bx_lr;
        }
        return discover_functions(module_of(words));
    };
    // Three links of 3333 instructions make 9999, which may stay together. Those of 4001 make
    // 12003 and are cut, though the branches reach equally far in both.
    CHECK(starts(chain(3332)) == addresses({0}));

    const DiscoveryResult cut = chain(4000);
    REQUIRE(starts(cut) == addresses({0, 4200, 8400}));
    for (const auto& [start, function] : cut.functions) CHECK(function.instructions.size() == 4001);
}

TEST_CASE("functions that end in calls of each other all keep their code when they are cut apart") {
    constexpr u32 count = 2000, size = 40;
    std::mt19937 random;
    Words words(count * size, nop);
    std::vector<Seed> seeds;
    for (u32 end = size; end <= words.size(); end += size) {
        // The random number picks a function and is then multiplied by its size, so each branch
        // leads to the start of one. The generator has its default seed, so each run gets the same
        // calls.
        for (const u32 from : {end - 7, end - 4}) words[from] = branch(from, random() % count * size, 0x0A);
        words[end - 1] = bx_lr;
        seeds.push_back({at(end - size)});
    }
    const FunctionMap functions = discover_functions(module_of(words, seeds)).functions;
    // Cutting may move code into another function, so a seed does not have to remain a start, but
    // it must still be an entry somewhere.
    for (const Seed& seed : seeds) REQUIRE(has_entry(functions, seed.value));
}

TEST_CASE("any bytes at any address give well-formed functions") {
    std::mt19937 random;
    // Covers an address of zero, an odd one, and one at which the 0x1003 bytes run past the end of
    // the 32-bit range.
    for (const u32 base : {0u, 0x181u, origin, 0xFFFFF000u}) {
        GuestModule module{.code_base = base};
        for (int i = 0; i < 0x1003; ++i) module.code.push_back(u8(random()));
        // Some seeds fall behind the end of the module, and they may be odd or of another kind
        // than the code there suggests.
        for (int i = 0; i < 200; ++i)
            module.seeds.push_back({u32(base + random() % 0x1100), StartKind(random() % 4)});

        for (const auto& [start, function] : discover_functions(module).functions) {
            const Words& all = function.instructions;
            // Finding no neighbours where the first is equal or greater proves that the addresses
            // rise strictly, without duplicates. std::includes below needs this order.
            CHECK(std::adjacent_find(all.begin(), all.end(), std::greater_equal{}) == all.end());
            CHECK(std::includes(all.begin(), all.end(), function.entries.begin(), function.entries.end()));
            // A whole instruction has to fit, and not just its first byte.
            CHECK(std::all_of(all.begin(), all.end(),
                              [&](u32 a) { return module.contains(a, function.thumb ? 2 : 4); }));
        }
    }
}

TEST_CASE("hints are read leniently and written in one form") {
    // A repeated 0x prefix, a plus sign and spaces around the number are accepted. A capital X, a
    // minus sign, a lone plus and 100000000, which needs 33 bits, drop their line and nothing
    // else.
    CHECK(contract::parse_hint_lines("0x0x10\n+20\nzz\n#30\n0X40\n-1\n+\n100000000\n  0x00100001 \r\nfF") ==
          Words{0x10, 0x20, 0x00100001, 0xFF});

    const TempFolder temp;
    REQUIRE(contract::write_hints_file(contract::hints_path(temp / "A.dll"), {0x0010A2C5, 0x00100000}));
    CHECK(*base::read_text_file(temp / "A.hints") ==
          "# where Morvek interpreted this title's code, odd for Thumb, which tolvane build recompiles\n"
          "00100000\n0010A2C5\n");
    // 0xFF occurs in no UTF-8 text. It makes the whole file count as empty, including the valid
    // first line.
    REQUIRE(base::write_file(temp / "A.hints", "10\n\xFF"));
    CHECK(contract::read_hints(temp / "A.hints").empty());

    // Numbers count only under a heading with both values, in hexadecimal. Comments and blank
    // lines do not end a section, but a heading with another or a missing second value does, and a
    // later match opens it again.
    CHECK(section_hints("1\n= aB 12 a remark\n2\n# still\n\n3\n=ab 13\n4\n= ab\n5\n=+AB\t12\n6", 0xAB,
                        0x12) == Words{2, 3, 6});
}

TEST_CASE("a hint wins back code that was taken for a literal") {
    // After a call that never returns, a constant passes for a load from the code that follows.
    const Words words = {branch(0, 3, 0xEB), 0xE59F0004, bx_lr, branch(3, 3), nop, bx_lr};
    const auto found = discover_functions(module_of(words, {{origin}, {at(4), StartKind::Hint}}));
    CHECK(found.functions.at(at(4)).instructions == addresses({4, 5}));
}

TEST_CASE("what is called is code, even where data before it passed for a load from there") {
    // The constant follows a call that never returns.
    const Words words = {branch(0, 3, 0xEB), 0xE59F0004, bx_lr, branch(3, 3), nop, bx_lr,
                         branch(6, 4, 0xEB), bx_lr};
    const auto found = discover_functions(module_of(words, {{origin}, {at(6)}}));
    // Word 1 marks word 4 as data in the same way, but the call at word 6 outweighs it without any
    // hint.
    CHECK(found.functions.at(at(4)).instructions == addresses({4, 5}));
}

TEST_CASE("hints that start no function yet become seeds") {
    const TempFolder temp;
    const ScopedVariable data("APPDATA", base::path_to_text(temp.path));
    REQUIRE(base::create_folders(temp / "tolvane"));
    REQUIRE(contract::write_hints_file(temp / "tolvane/00000000000000AB.hints",
                                       {at(0), at(2), at(3) + 1, at(4)}));

    GuestModule module = module_of({bx_lr, filler, bx_lr, 0x4770});
    // Discovery has to come first, because gather_hints compares the hints with its result and
    // updates both the module and the result.
    DiscoveryResult found = discover_functions(module);
    CHECK(gather_hints(0xAC, module, found) == 0);
    // Word 0 already starts a function and word 4 lies outside the four words of code, so only
    // word 2 and the Thumb code at word 3 are new.
    CHECK(gather_hints(0xAB, module, found) == 2);
    CHECK(starts(found) == Words{at(0), at(2), at(3) + 1});
    // The seeds of the last call are now functions, so the same file adds nothing. A caller can
    // repeat until the count is 0.
    CHECK(gather_hints(0xAB, module, found) == 0);

    REQUIRE(contract::write_hints_file(contract::hints_path(temp.path / contract::library_file_name(0xAB)),
                                       {at(1)}));
    // Hints next to the library in the given folder are read as well, and word 1 is the only one
    // that starts no function yet.
    CHECK(gather_hints(0xAB, module, found, temp.path) == 1);
}
