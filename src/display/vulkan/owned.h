// The one owner of a Vulkan object, which destroys it. The GPU must be done with the object by then.
//
//     Owned<VkFence> fence;
//     TRY(hw_step("create a fence", fence.create(device, {.sType = VK_STRUCTURE_TYPE_FENCE_CREATE_INFO})));
//     device.vk.vkWaitForFences(device.handle, 1, fence.address(), VK_TRUE, UINT64_MAX);
#pragma once

#include <utility>

#include "display/vulkan/device.h"

namespace display {

/// How objects of one type are made and destroyed.
template <class Handle> struct ObjectKind;

#define MORVEK_OBJECT_KIND(Handle, CreateInfo, create_function, destroy_function)                            \
    template <> struct ObjectKind<Handle> {                                                                  \
        using Info = CreateInfo;                                                                             \
        static constexpr auto create = &VolkDeviceTable::create_function;                                    \
        static constexpr auto destroy = &VolkDeviceTable::destroy_function;                                  \
    };
#define MORVEK_PLAIN_KIND(Name)                                                                              \
    MORVEK_OBJECT_KIND(Vk##Name, Vk##Name##CreateInfo, vkCreate##Name, vkDestroy##Name)
MORVEK_PLAIN_KIND(Buffer)
MORVEK_PLAIN_KIND(CommandPool)
MORVEK_PLAIN_KIND(DescriptorPool)
MORVEK_PLAIN_KIND(DescriptorSetLayout)
MORVEK_PLAIN_KIND(DescriptorUpdateTemplate)
MORVEK_PLAIN_KIND(Fence)
MORVEK_PLAIN_KIND(Framebuffer)
MORVEK_PLAIN_KIND(Image)
MORVEK_PLAIN_KIND(ImageView)
MORVEK_PLAIN_KIND(PipelineCache)
MORVEK_PLAIN_KIND(PipelineLayout)
MORVEK_PLAIN_KIND(QueryPool)
MORVEK_PLAIN_KIND(RenderPass)
MORVEK_PLAIN_KIND(Sampler)
MORVEK_PLAIN_KIND(Semaphore)
MORVEK_PLAIN_KIND(ShaderModule)
MORVEK_OBJECT_KIND(VkDeviceMemory, VkMemoryAllocateInfo, vkAllocateMemory, vkFreeMemory)
MORVEK_OBJECT_KIND(VkSwapchainKHR, VkSwapchainCreateInfoKHR, vkCreateSwapchainKHR, vkDestroySwapchainKHR)
// Pipelines are made through a cache, so they are adopted: `Owned<VkPipeline>(device, pipeline)`.
MORVEK_OBJECT_KIND(VkPipeline, VkGraphicsPipelineCreateInfo, vkCreateGraphicsPipelines, vkDestroyPipeline)
#undef MORVEK_PLAIN_KIND
#undef MORVEK_OBJECT_KIND

template <class Handle> class Owned {
public:
    Owned() = default;
    Owned(const Device& made_on, Handle made) : device(&made_on), handle(made) {}
    Owned(Owned&& other) noexcept : device(other.device), handle(std::exchange(other.handle, nullptr)) {}
    Owned& operator=(Owned&& other) noexcept {
        Owned taken(std::move(other));
        std::swap(device, taken.device);
        std::swap(handle, taken.handle);
        return *this;
    }
    ~Owned() {
        if (handle) (device->vk.*ObjectKind<Handle>::destroy)(device->handle, handle, nullptr);
    }

    /// What was held before is destroyed once the new object exists, and kept on a failure.
    [[nodiscard]] VkResult create(const Device& on, const typename ObjectKind<Handle>::Info& info) {
        Handle made = nullptr;
        const VkResult result = (on.vk.*ObjectKind<Handle>::create)(on.handle, &info, nullptr, &made);
        if (result == VK_SUCCESS) *this = Owned(on, made);
        return result;
    }

    Handle operator*() const { return handle; }
    /// For the functions that take an array.
    const Handle* address() const { return &handle; }
    explicit operator bool() const { return handle != nullptr; }

private:
    const Device* device = nullptr;
    Handle handle = nullptr;
};

} // namespace display
