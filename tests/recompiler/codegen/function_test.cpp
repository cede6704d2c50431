// The text of single functions. What the text computes is proven in tests/reference; these tests are about
// decisions that only cost time when they go wrong: spans, what is stored where, what is interpreted.
#include <algorithm>

#include "recompiler/codegen/function.h"

#include <doctest/doctest.h>

#include "base/text.h"
#include "recompiler/codegen/locals.h"
#include "support/random_instructions.h"
#include "support/word_module.h"

using namespace recompiler;

namespace {

constexpr u32 start = 0x00100000;

// Runs the stages from discovery to text on one small module whose only seed is its first word.
// Just the first kept function is written, so code that a test wants to see must belong to that
// one. The empty prefix gives names such as f_00100000.
WrittenFunction translate(const std::vector<u32>& words) {
    const GuestModule image = word_module(start, words, {start});
    const FunctionMap functions = discover_functions(image).functions;
    const Selection selection = select_functions(functions, "");
    return write_function({image, selection.names, "", false}, selection.kept.at(0), 0);
}

/// The lines that hold one of the marks, trimmed and joined by line feeds.
std::string lines_with(std::string_view text, std::initializer_list<std::string_view> marks) {
    std::vector<std::string_view> found;
    for (const std::string_view line : base::split_lines(text)) {
        // A line that holds several marks is still listed once, and the lines keep the order of
        // the text, so the expected strings also pin the order of the generated statements.
        if (std::any_of(marks.begin(), marks.end(), [&](auto mark) { return line.find(mark) != line.npos; }))
            found.push_back(base::trim(line));
    }
    return fmt::to_string(fmt::join(found, "\n"));
}

/// What `SYNC_OUT` stores, except the budget, as it is defined at the first line with `mark`.
std::string stored_at(std::string_view text, std::string_view mark) {
    // SYNC_OUT is redefined along the text, so the definition in force at the mark is the last one
    // that begins before it. Without this check a missing mark would quietly search from the end
    // of the text.
    REQUIRE(text.find(mark) != text.npos);
    text = text.substr(text.rfind("#define SYNC_OUT()", text.find(mark)));
    std::string places;
    for (const std::string_view word : base::split(text.substr(0, text.find('\n')), ' ')) {
        // Places are told apart by spaces alone, so a definition has to stay on one line with each
        // `ctx->` place as a word of its own. The five characters of `ctx->` are cut off, which
        // turns `ctx->r[1]` into `r[1]`.
        if (word.starts_with("ctx->") && word != "ctx->budget") places.append(word.substr(5)).append(" ");
    }
    return std::string(base::trim(places));
}

constexpr u32 load(u32 to, u32 base, i32 offset) {
    // Bit 23 says whether the offset is added or subtracted, and the low 12 bits hold its size.
    // The offset is not masked, so it must stay below 4096 in size. For example, load(1, 4, 8) is
    // 0xE5941008, `ldr r1, [r4, #8]`.
    return 0xE5100000 | u32{offset >= 0} << 23 | base << 16 | to << 12 |
           static_cast<u32>(offset < 0 ? -offset : offset);
}

// A store differs from the load only in bit 20, which is cleared here.
constexpr u32 store(u32 from, u32 base, i32 offset) {
    return load(from, base, offset) & ~0x00100000u;
}

} // namespace

