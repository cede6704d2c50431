// The part of the GPU that the console would hold, as a detached value for saved states. A snapshot that was
// read from a file may have any sizes and values: `check_snapshot` says whether it fits.
#pragma once

#include "base/result.h"
#include "gpu/gpu.h"

namespace gpu {

struct ShaderUnitSnapshot {
    std::vector<u32> program;
    std::vector<u32> operand_descriptors;
    std::vector<Vec4> float_uniforms;
    std::array<u32, 4> int_uniforms{};
    u16 bool_uniforms = 0;
    u32 entry_point = 0;
    u32 program_cursor = 0;
    u32 descriptor_cursor = 0;
    u32 float_uniform_index = 0;
    u32 staged_count = 0;
    bool float_uniform_f32 = false;
    std::array<u32, 4> staged_words{};
};

/// The fields mean what those of `Gpu` mean.
struct GpuSnapshot {
    std::vector<u32> io_registers;
    std::vector<u32> registers;
    ShaderUnitSnapshot vertex_unit;
    ShaderUnitSnapshot geometry_unit;

    std::vector<Vec4> default_attributes;
    std::array<u32, 3> fixed_attribute_words{};
    u32 fixed_attribute_word_index = 0;
    std::vector<Vec4> immediate_vertex;
    u32 immediate_attribute = 0;
    std::vector<std::vector<Vec4>> immediate_vertices;

    std::optional<CommandBufferJump> pending_jump;
    std::array<ScreenFramebuffer, 2> screens;
    GpuCounters counters;

    /// Table after table.
    std::vector<LutEntry> lighting_luts;
    /// Noise, RGB map, alpha map.
    std::vector<LutEntry> proctex_luts;
    std::vector<Vec4> proctex_colors;
    std::vector<Vec4> proctex_color_differences;
    std::vector<LutEntry> fog_lut;
};

GpuSnapshot snapshot(const Gpu&);

/// Refuses wrong sizes, and the indices and table entries that no command list can bring about.
base::Result<void> check_snapshot(const GpuSnapshot&);

/// The snapshot must have passed the check, and guest memory must be in place. Ends with
/// `reset_after_restore`.
void restore_snapshot(Gpu&, const GpuSnapshot&);

/// Forgets all that was derived from the registers and from guest memory, in the renderer too.
void reset_after_restore(Gpu&);

} // namespace gpu
