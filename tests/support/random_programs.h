// Shader programs of random words, with random uniforms and inputs; the same ones in every run.
#pragma once

#include <cmath>
#include <random>

#include "support/shader_assembler.h"

class RandomPrograms {
public:
    gpu::ShaderUnit unit() {
        // From the start every `Emit` makes a triangle, so their number shows which way a lane went.
        ShaderCode code = assemble_shader("Nop; Nop; SetEmit 2 primitive");
        for (u32 pc = 3; pc < length; ++pc)
            code.words.push_back(below(3) == 0 ? flow_word(pc) : arithmetic_word());
        code.words.resize(length + 8, u32(gpu::PicaOpcode::End) << 26);
        for (u32 i = 0; i < 128; ++i) code.descriptors.push_back(word());

        gpu::ShaderUnit made = unit_with_program(code);
        for (gpu::Vec4& uniform : made.float_uniforms) uniform = vector();
        for (u32& uniform : made.int_uniforms) uniform = word() & 0xFF3F03;
        made.bool_uniforms = static_cast<u16>(word());
        made.entry_point = below(3);
        return made;
    }

    std::vector<gpu::InputRecord> inputs() {
        std::vector<gpu::InputRecord> records(1 + below(20));
        for (gpu::InputRecord& record : records)
            for (gpu::Vec4& input : record) input = vector();
        return records;
    }

private:
    static constexpr u32 length = 60;

    u32 word() { return static_cast<u32>(engine()); }
    u32 below(u32 end) { return word() % end; }

    gpu::Vec4 vector() {
        constexpr f32 special[] = {0, -0.0f, INFINITY, -INFINITY, NAN, 1, 3e9f, -3e9f, 1e-40f, 200};
        gpu::Vec4 made;
        for (f32& value : made)
            value = below(8) == 0 ? special[below(std::size(special))] : below(2000) / 100.0f - 10;
        return made;
    }

    u32 arithmetic_word() {
        constexpr u32 second_source_is_temporary = 1 << 11; // inputs differ from lane to lane
        constexpr u32 often[] = {0x12, 0x2E, 0x2E, 0x2E, 0x2F, 0x30, 0x35, 0x38, 0x3D};
        if (below(3) != 0) return below(0x1D) << 26 | word() >> 6;
        return often[below(std::size(often))] << 26 | (word() >> 6 & ~second_source_is_temporary);
    }

    /// Mostly forwards, or nearly every program would run into the limit of steps.
    u32 flow_word(u32 pc) {
        using enum gpu::PicaOpcode;
        constexpr gpu::PicaOpcode opcodes[] = {IfC,   IfC, IfC,  JmpC, CallC, BreakC,  BreakC, Break, Call,
                                               CallU, IfU, JmpU, Loop, Loop,  SetEmit, Emit,   Emit};
        const u32 target = below(400) == 0 ? below(length) : pc + 1 + below(6);
        return u32(opcodes[below(std::size(opcodes))]) << 26 | below(16) << 22 | target << 10 | below(5);
    }

    std::mt19937 engine{1};
};