TEST_CASE("a function's frame, blocks and exits") {
    // cmp r0, #4; bne last; ldr r1, [r0]; last: bx lr
    const std::string text = translate({0xE3500004, 0x1A000000, load(1, 0, 0), arm_return}).text;
    CHECK(text.starts_with(
        "uint32_t f_00100000(Context *ctx) {\n    STACK_CHECK();\n    uint32_t reg0_ = ctx->r[0];\n"));
    // The default macros come back after the closing brace, so the SYNC_OUT definitions made for
    // this function do not reach the text behind it.
    CHECK(text.ends_with(std::string("}\n").append(default_macros)));
    // The first block is charged for three instructions, cmp, bne and ldr, before it runs. The
    // taken branch skips the ldr, so it gives 1 back before it jumps to 0x0010000C.
    CHECK(lines_with(text, {"recomp_st", "goto L_", "BLOCK", "LEFT +=", "if ((", "mem_read", "RETURN",
                            "_AT("}) == "if (LIKELY(target == recomp_starts[0])) goto L_00100000;\n"
                                        "STALE_CHECK(recomp_stale[0])\n"
                                        "case 0x00100000u: goto L_00100000;\n"
                                        "case 0x0010000Cu: goto L_0010000C;\n"
                                        "RETURNED_ELSEWHERE();\n"
                                        "BLOCK_TO(0x00100000u, 3, out_of_budget_0);\n"
                                        "if ((!flag_z_)) {\n"
                                        "BUDGET_LEFT += 1;\n"
                                        "goto L_0010000C;\n"
                                        "uint32_t v = mem_read32(ctx, oa);\n"
                                        "BLOCK_TO(0x0010000Cu, 1, out_of_budget_1);\n"
                                        "RETURN_TO_A(reg14_);\n"
                                        "OUT_OF_BUDGET_AT(out_of_budget_0);\n"
                                        "OUT_OF_BUDGET_AT(out_of_budget_1);");
    CHECK(stored_at(text, "TAIL_CALL") == "r[15]");
    // The cmp sets the four flags and the ldr sets r1. r0 and r14 are only read, so their places
    // in the context still hold the right values.
    CHECK(stored_at(text, "RETURN_TO_A") == "r[1] n z c v");
    // The first block begins at the function's start, where no local differs from the context yet.
    // The second can be reached after the cmp and the ldr, so its exit has to store their results.
    CHECK(stored_at(text, "_AT(out_of_budget_0") == "");
    CHECK(stored_at(text, "_AT(out_of_budget_1") == "r[1] n z c v");
}

TEST_CASE("the instruction after an interpreted one starts a block") {
    constexpr u32 set_endianness = 0xF1010000, nop = 0xE320F000;
    const WrittenFunction function = translate({nop, set_endianness, nop, arm_return});
    // The block is split behind the interpreted word at start + 4, which makes start + 8 an entry
    // as well. The four instructions fall into two blocks of two, and both blocks name the same
    // budget label.
    CHECK(function.entries == std::vector{start, start + 8});
    CHECK(lines_with(function.text, {"BLOCK", "INTERPRET"}) == "BLOCK_TO(0x00100000u, 2, out_of_budget_0);\n"
                                                               "INTERPRET(0x00100004u, 0xF1010000u);\n"
                                                               "BLOCK_TO(0x00100008u, 2, out_of_budget_0);");
}

TEST_CASE("only privileged, undefined and rare families are often left to the interpreter") {
    constexpr u32 samples = 200;
    Random random;
    const FunctionNames names;
    std::string families;
    for (const bool thumb : {false, true}) {
        for (const InstructionRow& row : thumb ? thumb_rows() : arm_rows()) {
            // A fresh context for each row keeps its interpret_sites apart from those of other
            // families, while the samples of one row add up in it.
            EmitContext context{{}, names, ""};
            std::string text;
            const DiscoveredFunction function{{start}, {start}, thumb};
            for (u32 i = 0; i < samples; ++i) {
                const GuestModule image = word_module(start, {random_opcode(random, row)}, {});
                emit_function(text, image, context, {start, &function, ""}, 0, nullptr);
            }
            // With 200 samples the limit is 66, so a family is listed from 67 interpreted samples
            // on. ARM rows come before Thumb rows, which is why BKPT can appear twice in the
            // expected list.
            if (context.interpret_sites.size() > samples / 3) families.append(row.name).append("; ");
        }
    }
    // Of some families only certain forms are interpreted: those of the saved status, unallocated ones, the
    // writable thread id, and rounding by the mode.
    CHECK(families == "MRS; MSR register; MSR immediate; MSR mode; CPS masks; CPS mode; BKPT; UDF; "
                      "LDM STM user registers; LDM exception return; parallel add subtract; thread id; "
                      "VCVT to integer; VMOV core half a double; BKPT; BLX second half; BL halves; ");
}

