/*
 * Checks how whole units of code become a set of C files: which functions are kept or folded, how
 * entries, origins and overrides are listed, and where one code file ends and the next begins.
 * Most tests build a FunctionMap by hand with straight and a module with word_module, pass them as
 * CodeUnits to write_unit, and search the returned files with holds. The others test the steps
 * before it, select_functions and trace_origins, or the streaming form that hands over one file at
 * a time. The last two tests work on much larger input and guard the text as a whole, by comparing
 * runs with different thread counts and by a checksum.
 */
#include "recompiler/codegen/unit.h"

#include <doctest/doctest.h>

#include "base/bytes.h"
#include "base/hash.h"
#include "recompiler/codegen/origins.h"
#include "recompiler/codegen/select.h"
#include "support/bare_program.h"
#include "support/random_instructions.h"
#include "support/word_module.h"

using namespace recompiler;

namespace {

/// `count` adjacent instructions that can be entered at their start, and at `more_entries`.
FunctionMap::value_type straight(u32 start, u32 count, std::vector<u32> more_entries = {},
                                 bool thumb = false) {
    DiscoveredFunction function{{}, std::move(more_entries), thumb};
    // Addresses advance by 4 even for a Thumb function, so `count` gives the same extent in bytes
    // for both instruction sets.
    for (u32 i = 0; i < count; ++i) function.instructions.push_back(start + i * 4);
    // The start goes in front of the other entries. Entries stay sorted only if the caller lists
    // `more_entries` in ascending order, all above `start`.
    function.entries.insert(function.entries.begin(), start);
    return {start, function};
}

std::string names_of(std::span<const GeneratedFile> files) {
    std::string names;
    for (const GeneratedFile& file : files) names += file.name + " ";
    return names;
}

// False also when there is no file of that name, so a negated check passes if the file is missing
// altogether.
bool holds(std::span<const GeneratedFile> files, std::string_view name, std::string_view text) {
    return std::any_of(files.begin(), files.end(), [&](const GeneratedFile& file) {
        return file.name == name && file.contents.find(text) != std::string::npos;
    });
}

} // namespace

TEST_CASE("a long function inside another is folded into the outermost") {
    // The function at 0x1000 covers 0x1000 to 0x1640. 0x1200 is listed only by 0x1100, which is
    // itself folded, so both end up in 0x1000. At 128 instructions 0x1204 is just too short to
    // fold, while 129 are enough. 0x6400 is listed too, but it runs to 0x6720, beyond the end of
    // 0x6000 at 0x64B0.
    const FunctionMap functions = {
        straight(0x1000, 400, {0x1100}),
        straight(0x1100, 300, {0x1200, 0x1204}),
        straight(0x1200, 129),
        straight(0x1204, 128),
        straight(0x1208, 200), // nobody lists it
        straight(0x4000, 300, {0x4004}, true),
        straight(0x4004, 200), // the other instruction set
        straight(0x6000, 300, {0x6400}),
        straight(0x6400, 200), // it sticks out
        {0x8000, {}},
    };
    const Selection selection = select_functions(functions, "m001_");
    CHECK(selection.folded == std::map<u32, u32>{{0x1100, 0x1000}, {0x1200, 0x1000}});
    // Ten functions less the two folded ones and the empty one at 0x8000.
    CHECK(selection.kept.size() == 7);
    // A folded start stays in the names but leads to the function that took it in. Thumb functions
    // are looked up by their odd address, as in 0x4001.
    CHECK(selection.names.at(0x1200) == "m001_f_00001000");
    CHECK(selection.names.at(0x1204) == "m001_f_00001204");
    CHECK(selection.names.at(0x4001) == "m001_t_00004000");
    CHECK(!selection.names.contains(0x8000));
}

