/*
 * Feeds hand-assembled ARM and Thumb instructions to classify_arm and classify_thumb and compares
 * each ControlClass with an expected one. Both tests loop over a table of Case rows and pass the
 * results to check, which attaches the row's text to a failure. The cases share one address, which
 * the ARM test rounds down to a word boundary, and the expected targets are absolute addresses
 * worked out from it. Only the Thumb test looks at the length, because there it varies.
 */
#include <string>

#include "recompiler/discover/classify.h"

#include <doctest/doctest.h>

using namespace recompiler;
using enum ControlKind;

namespace {

// Aligned to a halfword but not to a word, so that the Thumb literal load proves the rounding of
// the PC: 0x1002 + 4 is 0x1006, rounded down to 0x1004, and the offset 4 gives 0x1008.
constexpr u32 address = 0x1002;

struct Case {
    const char* text;
    u32 code;
    ControlClass expected;
};

// Compares field by field, so that a failure names the field. Members that a row leaves out are
// compared too, with the defaults of ControlClass.
void check(const Case& each, const ControlClass& found) {
    INFO(std::string(each.text));
    CHECK(found.kind == each.expected.kind);
    CHECK(found.link == each.expected.link);
    CHECK(found.target == each.expected.target);
    CHECK(found.size == each.expected.size);
    CHECK(found.condition == each.expected.condition);
}

} // namespace

TEST_CASE("ARM instructions are classified") {
    const Case cases[] = {
        {"bne .", 0x1AFFFFFE, {.kind = Branch, .target = 0x1000, .condition = 1}},
        {"bl .+12", 0xEB000001, {.kind = Branch, .link = true, .target = 0x100C}},
        {"blx .+10", 0xFB000000, {.kind = BranchExchangeImmediate, .target = 0x100A, .condition = 15}},
        {"pld [pc]", 0xF5DFF000, {.condition = 15}},
        {"bx lr", 0xE12FFF1E, {Return}},
        {"blx lr", 0xE12FFF3E, {.kind = BranchRegister, .link = true, .target = 14}},
        {"movs pc, lr", 0xE1B0F00E, {Return}},
        {"mov pc, lr, lsl #2", 0xE1A0F10E, {PcWrite}},
        {"sub pc, lr, #4", 0xE24EF004, {PcWrite}},
        {"msr cpsr_f, r0", 0xE128F000, {}},
        {"addls pc, pc, r0, lsl #2", 0x908FF100, {.kind = AddPcTable, .condition = 9}},
        {"ldr pc, [pc, r3, lsl #2]", 0xE79FF103, {.kind = LoadPcTable, .target = 3}},
        {"ldr pc, [r1, r3, lsl #2]", 0xE791F103, {.kind = LoadPcTable, .target = 3}},
        {"ldr pc, [sp, r3, lsl #2]", 0xE79DF103, {PcWrite}},
        {"ldr pc, [pc, r3]", 0xE79FF003, {PcWrite}},
        {"ldr pc, [pc, #-4]", 0xE51FF004, {.kind = LoadPcLiteral, .target = 0x1004}},
        {"ldr pc, [sp], #4", 0xE49DF004, {Return}},
        {"ldr pc, [sp, #4]!", 0xE5BDF004, {PcWrite}},
        {"pop {r4, pc}", 0xE8BD8010, {Return}},
        {"ldm r0!, {pc}", 0xE8B08000, {PcWrite}},
        {"push {pc}", 0xE92D8000, {}},
        {"ldr r1, [pc, #8]", 0xE59F1008, {.kind = LiteralLoad, .target = 0x1010, .size = 4}},
        {"ldrb r1, [pc, #8]", 0xE5DF1008, {.kind = LiteralLoad, .target = 0x1010, .size = 1}},
        {"vldr d0, [pc, #-8]", 0xED1F0B02, {.kind = LiteralLoad, .target = 0x1000, .size = 8}},
        {"svceq 0x14", 0x0F000014, {.kind = Supervisor, .condition = 0}},
        {"ldrh pc, [r0]", 0xE1D0F0B0, {}},
        {"smmul r0, r1, r2", 0xE750F211, {}},
    };
    // The ARM PC reads as the instruction's address plus 8, so at 0x1000 the row `bl .+12`, with
    // an offset of one word, gives 0x1008 + 4 = 0x100C.
    for (const Case& each : cases) check(each, classify_arm(each.code, address & ~3u));
}

TEST_CASE("Thumb instructions are classified") {
    // The second halfword stands above the first.
    const Case cases[] = {
        {"ldr r0, [pc, #4]", 0x4801, {.kind = LiteralLoad, .target = 0x1008, .size = 4}},
        {"beq .", 0xD0FE, {.kind = Branch, .target = 0x1002, .condition = 0}},
        {"b .-2", 0xE7FD, {.kind = Branch, .target = 0x1000}},
        {"udf", 0xDE00, {Undefined}},
        {"svc 1", 0xDF01, {.kind = Supervisor, .condition = 15}},
        {"bl .", 0xFFFEF7FF, {.kind = Branch, .link = true, .target = 0x1002}},
        {"blx .+2", 0xE800F000, {.kind = BranchExchangeImmediate, .target = 0x1004}},
        {"a prefix, then bx lr", 0x4770F000, {Undefined}},
        {"a wide push", 0xE92D, {Undefined}},
        {"pop {pc}", 0xBD00, {Return}},
        {"bx lr", 0x4770, {Return}},
        {"mov pc, lr", 0x46F7, {Return}},
        {"bx pc", 0x4778, {.kind = BranchRegister, .target = 15}},
        {"blx r3", 0x4798, {.kind = BranchRegister, .link = true, .target = 3}},
        {"add pc, r0", 0x4487, {PcWrite}},
        {"push {lr}", 0xB500, {}},
    };
    for (const Case& each : cases) {
        // The low half of `code` is the first halfword. A 16-bit row therefore passes 0 as its
        // second halfword, still flagged as present.
        const ControlClass found = classify_thumb(u16(each.code), true, u16(each.code >> 16), address);
        check(each, found);
        // A second halfword alone does not make the length 4: `a prefix, then bx lr` has one, but
        // the pair is Undefined, so only the 2 bytes of the prefix count.
        CHECK(found.length == (each.code >> 16 != 0 && found.kind != Undefined ? 4 : 2));
    }
    // F000 F800 would be a complete BL pair. With the flag false the second halfword must be
    // ignored, which leaves a lone prefix.
    CHECK(classify_thumb(0xF000, false, 0xF800, address).kind == Undefined);
}
