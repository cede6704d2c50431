/*
 * Swaps entries of a device's Vulkan function table for functions that check or alter a call and
 * then mostly pass it on to the driver. Allocation records which kind of memory was asked for, and
 * mapping, invalidating and binding images look that record up, so memory has to be allocated
 * through the table first. The saved driver table and the records are global, because plain
 * function pointers carry no state.
 */
#include "display/discrete_card.h"

#include <cstring>
#include <map>

#include <doctest/doctest.h>

namespace {

// The values are the indices of `memoryTypes` below, and their order counts: `map` refuses
// whatever comes before `coherent`.
enum MemoryType : u32 { unreachable, local, coherent, cached, type_count };

constexpr u64 descriptor_alignment = 256, image_alignment = 64 << 10;
constexpr u8 rubbish = 0xA7;
/// How much of each allocation is filled with it. The tests' small pictures reach no further.
constexpr u64 max_rubbish_bytes = 2 << 20;

struct Allocation {
    u32 type = 0;
    std::span<u8> bytes;
    std::vector<u8> in_cache; ///< what the processor sees of cached memory
};

VolkDeviceTable driver;
std::map<VkDeviceMemory, Allocation> allocations;

VkResult allocate(VkDevice device, const VkMemoryAllocateInfo* asked, const VkAllocationCallbacks* allocator,
                  VkDeviceMemory* memory) {
    VkMemoryAllocateInfo info = *asked;
    // The driver's memory all comes from type 0; the kind that the caller chose lives on in the
    // record alone.
    info.memoryTypeIndex = 0;
    void* mapped = nullptr;
    REQUIRE(driver.vkAllocateMemory(device, &info, allocator, memory) == VK_SUCCESS);
    // Stays mapped for good. Vulkan forbids mapping memory twice, so `map` hands out this pointer
    // and does not call the driver.
    REQUIRE(driver.vkMapMemory(device, *memory, 0, VK_WHOLE_SIZE, 0, &mapped) == VK_SUCCESS);
    std::memset(mapped, rubbish, std::min<u64>(info.allocationSize, max_rubbish_bytes));
    allocations[*memory] = {asked->memoryTypeIndex, {static_cast<u8*>(mapped), info.allocationSize}};
    return VK_SUCCESS;
}

VkResult map(VkDevice, VkDeviceMemory memory, VkDeviceSize offset, VkDeviceSize, VkMemoryMapFlags,
             void** mapped) {
    Allocation& allocation = allocations.at(memory);
    if (allocation.type < coherent) return VK_ERROR_MEMORY_MAP_FAILED;
    // Each mapping starts from rubbish, so reading before an invalidation gives 0xA7 bytes instead
    // of the GPU's results.
    if (allocation.type == cached) allocation.in_cache.assign(allocation.bytes.size(), rubbish);
    *mapped = (allocation.type == cached ? allocation.in_cache.data() : allocation.bytes.data()) + offset;
    return VK_SUCCESS;
}

VkResult invalidate(VkDevice device, u32 count, const VkMappedMemoryRange* ranges) {
    for (const VkMappedMemoryRange& range : std::span(ranges, count)) {
        Allocation& allocation = allocations.at(range.memory);
        REQUIRE(allocation.type == cached);
        // The size may be VK_WHOLE_SIZE, the largest u64, so it is cut to what is left: 768 bytes
        // from offset 256 of 1024.
        std::memcpy(&allocation.in_cache[range.offset], &allocation.bytes[range.offset],
                    std::min<u64>(range.size, allocation.bytes.size() - range.offset));
    }
    return driver.vkInvalidateMappedMemoryRanges(device, count, ranges);
}

VkResult bind_image(VkDevice device, VkImage image, VkDeviceMemory memory, VkDeviceSize offset) {
    CHECK(allocations.at(memory).type == local);
    CHECK(offset % image_alignment == 0);
    return driver.vkBindImageMemory(device, image, memory, offset);
}

void push_descriptors(VkCommandBuffer commands, VkPipelineBindPoint point, VkPipelineLayout layout, u32 set,
                      u32 count, const VkWriteDescriptorSet* writes) {
    for (const VkWriteDescriptorSet& write : std::span(writes, count))
        if (write.pBufferInfo) CHECK(write.pBufferInfo->offset % descriptor_alignment == 0);
    driver.vkCmdPushDescriptorSetKHR(commands, point, layout, set, count, writes);
}

} // namespace

void imitate_discrete_card(display::RendererDevice& device) {
    device.properties.deviceType = VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU;
    VkPhysicalDeviceLimits& limits = device.properties.limits;
    limits.minUniformBufferOffsetAlignment = limits.minStorageBufferOffsetAlignment = descriptor_alignment;
    device.memory = {
        .memoryTypeCount = type_count,
        .memoryTypes = {{0, 1},
                        {VK_MEMORY_PROPERTY_DEVICE_LOCAL_BIT, 0},
                        {VK_MEMORY_PROPERTY_HOST_VISIBLE_BIT | VK_MEMORY_PROPERTY_HOST_COHERENT_BIT, 1},
                        {VK_MEMORY_PROPERTY_HOST_VISIBLE_BIT | VK_MEMORY_PROPERTY_HOST_CACHED_BIT, 1}},
        .memoryHeapCount = 2,
        .memoryHeaps = {{u64{2} << 30, VK_MEMORY_HEAP_DEVICE_LOCAL_BIT}, {u64{8} << 30, 0}}};

    VolkDeviceTable& vk = device.vk;
    // Saved before the entries are replaced, or the replacements would call themselves.
    driver = vk;
    allocations.clear();
    vk.vkAllocateMemory = allocate;
    vk.vkMapMemory = map;
    vk.vkInvalidateMappedMemoryRanges = invalidate;
    vk.vkBindImageMemory = bind_image;
    vk.vkCmdPushDescriptorSetKHR = push_descriptors;
    vk.vkGetBufferMemoryRequirements = [](VkDevice on, VkBuffer buffer, VkMemoryRequirements* needs) {
        driver.vkGetBufferMemoryRequirements(on, buffer, needs);
        // Sets bits 0 to 3, so buffers may use all four kinds, and the caller has to choose by
        // properties.
        needs->memoryTypeBits = (1 << type_count) - 1;
    };
    // Images are offered the two kinds that cannot be mapped. Taking simply the first one allowed
    // gives `unreachable`, which fails the check in `bind_image`.
    vk.vkGetImageMemoryRequirements = [](VkDevice on, VkImage image, VkMemoryRequirements* needs) {
        driver.vkGetImageMemoryRequirements(on, image, needs);
        *needs = {needs->size, image_alignment, 1 << unreachable | 1 << local};
    };
}