TEST_CASE("origins hash each byte once and leave out what no function holds") {
    // The last words are Thumb: a BL pair, then a BL prefix that the code's end cuts off.
    const GuestModule image = word_module(0x100, {1, 2, 3, 4, 5, 6, 0xF800F000, 0xF0000000}, {});
    // The first two functions share the word at 0x108, the second skips 0x110, and the Thumb one
    // skips the halfword at 0x11C.
    const FunctionMap functions = {straight(0x100, 3),
                                   {0x108, {{0x108, 0x10C, 0x114}, {0x108}}},
                                   {0x118, {{0x118, 0x11E}, {0x118}, true}}};
    const UnitOrigins origins = trace_origins(image, select_functions(functions, "").kept);

    std::string text;
    for (const contract::Piece& piece : origins.pieces) {
        text += fmt::format("{:X}-{:X} ", piece.start, piece.end);
        // A piece must be hashed from the module's own bytes. The code begins at 0x100, so that is
        // subtracted from the addresses to get offsets.
        CHECK(piece.hash ==
              base::fnv1a(std::span(image.code).subspan(piece.start - 0x100, piece.end - piece.start)));
    }
    for (const contract::Origin& origin : origins.functions) {
        text += fmt::format("| {:X}: ", origin.start);
        // `first` and `count` select a function's runs from one list that all functions share. A
        // run in turn names a half-open range of pieces.
        for (const contract::Run& run : std::span(origins.runs).subspan(origin.first, origin.count))
            text += fmt::format("{}-{} ", run.first, run.end);
    }
    // Bytes are cut wherever the set of functions that hold them changes, so 0x108 to 0x10C is a
    // piece of its own that both functions refer to. Pieces 2 and 3 have adjacent numbers but a
    // gap between their addresses, so function 0x108 needs two runs, 1-3 and 3-4. The cut-off BL
    // prefix at 0x11E counts as 2 bytes.
    CHECK(text ==
          "100-108 108-10C 10C-110 114-118 118-11C 11E-120 | 100: 0-2 | 108: 1-3 3-4 | 118: 4-5 5-6 ");
}

TEST_CASE("files close at 5000 instructions and may hold two units") {
    const GuestModule image = word_module(0, std::vector<u32>(5002, 0xE320F000), {});
    // 4999 instructions and the single one at 0x4E1C fill the first file to exactly 5000. The
    // function at 0x4E20 opens the second, which has room for the module's function too.
    const FunctionMap executable = {straight(0, 4999), straight(0x4E1C, 1), straight(0x4E20, 2)},
                      module = {straight(0, 1)}, none;
    const CodeUnit units[] = {
        {image, executable, std::nullopt}, {image, none, "empty"}, {image, module, "small"}};
    const auto files = write_unit(units, {});

    CHECK(names_of(files) ==
          "recomp.h functions.h m001_functions.h m002_functions.h entries.c code000.c code001.c ");
    CHECK(holds(files, "code000.c", "uint32_t f_00004E1C(Context *ctx) {"));
    // The second file holds code of the executable and of `small`, so it declares the tables of
    // these two and nothing of the empty unit m001.
    CHECK(files.back().contents.starts_with("#include \"recomp.h\"\n"
                                            "#pragma GCC push_options\n#pragma GCC reset_options\n"
                                            "extern RECOMP_HIDDEN uint8_t recomp_stale[];\n"
                                            "extern RECOMP_HIDDEN uint32_t recomp_starts[];\n"
                                            "extern uint32_t m002_base;\n"
                                            "extern RECOMP_HIDDEN uint8_t m002_recomp_stale[];\n"
                                            "extern RECOMP_HIDDEN uint32_t m002_recomp_starts[];\n"
                                            "#pragma GCC pop_options\n\nuint32_t f_00004E20("));
    CHECK(holds(files, "code001.c", "\nuint32_t m002_f_00000000("));
    // A unit without functions still gets its row, filled with zeros, so that the rows stay in
    // step with the unit numbers.
    CHECK(holds(files, "entries.c", "    {0, 0, 0, 0, 0, 0, m001_recomp_stale, m001_recomp_starts},\n"));
    // 0x4E28 is the size of the module's code, 5002 words of 4 bytes, and 1 is the number of its
    // entries.
    CHECK(holds(files, "entries.c", "    {\"small\", &m002_base, 0x4E28u, 1, m002_entries},\n"));
    CHECK(!holds(files, "recomp.h", "#include \""));
}

