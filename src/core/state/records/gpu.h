// The saved record of the GPU's snapshot.
#pragma once

#include "core/state/records/terms.h"
#include "gpu/snapshot.h"

namespace gpu {

// The same function writes and reads a record, depending on the archive `A`, so the order of the
// calls is the format. The structured binding must name every member: a member added to the struct
// stops the build here until someone decides how it is saved.
template <class A, Like<ShaderUnitSnapshot> T> void fields(A& a, T& unit) {
    auto& [program, operand_descriptors, float_uniforms, int_uniforms, bool_uniforms, entry_point,
           program_cursor, descriptor_cursor, float_uniform_index, staged_count, float_uniform_f32,
           staged_words] = unit;
    a.seq(program, base::as::u32);
    a.seq(operand_descriptors, base::as::u32);
    a.seq(float_uniforms, core::saved::floats);
    // Goes through as one array of 16 bytes, not as words like the other uniforms.
    core::saved::recast<std::array<u8, 16>>(base::as::raw)(a, int_uniforms);
    a.u16(bool_uniforms);
    core::saved::all(a, base::as::u32, entry_point, program_cursor, descriptor_cursor, float_uniform_index,
                     staged_count);
    a.flag(float_uniform_f32);
    a.array(staged_words, base::as::u32);
}

template <class A, Like<CommandBufferJump> T> void fields(A& a, T& jump) {
    auto& [address, size] = jump;
    a.u32(address);
    a.u32(size);
}

template <class A, Like<ScreenFramebuffer> T> void fields(A& a, T& screen) {
    auto& [buffer0_left, buffer0_right, buffer1_left, buffer1_right, stride, format, select] = screen;
    core::saved::all(a, base::as::u32, buffer0_left, buffer0_right, buffer1_left, buffer1_right, stride,
                     format, select);
}

template <class A, Like<GpuCounters> T> void fields(A& a, T& counters) {
    // These are 64 bits wide, unlike the registers and cursors of the other records.
    auto& [command_lists, draws, fills, transfers, vertices] = counters;
    core::saved::all(a, base::as::u64, command_lists, draws, fills, transfers, vertices);
}

template <class A, Like<LutEntry> T> void fields(A& a, T& entry) {
    auto& [value, difference] = entry;
    a.f32(value);
    a.f32(difference);
}

// The calls follow the order of the binding. Moving one changes the format, even where two
// neighbours have the same type.
template <class A, Like<GpuSnapshot> T> void fields(A& a, T& gpu) {
    auto& [io_registers, registers, vertex_unit, geometry_unit, default_attributes, fixed_attribute_words,
           fixed_attribute_word_index, immediate_vertex, immediate_attribute, immediate_vertices,
           pending_jump, screens, counters, lighting_luts, proctex_luts, proctex_colors,
           proctex_color_differences, fog_lut] = gpu;
    // A term for a row of float vectors. It can be called on a member directly, or be passed on as
    // the term for each element of a longer list.
    constexpr auto vectors = base::as::seq(core::saved::floats);
    a.seq(io_registers, base::as::u32);
    a.seq(registers, base::as::u32);
    fields(a, vertex_unit);
    fields(a, geometry_unit);

    vectors(a, default_attributes);
    a.array(fixed_attribute_words, base::as::u32);
    a.u32(fixed_attribute_word_index);
    vectors(a, immediate_vertex);
    a.u32(immediate_attribute);
    // Three levels deep: a list of vertices, each a row of attributes, each a vector of floats.
    a.seq(immediate_vertices, vectors);

    // No term is given here or for the screens, so the elements are saved by their own `fields`
    // above.
    a.opt(pending_jump);
    a.array(screens);
    fields(a, counters);

    a.seq(lighting_luts);
    a.seq(proctex_luts);
    vectors(a, proctex_colors);
    vectors(a, proctex_color_differences);
    a.seq(fog_lut);
}

} // namespace gpu