TEST_CASE("accesses off one register share a look") {
    // The call leads far outside these short modules. The conditional branch goes to the
    // instruction right after it, so it changes no register, yet it still separates the accesses
    // around it.
    constexpr u32 svc = 0xEF000032, call = 0xEB001000, skip_nothing_if_equal = 0x0AFFFFFF,
                  add_4_to_r4 = 0xE2844004;
    // A span runs from the lowest offset to the end of the highest access: offsets 0 and 8 need 8
    // + 4 = 12 bytes. Offset 508 still fits with 512 bytes, but 509 would need 513 and gets no
    // span. Where 700 is too far from 4, the other two loads share 4 to 404. A load that
    // overwrites its own base still belongs to the span, since its address is formed first, but
    // the load after it does not.
    const struct {
        std::vector<u32> words;
        std::string_view spans;
    } cases[] = {
        {{load(0, 4, 0), load(1, 4, 8)}, "const uint8_t *hs0_ = mem_read_span(ctx, reg4_, 12u);"},
        {{store(0, 13, 0), store(1, 13, -8)}, "uint8_t *hs0_ = mem_write_span(ctx, reg13_ - 0x8u, 12u);"},
        {{load(0, 4, 0), load(1, 4, 508)}, "const uint8_t *hs0_ = mem_read_span(ctx, reg4_, 512u);"},
        {{load(0, 4, 700), load(1, 4, 4), load(2, 4, 400)},
         "const uint8_t *hs0_ = mem_read_span(ctx, reg4_ + 0x4u, 400u);"},
        {{load(1, 0, 0), load(0, 0, 4), load(2, 0, 8)},
         "const uint8_t *hs0_ = mem_read_span(ctx, reg0_, 8u);"},
        {{load(0, 4, 0), load(1, 4, 509)}, ""},
        {{load(0, 4, 0), store(0, 4, 0)}, ""},
        {{load(0, 4, 0), add_4_to_r4, load(1, 4, 8)}, ""},
        {{load(0, 4, 0), svc, load(1, 4, 8)}, ""},
        {{load(0, 4, 0), call, load(1, 4, 8)}, ""},
        {{load(0, 4, 0), skip_nothing_if_equal, load(1, 4, 8)}, ""},
    };
    // The row is copied because the table is const and the return still has to be appended.
    for (auto [words, spans] : cases) {
        words.push_back(arm_return);
        CHECK(lines_with(translate(words).text, {"_span("}) == spans);
    }
    // Offsets in the span count from its lowest address and not from the first access, so the load
    // at offset 8 comes first and still reads at 8.
    CHECK(lines_with(translate({load(0, 4, 8), load(1, 4, 0), arm_return}).text, {"SPAN_"}) ==
          "uint32_t v = SPAN_READ32(hs0_, 8, oa);\nuint32_t v = SPAN_READ32(hs0_, 0, oa);");
}

TEST_CASE("a sync point stores what may differ, and an unconditional one cleans") {
    const std::string text = keep_in_locals("    ctx->r[0] = 1; vfp_set_d(ctx, 1, 2.0);\n"
                                            "    if (C_EQ) {\n"
                                            "    CALL(first);\n"
                                            "    }\n"
                                            "    ctx->r[1]++; /* ctx->r[9] = 0; */\n"
                                            "    CALL(second);\n"
                                            "    x = ctx->r[2] == 0 && ctx->r[3]; myctx->n = ctx->ge;\n"
                                            "    CALL(third);\n"
                                            "    ctx->r[15] = ctx->r[4]; goto dispatch;\n");
    // vfp_set_d on register 1 writes a double, which occupies the words vfp[2] and vfp[3].
    CHECK(stored_at(text, "first") == "r[0] vfp[2] vfp[3]");
    // The first call is made only under a condition, so on the other path r0 and the two VFP words
    // are still unsaved. The second call has to store them again, together with r1.
    CHECK(stored_at(text, "second") == "r[0] r[1] vfp[2] vfp[3]");
    // The second call is unconditional and leaves nothing unsaved. The statements after it only
    // read r2 and r3, and `myctx->n` must not be mistaken for the n flag of ctx.
    CHECK(stored_at(text, "third") == "");
    CHECK(stored_at(text, "goto dispatch") == "r[15]");
    // The marks `budget` and `pages` match no line of the expected text, so this body, which has
    // no blocks or memory accesses, must not get anything for them. It also shows that text inside
    // a comment is copied unchanged.
    CHECK(lines_with(text, {"2.0", "++", "x =", "dispatch", "define FPSCR", "budget", "pages"}) ==
          "#define FPSCR(c) fpscr_\n"
          "reg0_ = 1; VFP_SET_D(vfp2_, vfp3_, 2.0);\n"
          "reg1_++; /* ctx->r[9] = 0; */\n"
          "x = reg2_ == 0 && reg3_; myctx->n = ctx->ge;\n"
          "reg15_ = reg4_; { SYNC_OUT(); goto dispatch; }");
}

