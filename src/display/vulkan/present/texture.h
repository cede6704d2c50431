// RGBA8 pictures that come from the processor and that fragment shaders sample.
#pragma once

#include "display/vulkan/memory.h"

namespace display {

/// How many copies there are of everything that a frame writes while the GPU may still draw the one before.
inline constexpr size_t frame_slot_count = 2;

struct Texture {
    Owned<VkDeviceMemory> memory;
    Owned<VkImage> image;
    Owned<VkImageView> view;
    VkExtent2D size{};
};

VkImageViewCreateInfo color_view_of(VkImage image, VkFormat format);

bool fits_device(const Device& device, VkExtent2D size);

/// It holds nothing until its first upload.
base::Result<Texture> create_texture(const Device& device, VkExtent2D size, const ResourceSteps& steps);

struct TextureUpload {
    VkImage image = VK_NULL_HANDLE;
    VkRect2D area{};
    /// Whether the texture has a picture already, which earlier frames may still sample.
    bool was_filled = false;
    /// The buffer that holds the rows, without gaps.
    VkBuffer source = VK_NULL_HANDLE;
    u64 offset = 0;
};

/// Outside a render pass. Leaves the image in the layout SHADER_READ_ONLY_OPTIMAL.
void record_upload(const Device& device, VkCommandBuffer commands, const TextureUpload& upload);

/// The sampler clamps to the edges.
VkSamplerCreateInfo sampler_with(VkFilter filter);

/// The layout has `count` textures for the fragment stage, from binding 0 on; there are at most two.
[[nodiscard]] VkResult create_descriptor_set_layout(Owned<VkDescriptorSetLayout>& layout,
                                                    const Device& device, u32 count);

[[nodiscard]] VkResult create_descriptor_pool(Owned<VkDescriptorPool>& pool, const Device& device, u32 sets,
                                              u32 textures);

[[nodiscard]] VkResult allocate_descriptor_set(VkDescriptorSet& set, const Device& device,
                                               VkDescriptorPool pool, VkDescriptorSetLayout layout);

/// No frame in flight may use the set.
void write_descriptor(const Device& device, VkDescriptorSet set, u32 binding,
                      const VkDescriptorImageInfo& image);

} // namespace display
