/*
 * Checks how program words are decoded into instructions and how a unit recognises a program it
 * has met before. Most cases assemble a text and look at the program_info that the resulting unit
 * carries. Others write the unit's registers or words themselves, and then prepare_shader_unit has
 * to run before the info and the identity fit the new contents. The random case swaps every word
 * that is not recorded as part of a program for noise and expects the interpreter to give the same
 * outputs.
 */
#include <doctest/doctest.h>

#include <cstring>
#include <numeric>

#include <fmt/format.h>

#include "gpu/command/shader_upload.h"
#include "gpu/registers.h"
#include "gpu/shader/interpreter.h"
#include "support/random_programs.h"
#include "support/raster_scene.h"

using namespace gpu;

using enum PicaOpcode;

TEST_CASE("opcodes are told by the top six bits") {
    std::string names;
    // The 26 bits below the opcode are all ones, so an opcode read from too many bits would come
    // out wrong. The codes above 0x38 need no row: they share their top three bits with it and are
    // Mad as well.
    for (u32 code = 0; code <= 0x38; ++code) names += opcode_text(code << 26 | 0x3FFFFFF) + " ";
    CHECK(names ==
          "Add Dp3 Dp4 Dph Dst Ex2 Lg2 LitP Mul Sge Slt Flr Max Min Rcp Rsq Unknown(16) Unknown(17) Mova Mov "
          "Unknown(20) Unknown(21) Unknown(22) Unknown(23) DphI DstI SgeI SltI Unknown(28) Unknown(29) "
          "Unknown(30) Unknown(31) Break Nop End BreakC Call CallC CallU IfU IfC Loop Emit SetEmit JmpC JmpU "
          "Cmp Cmp MadI MadI MadI MadI MadI MadI MadI MadI Mad ");
    CHECK(decode_opcode(~0u) == Mad);
}