TEST_CASE("a code file declares the functions that it calls, once, whichever file they are in") {
    // The first two functions, `bl; b` and `bl`, call the third, `bx lr`.
    const GuestModule image = word_module(0, {0xEB000001, 0xEA000000, 0xEBFFFFFF, arm_return}, {0, 8, 12});
    const FunctionMap functions = discover_functions(image).functions;
    const CodeUnit unit{image, functions, std::nullopt};
    const std::string code = write_unit({&unit, 1}, {}).back().contents;
    const std::string_view declarations =
        std::string_view(code).substr(0, code.find("#pragma GCC pop_options"));
    CHECK(declarations.find("uint32_t f_0000000C(Context *ctx);") != declarations.npos);
    // The first mention of the callee is also the last declaration of any function, so no second
    // declaration of it can follow.
    CHECK(declarations.find("uint32_t f_0000000C") == declarations.rfind("uint32_t f_"));
}

TEST_CASE("a large unit keeps its numbering from first file to last, and stops at a file that is refused") {
    // With 5000 instructions each, every function fills a file of its own, so file number,
    // function number and start address advance together.
    constexpr u32 count = 60, length = 5000;
    const GuestModule image = word_module(0, std::vector<u32>(count * length, 0xE320F000), {});
    FunctionMap functions;
    for (u32 i = 0; i < count; ++i) functions.insert(straight(i * length * 4, length));
    const CodeUnit unit{image, functions, std::nullopt};

    u32 taken = 0;
    const auto take = [&](const GeneratedFile& file) -> base::Result<void> {
        CHECK(file.name == fmt::format("code{:03}.c", taken));
        // The index into recomp_starts continues from file to file. File 2, for example, must use
        // recomp_starts[2] for the function at 2 * 5000 * 4 = 0x9C40.
        CHECK(file.contents.find(fmt::format("recomp_starts[{}])) goto L_{:08X};", taken,
                                             taken * length * 4)) != std::string::npos);
        // Refuses the file before the last one, so the final count shows that the remaining file
        // was not offered afterwards.
        if (++taken == count - 1) return base::fail("the disk is full");
        return {};
    };
    CHECK(stream_unit({&unit, 1}, {}, take).error().message == "the disk is full");
    CHECK(taken == count - 1);
}

TEST_CASE("overrides take entries over, and shared entries go to the lowest start") {
    const GuestModule image = word_module(0x100, std::vector<u32>(8, arm_return), {});
    // 0x104 is an entry of the first function and the start of the second, and 0x108 is an entry
    // of both.
    const FunctionMap functions = {straight(0x100, 4, {0x104, 0x108}), straight(0x104, 4, {0x108}),
                                   straight(0x118, 1)};
    const CodeUnit units[] = {{image, functions, std::nullopt}, {image, functions, "Field"}};
    // The executable can be named by the word or by leaving the unit out. There is no function at
    // 0x201, and `field` differs in case from the module's name.
    const OverrideSpec overrides[] = {{"override_a", "original_a", "executable", 0x118},
                                      {"override_b", "original_b", std::nullopt, 0x201},
                                      {"override_c", "original_c", "Field", 0x104},
                                      {"override_d", "original_d", "field", 0x100}};
    const auto files = write_unit(units, overrides);

    // 0x104 goes to the function that starts there, and only 0x108, where neither starts, goes to
    // the lowest one. The override at 0x201 gets an entry although no code was found there.
    CHECK(holds(files, "entries.c",
                "recomp_entries[] = {\n    {0x00000100u, f_00000100},\n    {0x00000104u, f_00000104},\n"
                "    {0x00000108u, f_00000100},\n    {0x00000118u, override_a},\n    {0x00000201u, "
                "override_b},\n};\n"));
    // One owner for each of the five entries above, as the index of the function. Entries that an
    // override took have none, which is marked by the largest 32-bit value.
    CHECK(holds(files, "entries.c",
                " origin_owners[] = {\n    0u,\n    1u,\n    0u,\n    4294967295u,\n    4294967295u,\n};"));
    // A module's address is known only at run time, so the wrapper adds 0x104 to its base. It sets
    // r15 and the instruction set before it calls the function.
    CHECK(holds(files, "overrides.h",
                "static inline uint32_t original_c(Context *ctx) {\n    ctx->r[15] = m001_base + 0x104u;\n"
                "    ctx->thumb = 0;\n    return m001_f_00000104(ctx);\n}\n"));
    CHECK(holds(files, "overrides.h", "original_a"));
    // Without a function at the address there is nothing that the original could call, so only the
    // override itself is listed.
    CHECK(!holds(files, "overrides.h", "original_b"));
    CHECK(!holds(files, "entries.c", "override_d"));
}

