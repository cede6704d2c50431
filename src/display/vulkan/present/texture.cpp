/*
 * Makes textures of one format and one mip level, records the copies that fill them, and builds
 * the samplers and descriptors through which fragment shaders read them. A texture starts out
 * undefined: create_texture only gives it memory and a view, and record_upload has to bring in the
 * texels before it is sampled. The ImageUse constants describe the states an image passes through,
 * and record_change turns a pair of them into a barrier. On the descriptor side the order is
 * layout, pool, set, then write_descriptor for each binding. All image descriptors share one type,
 * so the layout, the pool and the writes agree.
 */
#include "display/vulkan/present/texture.h"

namespace display {

namespace {

constexpr VkFormat texture_format = VK_FORMAT_R8G8B8A8_UNORM;
// One mip level and one layer, as create_texture makes them. An image with more of either would be
// changed and viewed only in its first.
constexpr VkImageSubresourceRange whole_image{VK_IMAGE_ASPECT_COLOR_BIT, 0, 1, 0, 1};
constexpr VkDescriptorType texture_descriptor = VK_DESCRIPTOR_TYPE_COMBINED_IMAGE_SAMPLER;

struct ImageUse {
    VkImageLayout layout;
    VkAccessFlags access;
    VkPipelineStageFlags stage;
};

// Nothing to wait for and nothing to keep: moving on from UNDEFINED lets the driver throw away
// whatever the image held.
constexpr ImageUse unused{VK_IMAGE_LAYOUT_UNDEFINED, 0, VK_PIPELINE_STAGE_TOP_OF_PIPE_BIT};
constexpr ImageUse written{VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL, VK_ACCESS_TRANSFER_WRITE_BIT,
                           VK_PIPELINE_STAGE_TRANSFER_BIT};
constexpr ImageUse sampled{VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL, VK_ACCESS_SHADER_READ_BIT,
                           VK_PIPELINE_STAGE_FRAGMENT_SHADER_BIT};

// Work in the `from` stage finishes before work in the `to` stage starts, and the layout changes
// in between. `from` has to name the layout that the image really is in, or be `unused` when its
// contents may be lost. The image stays with its queue family.
void record_change(const Device& device, VkCommandBuffer commands, VkImage image, ImageUse from,
                   ImageUse to) {
    const VkImageMemoryBarrier barrier{.sType = VK_STRUCTURE_TYPE_IMAGE_MEMORY_BARRIER,
                                       .srcAccessMask = from.access,
                                       .dstAccessMask = to.access,
                                       .oldLayout = from.layout,
                                       .newLayout = to.layout,
                                       .srcQueueFamilyIndex = VK_QUEUE_FAMILY_IGNORED,
                                       .dstQueueFamilyIndex = VK_QUEUE_FAMILY_IGNORED,
                                       .image = image,
                                       .subresourceRange = whole_image};
    device.vk.vkCmdPipelineBarrier(commands, from.stage, to.stage, 0, 0, nullptr, 0, nullptr, 1, &barrier);
}

} // namespace

VkImageViewCreateInfo color_view_of(VkImage image, VkFormat format) {
    return {.sType = VK_STRUCTURE_TYPE_IMAGE_VIEW_CREATE_INFO,
            .image = image,
            .viewType = VK_IMAGE_VIEW_TYPE_2D,
            .format = format,
            .subresourceRange = whole_image};
}

// The longer side decides: with a limit of 4096, an image of 5000 by 100 does not fit.
bool fits_device(const Device& device, VkExtent2D size) {
    return std::max(size.width, size.height) <= device.properties.limits.maxImageDimension2D;
}

// The steps depend on each other: the image tells what memory it needs, the memory is bound, and
// only then can a view be made. A failed step returns its error at once, and the half-made texture
// goes out of scope. Its members are destroyed in reverse order of declaration, so the view goes
// before the image and the image before its memory.
base::Result<Texture> create_texture(const Device& device, VkExtent2D size, const ResourceSteps& steps) {
    // Checked by hand because a size over the limit is invalid use of vkCreateImage, which need
    // not report it. The caller sees it as a failure of the create step.
    if (!fits_device(device, size)) return steps.error(steps.create, VK_ERROR_FORMAT_NOT_SUPPORTED);
    Texture texture{.size = size};
    // Fields left out are zero, which means optimal tiling and the layout UNDEFINED. The processor
    // cannot write such texels directly, so they arrive by a buffer copy, hence the transfer
    // usage.
    const VkImageCreateInfo info{.sType = VK_STRUCTURE_TYPE_IMAGE_CREATE_INFO,
                                 .imageType = VK_IMAGE_TYPE_2D,
                                 .format = texture_format,
                                 .extent = {size.width, size.height, 1},
                                 .mipLevels = 1,
                                 .arrayLayers = 1,
                                 .samples = VK_SAMPLE_COUNT_1_BIT,
                                 .usage = VK_IMAGE_USAGE_TRANSFER_DST_BIT | VK_IMAGE_USAGE_SAMPLED_BIT};
    TRY(steps.check(steps.create, texture.image.create(device, info)));

    VkMemoryRequirements needs{};
    device.vk.vkGetImageMemoryRequirements(device.handle, *texture.image, &needs);
    // The driver may ask for more than width times height times 4 bytes, so its own size and type
    // bits are used.
    auto memory = alloc_device_memory(device, needs.size, needs.memoryTypeBits,
                                      VK_MEMORY_PROPERTY_DEVICE_LOCAL_BIT, steps);
    TRY(memory);
    texture.memory = std::move(memory->handle);
    TRY(steps.check(steps.bind,
                    device.vk.vkBindImageMemory(device.handle, *texture.image, *texture.memory, 0)));
    // Vulkan wants memory bound to the image before a view of it is made.
    TRY(steps.check(steps.finish,
                    texture.view.create(device, color_view_of(*texture.image, texture_format))));
    return texture;
}

void record_upload(const Device& device, VkCommandBuffer commands, const TextureUpload& upload) {
    // Row length and image height stay zero, which means that rows are packed as tightly as the
    // area is wide. An area of 64 by 32 reads 64 * 32 * 4 = 8192 bytes from `offset`, with a new
    // row every 256. The offset has to be a multiple of 4, the size of a texel.
    const VkBufferImageCopy region{.bufferOffset = upload.offset,
                                   .imageSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 0, 1},
                                   .imageOffset = {upload.area.offset.x, upload.area.offset.y, 0},
                                   .imageExtent = {upload.area.extent.width, upload.area.extent.height, 1}};
    // For a filled texture this waits until earlier fragment shaders have read it, and keeps the
    // texels outside the area. For a new one the old contents are dropped, so texels that the
    // first upload does not cover stay undefined.
    record_change(device, commands, upload.image, upload.was_filled ? sampled : unused, written);
    device.vk.vkCmdCopyBufferToImage(commands, upload.source, upload.image, written.layout, 1, &region);
    // Makes the copied texels visible to fragment shaders, and leaves the layout that the next
    // upload expects when `was_filled` is set.
    record_change(device, commands, upload.image, written, sampled);
}