TEST_CASE("a use of the context that could miss the locals fails the build") {
    // None of these uses can be tied to fixed locals: an index known only at run time, an unknown
    // field, an unknown function that takes the context, or the context passed on under another
    // form. Left in place, such a line could read a value from the context that exists only in a
    // local.
    for (const char* line :
         {"multiply(ctx, 1, 2, 3);", "x = ctx->nz;", "x = ctx->r[i];", "my_saturate(ctx, 1);",
          "x = vfp_s(ctx, i);", "mem_read32(ctx + 1, 0);", "Context *c = ctx;"}) {
        CAPTURE(line);
        CHECK_THROWS_AS(keep_in_locals(line), std::logic_error);
    }
}

TEST_CASE("a budget exit stores only what the code will read") {
    // Everything set before the label differs from the context when the block is first reached.
    // The jump back to L_10 also brings in the new r4, although r4 is written only below the
    // block.
    const std::string text =
        keep_in_locals("    ctx->r[0] = ctx->r[1] = ctx->r[2] = ctx->r[3] = ctx->r[15] = ctx->z = 0;\n"
                       "L_10:\n"
                       "    BLOCK(0x10u, 4);\n"
                       "    ctx->r[0] = 5; ctx->r[1] = ctx->r[1] + 1; ctx->z = 0;\n"
                       "    if (x) ctx->r[2] = 6;\n"
                       "    ctx->r[3] = ctx->r[4]; ctx->r[4] = 7;\n"
                       "    if (y) goto L_10;\n"
                       "    RETURN();\n"
                       "    OUT_OF_BUDGET();\n");
    // r0, r3 and z are overwritten before they are read, so their old values can be dropped. r1
    // and r4 are read, and r2 keeps its old value when x is false. r15 is left out as well.
    CHECK(stored_at(text, "OUT_OF_BUDGET_AT") == "r[1] r[2] r[4]");
}

TEST_CASE("the rarest budget exits share one that stores their union") {
    std::string body;
    // Each CALL leaves nothing unsaved, so only the one VFP word written after it is pending at
    // the next BLOCK. That gives twenty exits with twenty different sets of stores.
    for (u32 word = 0; word < 20; ++word)
        body += fmt::format("    CALL(f);\n    ctx->vfp[{0}] = 0;\n    BLOCK({0}, 1);\n", word);
    const std::string text = keep_in_locals(body + "    RETURN();\n    OUT_OF_BUDGET();\n");
    CHECK(stored_at(text, "_AT(out_of_budget_15)") == "vfp[15]");
    // Exits 0 to 15 keep labels of their own, and the last four share label 16. The block for word
    // 19 therefore also stores words 16 to 18, in exchange for fewer exits.
    CHECK(stored_at(text, "_AT(out_of_budget_16)") == "vfp[16] vfp[17] vfp[18] vfp[19]");
    CHECK(lines_with(text, {"(19,", "budget_17"}) == "BLOCK_TO(19, 1, out_of_budget_16);");
}
