/*
 * Copies texels into staging space and records their transfer into a new image, level by level.
 * The image is returned at once, but holds the texels only after the GPU has run the commands.
 */
#include "display/hardware/textures/texture_upload.h"

#include <cstring>

namespace display {

base::Result<ImageRecord> stage_texture_upload(const Device& device, Submissions& submissions,
                                               std::span<const std::byte> texels, u32 width, u32 height,
                                               u32 levels) {
    const auto space = submissions.stage(texels.size());
    TRY(space);
    std::memcpy(space->bytes.data(), texels.data(), texels.size());

    std::vector<VkBufferImageCopy> copies;
    // The levels lie one after another without gaps. For 8x4 texels, level 1 starts 128 bytes in
    // and level 2 another 32 bytes on. A side that would shrink to zero stays at 1, as in 2x1
    // followed by 1x1.
    for (u64 offset = space->offset; copies.size() < levels;) {
        const u32 level = static_cast<u32>(copies.size());
        const VkExtent3D extent{std::max(width >> level, 1u), std::max(height >> level, 1u), 1};
        copies.push_back({.bufferOffset = offset,
                          .imageSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, level, 0, 1},
                          .imageExtent = extent});
        offset += u64{extent.width} * extent.height * sizeof(u32);
    }
    const auto commands = submissions.record(Work::upload);
    TRY(commands);
    auto image =
        submissions.create_image({width, height, copied_both_ways | VK_IMAGE_USAGE_SAMPLED_BIT, levels});
    TRY(image);
    device.vk.vkCmdCopyBufferToImage(*commands, space->buffer, *image->image, VK_IMAGE_LAYOUT_GENERAL, levels,
                                     copies.data());
    return image;
}

} // namespace display
