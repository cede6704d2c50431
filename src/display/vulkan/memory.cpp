/*
 * Finds memory types, allocates device memory and makes buffers that the processor can reach.
 * `create_buffer` follows the order that Vulkan needs: create the buffer, ask for its
 * requirements, allocate, bind, then map. Each step that fails returns an error made from the
 * caller's `steps`.
 */
#include "display/vulkan/memory.h"

namespace display {

std::optional<u32> find_memory_type(const Device& device, u32 allowed, VkMemoryPropertyFlags required) {
    // Bit n of `allowed` stands for type n. With `allowed` 0b0110, type 0 is passed over even if
    // its flags fit, and the first match of types 1 and 2 is taken.
    for (u32 type = 0; type < device.memory.memoryTypeCount; ++type)
        if (bit(allowed, type) && (device.memory.memoryTypes[type].propertyFlags & required) == required)
            return type;
    return std::nullopt;
}

base::Result<DeviceMemory> alloc_device_memory(const Device& device, u64 size, u32 allowed,
                                               VkMemoryPropertyFlags required, const ResourceSteps& steps) {
    const auto type = find_memory_type(device, allowed, required);
    if (!type) return base::Error{std::string(steps.no_memory)};
    // These are all the flags of the type, which may be more than were required.
    DeviceMemory memory{.flags = device.memory.memoryTypes[*type].propertyFlags};
    const VkMemoryAllocateInfo info{
        .sType = VK_STRUCTURE_TYPE_MEMORY_ALLOCATE_INFO, .allocationSize = size, .memoryTypeIndex = *type};
    TRY(steps.check(steps.allocate, memory.handle.create(device, info)));
    return memory;
}

base::Result<BufferRecord> create_buffer(const Device& device, u64 size, VkBufferUsageFlags usage,
                                         bool prefer_cached, const ResourceSteps& steps) {
    BufferRecord made;
    const VkBufferCreateInfo info{
        .sType = VK_STRUCTURE_TYPE_BUFFER_CREATE_INFO, .size = size, .usage = usage};
    TRY(steps.check(steps.create, made.buffer.create(device, info)));

    VkMemoryRequirements needs{};
    device.vk.vkGetBufferMemoryRequirements(device.handle, *made.buffer, &needs);
    // Host visible is always required, because the buffer is mapped below. The size asked for is
    // Vulkan's, which may exceed `size`.
    const auto allocate = [&](VkMemoryPropertyFlags flags) {
        return alloc_device_memory(device, needs.size, needs.memoryTypeBits,
                                   VK_MEMORY_PROPERTY_HOST_VISIBLE_BIT | flags, steps);
    };
    auto memory =
        allocate(prefer_cached ? VK_MEMORY_PROPERTY_HOST_CACHED_BIT : VK_MEMORY_PROPERTY_HOST_COHERENT_BIT);
    // Not every GPU has cached memory for a buffer, but Vulkan guarantees a type that is visible
    // and coherent.
    if (!memory && prefer_cached) memory = allocate(VK_MEMORY_PROPERTY_HOST_COHERENT_BIT);
    TRY(memory);
    made.memory = std::move(memory->handle);
    // Read from the chosen type, not from the request, since cached memory can be coherent too.
    made.non_coherent = !(memory->flags & VK_MEMORY_PROPERTY_HOST_COHERENT_BIT);

    TRY(steps.check(steps.bind, device.vk.vkBindBufferMemory(device.handle, *made.buffer, *made.memory, 0)));
    void* mapped = nullptr;
    TRY(steps.check(steps.finish,
                    device.vk.vkMapMemory(device.handle, *made.memory, 0, VK_WHOLE_SIZE, 0, &mapped)));
    // The span covers the `size` asked for, without any padding in the allocation.
    made.bytes = {static_cast<u8*>(mapped), size};
    return made;
}

} // namespace display
