// Shader programs of random words, with random uniforms and inputs; the same ones in every run.
#pragma once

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
        return with_random_state(std::move(code));
    }

    /// A vertex program as a compiler would write it: branches and forward jumps that nest, in loops and
    /// calls. From here on few numbers are infinite or NaN.
    gpu::ShaderUnit nested_unit() {
        using enum gpu::PicaOpcode;
        one_special_in = 200;
        ShaderCode code = assemble_shader("Nop; Nop; Nop");
        std::vector<u32>& words = code.words;
        for (u32 part = 0; part < 4; ++part) {
            const u32 head = static_cast<u32>(words.size());
            words.resize(head + 2, u32(Nop) << 26);
            add_nested(words, 0);
            const u32 end = static_cast<u32>(words.size());
            if (below(3) == 0) words[head] = flow_word(Loop, end - 1, 0);
            if (below(3) == 0 && end - head < 256)
                words[head + 1] = flow_word(CallC, head + 2, end - head - 2);
        }
        words.push_back(u32(End) << 26);
        return with_random_state(std::move(code));
    }

    std::vector<gpu::InputRecord> inputs() {
        std::vector<gpu::InputRecord> records(1 + below(20));
        for (gpu::InputRecord& record : records)
            for (gpu::Vec4& input : record) input = vector();
        return records;
    }

private:
    static constexpr u32 length = 60;

    gpu::ShaderUnit with_random_state(ShaderCode code) {
        for (u32 i = 0; i < 128; ++i) code.descriptors.push_back(word());

        gpu::ShaderUnit made = unit_with_program(code);
        for (gpu::Vec4& uniform : made.float_uniforms) uniform = vector();
        for (u32& uniform : made.int_uniforms) uniform = word() & 0xFF3F03;
        made.bool_uniforms = static_cast<u16>(word());
        made.entry_point = below(3);
        return made;
    }

    u32 word() { return static_cast<u32>(engine()); }
    u32 below(u32 end) { return word() % end; }

    gpu::Vec4 vector() {
        constexpr f32 special[] = {0, -0.0f, INFINITY, -INFINITY, NAN, 1, 3e9f, -3e9f, 1e-40f, 200};
        gpu::Vec4 made;
        for (f32& value : made)
            value =
                below(one_special_in) == 0 ? special[below(std::size(special))] : below(2000) / 100.0f - 10;
        return made;
    }

    u32 arithmetic_word() {
        constexpr u32 second_source_is_temporary = 1 << 11; // inputs differ from lane to lane
        constexpr u32 often[] = {0x12, 0x2E, 0x2E, 0x2E, 0x2F, 0x30, 0x35, 0x38, 0x3D};
        if (below(3) != 0) return below(0x1D) << 26 | word() >> 6;
        return often[below(std::size(often))] << 26 | (word() >> 6 & ~second_source_is_temporary);
    }

    /// Jumps lead mostly forwards, or nearly every program would run into the limit of steps.
    u32 flow_word(u32 pc) {
        using enum gpu::PicaOpcode;
        constexpr gpu::PicaOpcode opcodes[] = {IfC,   IfC, IfC,  JmpC, CallC, BreakC,  BreakC, Break, Call,
                                               CallU, IfU, JmpU, Loop, Loop,  SetEmit, Emit,   Emit};
        const u32 target = below(400) == 0 ? below(length) : pc + 1 + below(6);
        return u32(opcodes[below(std::size(opcodes))]) << 26 | below(16) << 22 | target << 10 | below(5);
    }

    u32 flow_word(gpu::PicaOpcode opcode, size_t target, size_t count) {
        return static_cast<u32>(u32(opcode) << 26 | below(16) << 22 | target << 10 | count);
    }

    void add_nested(std::vector<u32>& words, u32 depth) {
        using enum gpu::PicaOpcode;
        for (u32 left = below(depth == 0 ? 40 : 6); left != 0; --left) {
            if (depth == 3 || below(6) != 0) {
                // Roots and logarithms would make a NaN of every other number.
                const u32 made = arithmetic_word();
                const gpu::PicaOpcode opcode = gpu::decode_opcode(made);
                if ((opcode != Rsq && opcode != Lg2) || below(16) == 0) words.push_back(made);
                continue;
            }
            const size_t head = words.size();
            words.push_back(0);
            add_nested(words, depth + 1);
            const size_t middle = words.size();
            const bool jumps = below(3) == 0, by_uniform = below(4) == 0;
            if (!jumps) add_nested(words, depth + 1);
            words[head] = jumps ? flow_word(by_uniform ? JmpU : JmpC, middle, below(2))
                                : flow_word(by_uniform ? IfU : IfC, middle, words.size() - middle);
        }
    }

    std::mt19937 engine{1};
    u32 one_special_in = 8;
};