TEST_CASE("a module's name cannot end its string") {
    const GuestModule image;
    const FunctionMap none;
    const CodeUnit units[] = {{image, none, std::nullopt}, {image, none, "a\"};\\\n?\xC3\xA9"}};
    // The quote, backslash, line feed, question mark and both bytes of the accented letter become
    // octal escapes. These end after three digits at the latest, so a digit that follows in the
    // name could not be drawn into one.
    CHECK(holds(write_unit(units, {}), "entries.c", R"(    {"a\042};\134\012\077\303\251", &m001_base)"));
}

TEST_CASE(
    "compiled programs give the same text on any number of threads, with nothing left to the interpreter") {
    const DiscoveredProgram program("workloads");
    base::WorkPool alone(0), many(7);
    const auto files = program.sources(alone);
    // The extra parentheses make doctest see a single bool, so it does not try to print two whole
    // sets of files.
    CHECK((files == program.sources(many)));
    for (const GeneratedFile& file : files) {
        if (file.name.starts_with("code")) CHECK(file.contents.find("INTERPRET(") == std::string::npos);
    }
}

TEST_CASE("new text comes with a new generation") {
    // Installed libraries hold the old text. Raise recomp_generation, so that players recompile, and put the
    // new numbers here; if the text computes the same and is no faster, only change the checksum.
    Random random;
    std::vector<u32> words;
    for (const InstructionRow& row : arm_rows())
        for (int i = 0; i < 20; ++i) words.push_back(random_opcode(random, row));
    // The Thumb words follow the ARM words directly, so this address ends the first function and
    // starts the second.
    const u32 thumb_start = 0x1000 + static_cast<u32>(words.size()) * 4;
    for (const InstructionRow& row : thumb_rows())
        for (int i = 0; i < 20; ++i) words.push_back(random_opcode(random, row));

    // Makes each address an instruction, whatever the word there is. In Thumb code this also takes
    // the second halfword of a 32-bit instruction as an instruction of its own.
    const auto every = [](u32 start, u32 end, u32 size) {
        DiscoveredFunction function{{}, {start}, size == 2};
        for (u32 address = start; address < end; address += size) function.instructions.push_back(address);
        return function;
    };
    const GuestModule image = word_module(0x1000, words, {});
    const FunctionMap functions = {
        {0x1000, every(0x1000, thumb_start, 4)},
        {thumb_start, every(thumb_start, 0x1000 + static_cast<u32>(words.size()) * 4, 2)},
    };
    std::string text;
    // entries.c stays out of the checksum, so a change to the entry tables alone does not show
    // here.
    for (const GeneratedFile& file : write_unit(std::vector{CodeUnit{image, functions, {}}}, {}))
        if (file.name != "entries.c") text += file.contents;
    // The checksum depends on the exact sequence of random words. A new instruction row, another
    // order of rows or another count changes it even if the generator writes the same text for
    // each instruction.
    CHECK(std::pair(contract::recomp_generation, fmt::format("{:08X}", base::fnv1a(base::bytes_of(text)))) ==
          std::pair(9u, std::string("A65CEF1D9F708EEB")));
}
