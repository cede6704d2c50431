// Device memory, and buffers that the processor reads and writes in place.
#pragma once

#include "display/vulkan/owned.h"

namespace display {

/// How the failures of making a buffer or an image are worded.
struct ResourceSteps {
    base::Error (*error)(std::string_view step, VkResult result) = hw_step_error;
    std::string_view create;
    /// A whole message, not a step.
    std::string_view no_memory = "no memory type fits";
    std::string_view allocate = "allocate memory";
    std::string_view bind;
    /// Mapping a buffer, or making an image's view.
    std::string_view finish;

    base::Result<void> check(std::string_view step, VkResult result) const {
        if (result == VK_SUCCESS) return {};
        return error(step, result);
    }
};

inline constexpr ResourceSteps renderer_buffer_steps{
    .create = "create a buffer", .bind = "bind buffer memory", .finish = "map memory"};

/// The first type among the `allowed` bits that has all `required` flags.
std::optional<u32> find_memory_type(const Device& device, u32 allowed, VkMemoryPropertyFlags required);

struct DeviceMemory {
    Owned<VkDeviceMemory> handle;
    VkMemoryPropertyFlags flags = 0;
};

/// Takes memory of the first type that fits. When that is full, no other is tried.
base::Result<DeviceMemory> alloc_device_memory(const Device& device, u64 size, u32 allowed,
                                               VkMemoryPropertyFlags required,
                                               const ResourceSteps& steps = {});

/// Mapped for its whole life.
struct BufferRecord {
    Owned<VkDeviceMemory> memory;
    Owned<VkBuffer> buffer;
    /// Of the size that was asked for. Unless it is cached, reading it is very slow.
    std::span<u8> bytes;
    /// Whether writes must be flushed and reads invalidated. Only a cached buffer can need that.
    bool non_coherent = false;
};

/// `prefer_cached` is for a buffer that the processor reads.
base::Result<BufferRecord> create_buffer(const Device& device, u64 size, VkBufferUsageFlags usage,
                                         bool prefer_cached = false,
                                         const ResourceSteps& steps = renderer_buffer_steps);

} // namespace display