TEST_CASE("each format has its fields in its own places") {
    // Writes x and w. The sources are -yzwx, xxyy and -wzyx.
    constexpr u32 descriptor = 0b11'10'01'00'1'00'00'01'01'0'01'10'11'00'1'1001;
    // The seven-bit operand is the one that the relative field belongs to: src1 in the first word,
    // src2 in the next two, src3 in the last. Each word ends in descriptor number 1, and number 0
    // is left zero so that a wrong number would show.
    const struct {
        u32 word;
        std::array<u32, 7> fields; // dest, then index and relative of each source
    } cases[] = {
        {0b001000'10011'10'1010101'01110'0000001, {19, 85, 2, 14, 0, 0, 0}},
        {0b011010'00011'11'10101'1001110'0000001, {3, 21, 0, 78, 3, 0, 0}},
        {0b111'10001'01'00110'1100001'10010'00001, {17, 6, 0, 97, 1, 18, 0}},
        {0b110'00101'10'10110'00011'1110010'00001, {5, 22, 0, 3, 0, 114, 2}},
    };
    for (const auto& c : cases) {
        // The instruction is copied because the unit that owns it is gone at the end of this
        // statement.
        const DecodedInstruction i =
            unit_with_program({{c.word}, {0, descriptor}}).program_info->instructions[0];
        CHECK(c.fields == std::array<u32, 7>{i.dest, i.src1.index, u32(i.src1.relative), i.src2.index,
                                             u32(i.src2.relative), i.src3.index, u32(i.src3.relative)});
        // In the mask x is the highest of the four bits and w the lowest, so x and w make 8 + 1.
        CHECK(i.mask == 9);
        // The selector for x is the highest pair of bits: 01'10'11'00 reads as 1, 2, 3, 0, which
        // is yzwx.
        CHECK((i.src1.negate && i.src1.swizzle == std::array<u8, 4>{1, 2, 3, 0}));
        CHECK((!i.src2.negate && i.src2.swizzle == std::array<u8, 4>{0, 0, 1, 1}));
        if (has_three_sources(i.opcode))
            CHECK((i.src3.negate && i.src3.swizzle == std::array<u8, 4>{3, 2, 1, 0}));
    }
}

TEST_CASE("the registers that a program names are collected, its zero padding's too") {
    const auto info =
        unit_with_program(assemble_shader("Mov o4 v5 v2; Mova o3 v6; Mad r1 v7 c0 v9; End")).program_info;
    // Bits 2, 5, 6, 7 and 9 come from the text, v2 among them though Mov needs only one source.
    // Bit 0 comes from the padding: a zero word decodes as an Add of v0 and v0 to o0.
    CHECK(info->inputs_read == 0b10'1110'0101);
    // Bit 4 is o4 and bit 0 is the padding's o0. The o3 named by Mova is not counted, as Mova
    // writes the address register.
    CHECK(info->outputs_written == 0b1'0001);
}

TEST_CASE("the block hash has fixed values") {
    std::array<u32, state_block_words> block{};
    CHECK(hash_state_block(0, block) == 0);
    CHECK(hash_state_block(1, block) == 0x2f9836e4e44152a0);
    // The words now count up from 0, so a word taken from the wrong place would bring in another
    // value.
    std::iota(block.begin(), block.end(), 0);
    CHECK(hash_state_block(0, block) == 0x6783f34e150cd674);
    CHECK(hash_state_block(1, block) == 0x37ebbc6930cb83d4);
}

TEST_CASE("a unit knows a program by what it can run") {
    ShaderUnit unit;
    // Uploads go through the registers, index first, as the data is stored from there on. Words of
    // an earlier, longer program stay behind the new one.
    const auto upload = [&](const std::string& text, u32 entry_point = 0) {
        const ShaderCode code = assemble_shader(text);
        const u32 first = 0;
        write_unit_register(unit, reg::unit::program_index, {&first, 1});
        write_unit_register(unit, reg::unit::program_data, code.words);
        write_unit_register(unit, reg::unit::descriptor_index, {&first, 1});
        write_unit_register(unit, reg::unit::descriptor_data, code.descriptors);
        write_unit_register(unit, reg::unit::entry_point, {&entry_point, 1});
        prepare_shader_unit(unit);
        return program_identity(unit);
    };
    constexpr auto object = "Call f end; End; f: Add o0 c0 v0; end:";
    const u64 identity = upload(object);
    const auto info = unit.program_info;
    const u64 scenery =
        upload("Add o0 c1 v0.x; Add o1 c1 v0.y; Add o2 c1 v0.z; Add o3 c1 v0.w; Mov o4 v1; End");
    CHECK(scenery != identity);
    // The scenery program has six words and this one three, so three foreign words now follow it.
    // They cannot be reached and must not change the identity.
    CHECK(upload(object) == identity);
    // The same pointer shows that the known program was found again, not decoded anew.
    CHECK(unit.program_info == info);
    // Word 2 is the Add at f, so starting there skips the Call and is a different program.
    CHECK(upload(object, 2) != identity);
    // Only a swizzle differs, and swizzles are kept in the descriptors, so those have to count
    // too.
    CHECK(upload("Call f end; End; f: Add o0 c0 v0.x; end:") != identity);

    // The program used last is never among those that are forgotten.
    for (u32 number = 0; number < 500; ++number) {
        CHECK(upload(object) == identity);
        REQUIRE(unit.program_info == info);
        // Quotient and remainder by 90 give 500 different programs with indices below 96; number
        // 499 uses c5 and c49.
        upload(fmt::format("Mov o0 c{}; Mov o1 c{}; End", number / 90, number % 90));
    }
    // Far more than 256 programs were uploaded, so this is the cap on what a unit remembers.
    CHECK(unit.known_programs.size() == 256);
}

TEST_CASE("no run depends on a word that does not count") {
    RandomPrograms random;
    SceneRandom noise(1);
    u32 with_a_tail = 0;
    for (u32 number = 0; number < 3000; ++number) {
        CAPTURE(number);
        ShaderUnit unit = number % 2 == 0 ? random.unit() : random.nested_unit();
        // Dropping the info makes prepare_shader_unit register the program with the unit, whose
        // known_programs are read below.
        unit.program_info.reset();
        prepare_shader_unit(unit);

        ShaderUnit other = unit;
        // Everything becomes noise first, and then the recorded words are put back. Places from
        // program_word_count on stand for descriptors.
        std::ranges::copy(noise.words(other.program.size()), other.program.begin());
        std::ranges::copy(noise.words(other.operand_descriptors.size()), other.operand_descriptors.begin());
        for (const auto [place, value] : unit.known_programs.front()->words)
            (place < program_word_count ? other.program[place]
                                        : other.operand_descriptors[place - program_word_count]) = value;
        other.program_info = build_program_info(other.program, other.operand_descriptors, 0);
        // This counts the programs in which noise really replaced something. Without the check at
        // the end, the case could pass by comparing equal programs.
        with_a_tail += other.program != unit.program;

        InterpreterState states[2];
        for (const InputRecord& input : random.inputs()) {
            states[0].inputs = states[1].inputs = input;
            run_interpreter(unit, states[0]);
            run_interpreter(other, states[1]);
            // Both runs use the same interpreter, so even the bits of a NaN have to agree.
            REQUIRE(std::memcmp(&states[0].outputs, &states[1].outputs, sizeof(OutputRecord)) == 0);
        }
    }
    CHECK(with_a_tail > 2900);
}

TEST_CASE("units shade alike only with the same bits in their uniforms") {
    ShaderUnit a = unit_with_program(assemble_shader("End"));
    // A NaN is unequal to itself as a float, yet its copy has the same bits and must count as the
    // same state.
    a.float_uniforms[95][3] = NAN;
    ShaderUnit b = a;
    CHECK(same_shader_state(a, b));
    // The reverse holds here: -0 equals 0 as a float, but the bits differ and so can the results,
    // as with a reciprocal.
    b.float_uniforms[0][0] = -0.0f;
    CHECK(!same_shader_state(a, b));
    CHECK(!same_shader_state(a, unit_with_program(assemble_shader("Nop; End"))));
}
