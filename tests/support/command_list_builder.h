// Writes command lists as a title would, and runs them.
#pragma once

#include <initializer_list>

#include "gpu/gpu.h"
#include "support/shader_assembler.h"

/// Cuts the mantissa; for finite values in the format's range.
u32 f32_to_f24(f32 value);

/// In the order in which the words are written.
std::array<u32, 3> pack_f24_vector(const gpu::Vec4&);

struct CommandListBuilder {
    /// Where `run` puts the list: the last MiB of VRAM.
    static constexpr u32 list_address = memory::vram_base + memory::vram_size - 0x100000;

    /// One command; at most 256 values.
    CommandListBuilder& command(u32 id, std::span<const u32> values, u32 mask, bool consecutive);

    CommandListBuilder& write(u32 id, u32 value, u32 mask = 0xF);

    /// Any number of values, to consecutive registers or all to one.
    CommandListBuilder& write_from(u32 id, std::span<const u32> values);
    CommandListBuilder& write_from(u32 id, std::initializer_list<u32> values);
    CommandListBuilder& stream(u32 id, std::span<const u32> values);

    /// `block` is `reg::vertex_unit` or `reg::geometry_unit`.
    CommandListBuilder& upload_program(u32 block, const ShaderCode&);
    CommandListBuilder& set_uniforms(u32 block, u32 first, std::span<const gpu::Vec4> values);

    /// Buffer 0 at this physical address holds `count` attributes of four f32, for v0 and those after it.
    CommandListBuilder& use_float_attributes(u32 address, u32 count);

    CommandListBuilder& draw_arrays(u32 first, u32 count);

    /// Stores the list at a physical address, and gives its size in bytes.
    u32 store(memory::Memory&, u32 address) const;
    void run(gpu::Gpu&, gpu::GpuMemoryView&) const;

    std::vector<u32> words;
};
