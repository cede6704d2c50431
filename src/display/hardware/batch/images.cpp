/*
 * Creates images and places them in large memory blocks, each of which tracks its free space as a
 * map of gaps. A new image takes the first gap that fits in a block of its memory type, or a new
 * block if there is none. Its piece of memory returns itself on destruction, is joined with the
 * free space around it, and the block is released once it is empty. Pieces point at their block
 * and at the `ImageMemory`, so neither may move while a piece lives.
 */
#include "display/hardware/batch/images.h"

#include <algorithm>

namespace display {

namespace {

// 32 MiB, or 33,554,432 bytes. A larger image gets a block of exactly its own size.
constexpr u64 block_size = 32 << 20;
constexpr VkMemoryPropertyFlags image_memory_flags = VK_MEMORY_PROPERTY_DEVICE_LOCAL_BIT;

// The old layout is undefined, which lets the driver drop the contents, so this suits only a new
// image. All later commands wait for the move.
void move_to_general_layout(const Device& device, VkCommandBuffer commands, VkImage image,
                            const VkImageSubresourceRange& whole) {
    const VkImageMemoryBarrier2 barrier{.sType = VK_STRUCTURE_TYPE_IMAGE_MEMORY_BARRIER_2,
                                        .dstStageMask = VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT,
                                        .dstAccessMask =
                                            VK_ACCESS_2_MEMORY_READ_BIT | VK_ACCESS_2_MEMORY_WRITE_BIT,
                                        .oldLayout = VK_IMAGE_LAYOUT_UNDEFINED,
                                        .newLayout = VK_IMAGE_LAYOUT_GENERAL,
                                        .srcQueueFamilyIndex = VK_QUEUE_FAMILY_IGNORED,
                                        .dstQueueFamilyIndex = VK_QUEUE_FAMILY_IGNORED,
                                        .image = image,
                                        .subresourceRange = whole};
    const VkDependencyInfo dependency{.sType = VK_STRUCTURE_TYPE_DEPENDENCY_INFO,
                                      .imageMemoryBarrierCount = 1,
                                      .pImageMemoryBarriers = &barrier};
    device.vk.vkCmdPipelineBarrier2(commands, &dependency);
}

} // namespace

void ImageMemory::GiveBack::operator()(Place* place) const {
    // The place must still exist here, since its block and range are read from it.
    owner->give_back(*place);
    delete place;
}

// If binding fails, the piece goes out of scope and its room becomes a gap again. The caller must
// keep the piece for as long as it uses the image.
base::Result<ImageMemory::Piece> ImageMemory::bind(VkImage image) {
    VkMemoryRequirements needs{};
    device.vk.vkGetImageMemoryRequirements(device.handle, image, &needs);
    auto piece = take(needs);
    TRY(piece);
    const Place& place = **piece;
    TRY(hw_step("bind image memory", device.vk.vkBindImageMemory(device.handle, image,
                                                                 *place.block->memory.handle, place.offset)));
    return piece;
}

base::Result<ImageMemory::Piece> ImageMemory::take(const VkMemoryRequirements& needs) {
    const auto type = find_memory_type(device, needs.memoryTypeBits, image_memory_flags);
    for (Block& block : blocks) {
        // A block has memory of one type only, and the image may not accept another.
        if (block.type != type) continue;
        if (Piece piece = cut(block, needs)) return piece;
    }
    const u64 size = std::max<u64>(block_size, needs.size);
    auto memory = alloc_device_memory(device, size, needs.memoryTypeBits, image_memory_flags);
    TRY(memory);
    // A list, unlike a vector, never moves its elements, so the block pointers in existing pieces
    // stay valid. The new block is one gap from 0 to its end.
    blocks.push_back({std::move(*memory), *type, size, {{0, size}}});
    // Cannot fail: offset 0 meets any alignment, and the block is at least as large as the image.
    return cut(blocks.back(), needs);
}

/// Takes the piece from the first gap that is large enough; null when there is none.
ImageMemory::Piece ImageMemory::cut(Block& block, const VkMemoryRequirements& needs) {
    for (const auto& gap : block.gaps) {
        // These are copies, because erasing the gap below destroys the original.
        const auto [start, size] = gap;
        // For 512 bytes aligned to 256, a gap at 100 of size 1000 gives offset 256 and end 768. It
        // leaves two gaps: 156 bytes at 100 and 332 bytes at 768.
        const u64 offset = align_up(start, needs.alignment), end = offset + needs.size;
        if (end > start + size) continue;
        block.gaps.erase(start);
        if (offset > start) block.gaps[start] = offset - start;
        if (end < start + size) block.gaps[end] = start + size - end;
        return Piece(new Place{&block, offset, needs.size}, {this});
    }
    return nullptr;
}

// Adds the range as a gap and joins it with its neighbors, so that no two gaps touch and large
// images can fit again. With gaps of 100 bytes at 0 and 50 at 300, returning 200 bytes at 100
// leaves a single gap of 350 at 0.
void ImageMemory::give_back(const Place& place) {
    std::map<u64, u64>& gaps = place.block->gaps;
    auto gap = gaps.emplace(place.offset, place.size).first;
    if (gap != gaps.begin() && std::prev(gap)->first + std::prev(gap)->second == gap->first) {
        std::prev(gap)->second += gap->second;
        // `erase` gives the gap after the erased one, so the one before that is the gap that just
        // grew.
        gap = std::prev(gaps.erase(gap));
    }
    if (const auto next = gaps.find(gap->first + gap->second); next != gaps.end()) {
        gap->second += next->second;
        gaps.erase(next);
    }
    // One gap spans the whole block, so no piece points into it any more. Blocks are compared by
    // address.
    if (gap->second == place.block->size)
        blocks.remove_if([&](const Block& each) { return &each == place.block; });
}

base::Result<ImageRecord> create_image(const Device& device, ImageMemory& memory, VkCommandBuffer commands,
                                       const ImageShape& shape) {
    ImageRecord record{.shape = shape};
    TRY(hw_step("create an image", record.image.create(device, {.sType = VK_STRUCTURE_TYPE_IMAGE_CREATE_INFO,
                                                                .imageType = VK_IMAGE_TYPE_2D,
                                                                .format = shape.format,
                                                                .extent = {shape.width, shape.height, 1},
                                                                .mipLevels = shape.levels,
                                                                .arrayLayers = 1,
                                                                .samples = VK_SAMPLE_COUNT_1_BIT,
                                                                .usage = shape.usage})));
    // Memory must be bound before a view can be made. The record declares its memory before its
    // image, so on destruction the image goes first.
    auto piece = memory.bind(*record.image);
    TRY(piece);
    record.memory = std::move(*piece);

    const VkImageSubresourceRange whole{shape.aspects(), 0, shape.levels, 0, 1};
    // Vulkan allows no view of an image whose usage is copying alone.
    if (shape.usage & ~copied_both_ways) {
        const VkImageViewCreateInfo view{.sType = VK_STRUCTURE_TYPE_IMAGE_VIEW_CREATE_INFO,
                                         .image = *record.image,
                                         .viewType = VK_IMAGE_VIEW_TYPE_2D,
                                         .format = shape.format,
                                         .subresourceRange = whole};
        TRY(hw_step("create an image view", record.view.create(device, view)));
    }
    // Recorded after the last step that can fail, so the command buffer never refers to an image
    // that was destroyed on an error.
    move_to_general_layout(device, commands, *record.image, whole);
    return record;
}

} // namespace display
