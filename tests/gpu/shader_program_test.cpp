#include <doctest/doctest.h>

#include <cmath>
#include <numeric>

#include "support/shader_assembler.h"

using namespace gpu;

using enum PicaOpcode;

TEST_CASE("opcodes are told by the top six bits") {
    std::string names;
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
        const DecodedInstruction i =
            unit_with_program({{c.word}, {0, descriptor}}).program_info->instructions[0];
        CHECK(c.fields == std::array<u32, 7>{i.dest, i.src1.index, u32(i.src1.relative), i.src2.index,
                                             u32(i.src2.relative), i.src3.index, u32(i.src3.relative)});
        CHECK(i.mask == 9);
        CHECK((i.src1.negate && i.src1.swizzle == std::array<u8, 4>{1, 2, 3, 0}));
        CHECK((!i.src2.negate && i.src2.swizzle == std::array<u8, 4>{0, 0, 1, 1}));
        if (has_three_sources(i.opcode))
            CHECK((i.src3.negate && i.src3.swizzle == std::array<u8, 4>{3, 2, 1, 0}));
    }
}

TEST_CASE("the registers that a program names are collected, its zero padding's too") {
    const auto info =
        unit_with_program(assemble_shader("Mov o4 v5 v2; Mova o3 v6; Mad r1 v7 c0 v9; End")).program_info;
    CHECK(info->inputs_read == 0b10'1110'0101);
    CHECK(info->outputs_written == 0b1'0001);
}

TEST_CASE("the block hash has fixed values") {
    std::array<u32, state_block_words> block{};
    CHECK(hash_state_block(0, block) == 0);
    CHECK(hash_state_block(1, block) == 0x2f9836e4e44152a0);
    std::iota(block.begin(), block.end(), 0);
    CHECK(hash_state_block(0, block) == 0x6783f34e150cd674);
    CHECK(hash_state_block(1, block) == 0x37ebbc6930cb83d4);
}

TEST_CASE("a unit knows a program again by its hash, and remembers 64") {
    ShaderUnit unit;
    const auto prepared_with = [&](u32& word, u32 value) {
        word = value;
        unit.program_info.reset();
        prepare_shader_unit(unit);
        CHECK(unit.program_info->hash == program_hash(unit.program, unit.operand_descriptors));
        return unit.program_info;
    };
    const auto first = prepared_with(unit.program[4095], 1);
    CHECK(prepared_with(unit.operand_descriptors[127], 1) != first);
    CHECK(prepared_with(unit.operand_descriptors[127], 0) == first);

    for (u32 word = 1; word <= 62; ++word) prepared_with(unit.program[64 * word], word);
    CHECK(unit.program_infos.size() == 64);
    prepared_with(unit.program[0], 1);
    CHECK(unit.program_infos.size() == 1);
}

TEST_CASE("units shade alike only with the same bits in their uniforms") {
    ShaderUnit a = unit_with_program(assemble_shader("End"));
    a.float_uniforms[95][3] = NAN;
    ShaderUnit b = a;
    b.program_info.reset();
    CHECK(same_shader_state(a, b));
    b.float_uniforms[0][0] = -0.0f;
    CHECK(!same_shader_state(a, b));
    CHECK(!same_shader_state(unit_with_program(assemble_shader("End")), default_shader_unit()));
}
