// The three compute shaders that work on whole pictures. Each gets its pipeline at its first use.
#pragma once

#include "display/hardware/batch/submissions.h"
#include "gpu/formats/color_format.h"

namespace display {

/// All sizes are in pixels of the images, and rows are counted from an image's bottom, as the guest's are.
struct TransferParams {
    u32 output_width = 0, output_height = 0;
    /// With `flip`, source row r is `flip_rows` - 1 - r.
    u32 flip_rows = 0;
    u32 destination_height = 0;
    /// Source pixels that are averaged into one.
    u32 box_width = 1, box_height = 1;
    u32 flip = 0;
    /// The `ColorFormat`s to whose precision the source's pixels and the result are cut.
    u32 input_format = 0, output_format = 0;
    u32 source_first_row = 0, source_height = 0;
};

struct DepthToColorParams {
    u32 width = 0, height = 0;
    u32 has_stencil = 0, float_depth = 0;
};

class UtilityPipelines {
public:
    UtilityPipelines(const Device& on, Submissions& recorder) : device(on), submissions(recorder) {}

    /// The pipelines are made through it, so that the next start finds them.
    VkPipelineCache cache = VK_NULL_HANDLE;

    base::Result<void> blit_surfaces(Work work, const ImageRecord& source, const ImageRecord& destination,
                                     const TransferParams& params);

    /// Turns a surface's picture by a quarter, so that it is upright.
    base::Result<void> turn_upright(const ImageRecord& source, const ImageRecord& destination);

    /// Turns the `PixelPlanes` of a depth surface into the texels that a title sees when it samples the
    /// buffer's bytes as colors.
    base::Result<void> depth_to_color(VkDescriptorBufferInfo planes, const ImageRecord& destination,
                                      const DepthToColorParams& params);

private:
    /// A storage image or a storage buffer.
    using Binding = std::variant<VkDescriptorImageInfo, VkDescriptorBufferInfo>;

    struct UtilityPipeline {
        Owned<VkDescriptorSetLayout> set_layout;
        Owned<VkPipelineLayout> layout;
        Owned<VkPipeline> pipeline;
    };
    struct Dispatch {
        std::span<const u32> spirv;
        Work work{};
        Binding input;
        const ImageRecord& destination;
        std::span<const std::byte> constants;
        u32 width = 0, height = 0;
    };

    base::Result<void> create_utility_pipeline(UtilityPipeline& utility, const Dispatch& dispatch);
    base::Result<void> run(UtilityPipeline& utility, const Dispatch& dispatch);

    const Device& device;
    Submissions& submissions;
    UtilityPipeline blit, upright, depth_conversion;
};

} // namespace display