VkSamplerCreateInfo sampler_with(VkFilter filter) {
    return {.sType = VK_STRUCTURE_TYPE_SAMPLER_CREATE_INFO,
            .magFilter = filter,
            .minFilter = filter,
            .addressModeU = VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_EDGE,
            .addressModeV = VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_EDGE,
            .addressModeW = VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_EDGE};
}

// `count` takes the first entries of the array: 1 gives binding 0 alone, 2 gives both. More would
// read past its end.
VkResult create_descriptor_set_layout(Owned<VkDescriptorSetLayout>& layout, const Device& device, u32 count) {
    constexpr VkDescriptorSetLayoutBinding bindings[] = {
        {0, texture_descriptor, 1, VK_SHADER_STAGE_FRAGMENT_BIT},
        {1, texture_descriptor, 1, VK_SHADER_STAGE_FRAGMENT_BIT}};
    return layout.create(device, {.sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_CREATE_INFO,
                                  .bindingCount = count,
                                  .pBindings = bindings});
}

// `textures` is the total over all sets: two sets of two textures need 4. Without the flag for
// freeing single sets, they go back only when the pool is reset or destroyed.
VkResult create_descriptor_pool(Owned<VkDescriptorPool>& pool, const Device& device, u32 sets, u32 textures) {
    const VkDescriptorPoolSize size{texture_descriptor, textures};
    return pool.create(device, {.sType = VK_STRUCTURE_TYPE_DESCRIPTOR_POOL_CREATE_INFO,
                                .maxSets = sets,
                                .poolSizeCount = 1,
                                .pPoolSizes = &size});
}

// The new set has no valid descriptors: each binding that a shader uses needs a write_descriptor
// before the set is drawn with.
VkResult allocate_descriptor_set(VkDescriptorSet& set, const Device& device, VkDescriptorPool pool,
                                 VkDescriptorSetLayout layout) {
    const VkDescriptorSetAllocateInfo info{.sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_ALLOCATE_INFO,
                                           .descriptorPool = pool,
                                           .descriptorSetCount = 1,
                                           .pSetLayouts = &layout};
    return device.vk.vkAllocateDescriptorSets(device.handle, &info, &set);
}

// The change happens at once on the processor and is not recorded in a command buffer, so it does
// not wait for the GPU. For a texture filled by record_upload, the layout in `image` has to be
// SHADER_READ_ONLY_OPTIMAL.
void write_descriptor(const Device& device, VkDescriptorSet set, u32 binding,
                      const VkDescriptorImageInfo& image) {
    const VkWriteDescriptorSet write{.sType = VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET,
                                     .dstSet = set,
                                     .dstBinding = binding,
                                     .descriptorCount = 1,
                                     .descriptorType = texture_descriptor,
                                     .pImageInfo = &image};
    device.vk.vkUpdateDescriptorSets(device.handle, 1, &write, 0, nullptr);
}

} // namespace display
