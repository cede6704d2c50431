// The saved record of the GPU's snapshot.
#pragma once

#include "core/state/records/terms.h"
#include "gpu/snapshot.h"

namespace gpu {

template <class A, Like<ShaderUnitSnapshot> T> void fields(A& a, T& unit) {
    a.seq(unit.program, base::as::u32);
    a.seq(unit.operand_descriptors, base::as::u32);
    a.seq(unit.float_uniforms, core::saved::floats);
    core::saved::recast<std::array<u8, 16>>(base::as::raw)(a, unit.int_uniforms);
    a.u16(unit.bool_uniforms);
    core::saved::all(a, base::as::u32, unit.entry_point, unit.program_cursor, unit.descriptor_cursor,
                     unit.float_uniform_index, unit.staged_count);
    a.flag(unit.float_uniform_f32);
    a.array(unit.staged_words, base::as::u32);
}

template <class A, Like<CommandBufferJump> T> void fields(A& a, T& jump) {
    a.u32(jump.address);
    a.u32(jump.size);
}

template <class A, Like<ScreenFramebuffer> T> void fields(A& a, T& screen) {
    core::saved::all(a, base::as::u32, screen.buffer0_left, screen.buffer0_right, screen.buffer1_left,
                     screen.buffer1_right, screen.stride, screen.format, screen.select);
}

template <class A, Like<GpuCounters> T> void fields(A& a, T& counters) {
    core::saved::all(a, base::as::u64, counters.command_lists, counters.draws, counters.fills,
                     counters.transfers, counters.vertices);
}

template <class A, Like<LutEntry> T> void fields(A& a, T& entry) {
    a.f32(entry.value);
    a.f32(entry.difference);
}

template <class A, Like<GpuSnapshot> T> void fields(A& a, T& gpu) {
    constexpr auto vectors = base::as::seq(core::saved::floats);
    a.seq(gpu.io_registers, base::as::u32);
    a.seq(gpu.registers, base::as::u32);
    fields(a, gpu.vertex_unit);
    fields(a, gpu.geometry_unit);

    vectors(a, gpu.default_attributes);
    a.array(gpu.fixed_attribute_words, base::as::u32);
    a.u32(gpu.fixed_attribute_word_index);
    vectors(a, gpu.immediate_vertex);
    a.u32(gpu.immediate_attribute);
    a.seq(gpu.immediate_vertices, vectors);

    a.opt(gpu.pending_jump);
    a.array(gpu.screens);
    fields(a, gpu.counters);

    a.seq(gpu.lighting_luts);
    a.seq(gpu.proctex_luts);
    vectors(a, gpu.proctex_colors);
    vectors(a, gpu.proctex_color_differences);
    a.seq(gpu.fog_lut);
}

} // namespace gpu
