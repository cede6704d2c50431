// What names a graphics pipeline: the part of a draw's state that is compiled into it. The rest is dynamic
// state, or stands in the draw's blocks.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include <volk.h>

#include "gpu/fragment/combiners.h"
#include "gpu/fragment/output_merger.h"

namespace display {

enum class VertexSource : u8 { cpu_shaded, generic_program, translated_program };

/// Bits of `FragmentWords::depth_flags`.
namespace depth_flag {
inline constexpr u32 w_buffer = 1, shaded_on_gpu = 2, written_by_shader = 4;
} // namespace depth_flag

inline constexpr u32 procedural_texture_flag = 1 << 10;

/// The fragment shader's specialization constants, in the order of their ids. Most are registers, less the
/// bits that mean nothing or that the shader reads from its block.
struct FragmentWords {
    using StageWords = std::array<u32, gpu::combiner_stage_count>;

    StageWords sources{}, operands{}, operations{}, scales{};
    u32 buffer_update = 0;
    u32 texture_config = 0;
    u32 lighting = 0;
    u32 alpha_test = 0;
    u32 depth_flags = 0;
    u32 generic = 0;

    bool operator==(const FragmentWords&) const = default;
};

/// How a fragment's colour gets into the target. What the device has as dynamic state stays at its default in
/// a key.
struct ColorOutput {
    std::optional<u32> blend_function; ///< the register; none while blending is off
    u8 write_mask = 0xF;               ///< red is the lowest bit
    gpu::LogicOp logic_op = gpu::LogicOp::off;

    bool operator==(const ColorOutput&) const = default;
};

struct PipelineKey {
    VertexSource vertex_source = VertexSource::cpu_shaded;
    VkShaderModule translated_module = VK_NULL_HANDLE; ///< null for the other two sources
    FragmentWords fragment_words;
    ColorOutput output;
    bool has_depth = false;

    bool operator==(const PipelineKey&) const = default;
};

struct PipelineKeyHash {
    size_t operator()(const PipelineKey& key) const;
};

/// The key of the pipeline that interprets the vertex program instead of running its translation.
PipelineKey interpreted_key(PipelineKey key);

/// The key of a slower pipeline that draws the same, and that many draws share: it reads the combiners, the
/// texture units and the alpha test from the draw's block.
PipelineKey generic_key(const PipelineKey& key);

/// All generic keys of a device on which blending and logic operations are dynamic, the likeliest first.
std::vector<PipelineKey> list_pipeline_keys(bool gpu_shading);

} // namespace display
