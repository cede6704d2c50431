// Which GPU is taken and what is enabled on it. Where lavapipe is too able, its answers are changed.
#include <doctest/doctest.h>

#include <thread>

#include "display/vulkan/idle_gpus.h"
#include "display/vulkan/memory.h"
#include "display/vulkan/spirv.h"
#include "support/vulkan.h"

using namespace display;

namespace {

/// Changes what the real function wrote to its last argument, until the instance goes.
template <class Answer, class... Args> struct Altered {
    // Static, because the function put into the table is a plain pointer and can carry no
    // captures. There is one pair for each set of template arguments. To alter the same entry
    // again, assign `change`: a second install would save the replacement itself as `real`, and it
    // would call itself without end.
    static inline void (*real)(Args..., Answer*);
    static inline std::function<void(Args..., Answer&)> change;

    // `change` is set before the entry is swapped, so the replacement has it from its first call.
    // The real function still runs first, so `change` starts from true answers and touches just
    // what it wants to.
    static void install(void (*&entry)(Args..., Answer*), std::function<void(Args..., Answer&)> how) {
        change = std::move(how);
        real = std::exchange(entry, [](Args... args, Answer* answer) {
            real(args..., answer);
            change(args..., *answer);
        });
    }
};

// Finds a record in the pNext chain by its type. The record must be in the chain, as the walk has
// no check for its end.
template <class Record> Record& chained(VkPhysicalDeviceFeatures2& features, VkStructureType type) {
    auto* record = static_cast<VkBaseOutStructure*>(features.pNext);
    while (record->sType != type) record = record->pNext;
    // Chained Vulkan structures all begin with sType and pNext, which is what lets the walk go on
    // without knowing their full types.
    return *reinterpret_cast<Record*>(record);
}

// Opens a device on the real driver. `instance` and `physical` are read from `device`, so it must
// stay declared before them. Tests write to the function table of `instance`, which the devices
// made by `capabilities` share.
struct Lavapipe : ValidatedVulkan {
    std::shared_ptr<RendererDevice> device = open_device();
    Instance& instance = *device->instance;
    VkPhysicalDevice physical = device->physical;

    /// A digit for each: dynamic blending, dynamic logic operation, logic operation, statistics, cache
    /// control.
    std::string capabilities() const {
        // A new device is made on each call, so the answers altered and the variables set at that
        // moment decide the digits.
        const auto made = *create_renderer_device(device->instance, {physical, 0});
        return fmt::format("{:d}{:d}{:d}{:d}{:d}", made->dynamic_blend, made->dynamic_logic_op,
                           made->logic_op_supported, made->pipeline_statistics, made->cache_control);
    }
};

} // namespace

// No driver takes part here. The instance has just two functions, and each handle is the address
// of an entry in `types`, from which the replaced properties call reads its answer.
TEST_CASE("a discrete GPU goes before an integrated one, and among equals the first that is usable") {
    // Static, so that `gpu` and the handles it makes can refer to it without a capture.
    static VkPhysicalDeviceType types[] = {
        VK_PHYSICAL_DEVICE_TYPE_CPU, VK_PHYSICAL_DEVICE_TYPE_INTEGRATED_GPU,
        VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU, VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU};
    const auto gpu = [](int index) { return reinterpret_cast<VkPhysicalDevice>(&types[index]); };
    Instance instance;
    instance.vk.vkGetPhysicalDeviceProperties = [](VkPhysicalDevice physical,
                                                   VkPhysicalDeviceProperties* out) {
        out->deviceType = *reinterpret_cast<VkPhysicalDeviceType*>(physical);
    };
    instance.vk.vkGetPhysicalDeviceQueueFamilyProperties = [](VkPhysicalDevice, u32* count,
                                                              VkQueueFamilyProperties* out) {
        *count = 3;
        // A null `out` asks for the count alone. Graphics goes to families 1 and 2 and not to 0,
        // so the choice of family 1 below shows that the first fitting family is taken.
        if (out) out[1].queueFlags = out[2].queueFlags = VK_QUEUE_GRAPHICS_BIT;
    };
    // When no GPU is picked the result is an empty choice, whose handle the last check compares
    // with null.
    const auto picked = [&](std::vector<VkPhysicalDevice> listed, VkPhysicalDevice unusable = nullptr) {
        const auto usable = [&](DeviceChoice choice) { return choice.physical != unusable; };
        return pick_device(instance, listed, usable).value_or(DeviceChoice{});
    };
    // GPUs 2 and 3 are both discrete, and the earlier one wins. In the next check the discrete one
    // is refused, and the integrated one goes before the CPU although both are usable.
    CHECK(picked({gpu(0), gpu(1), gpu(2), gpu(3)}).physical == gpu(2));
    CHECK(picked({gpu(2), gpu(1), gpu(0)}, gpu(2)).physical == gpu(1));
    CHECK(picked({gpu(0)}).queue_family == 1);
    CHECK(picked({gpu(0)}, gpu(0)).physical == nullptr);
}

TEST_CASE_FIXTURE(Lavapipe, "a GPU that lacks one of the renderer's needs is refused") {
    // The unaltered GPU must pass first, or the refusals below would prove nothing.
    CHECK(device_is_suitable(instance, {physical, 0}));
    // The number of families is one past the last valid index.
    CHECK(!device_is_suitable(instance,
                              {physical, static_cast<u32>(queue_families(instance, physical).size())}));
    // doctest runs the case anew for each SUBCASE with a fresh fixture, so one alteration doesn't
    // reach the next and the last check sees exactly one need missing.
    SUBCASE("Vulkan 1.3") {
        Altered<VkPhysicalDeviceProperties, VkPhysicalDevice>::install(
            instance.vk.vkGetPhysicalDeviceProperties,
            [](auto, auto& answer) { answer.apiVersion = VK_API_VERSION_1_2; });
    }
    SUBCASE("depth clamping") {
        Altered<VkPhysicalDeviceFeatures, VkPhysicalDevice>::install(
            instance.vk.vkGetPhysicalDeviceFeatures,
            [](auto, auto& answer) { answer.depthClamp = VK_FALSE; });
    }
    SUBCASE("push descriptors") {
        // The list of extensions cannot be read at all, which has to count as lacking the
        // extension.
        instance.vk.vkEnumerateDeviceExtensionProperties = [](auto...) {
            return VK_ERROR_OUT_OF_HOST_MEMORY;
        };
    }
    SUBCASE("a depth format") {
        instance.vk.vkGetPhysicalDeviceFormatProperties = [](auto...) {};
    }
    CHECK(!device_meets_needs(instance, physical));
}

TEST_CASE("a GPU that draws nothing is told of with what it lacks, and a software driver is none") {
    ValidatedVulkan vulkan;
    CHECK(reasons_of_idle_gpus().empty());
    // `reasons_of_idle_gpus` takes no instance whose table could be altered, so the function is
    // replaced by name. The plus sign turns the lambda into a plain function pointer.
    vulkan.replace_instance_function(
        "vkGetPhysicalDeviceProperties", +[](VkPhysicalDevice, VkPhysicalDeviceProperties* properties) {
            *properties = {.apiVersion = VK_API_VERSION_1_2,
                           .deviceType = VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU,
                           .deviceName = "Old card"};
        });
    CHECK(reasons_of_idle_gpus() == std::vector<std::string>{"Old card lacks Vulkan 1.3"});
}

TEST_CASE_FIXTURE(Lavapipe, "the depth format is the preferred one of those that the GPU has") {
    VkFormat missing = VK_FORMAT_UNDEFINED;
    Altered<VkFormatProperties, VkPhysicalDevice, VkFormat>::install(
        instance.vk.vkGetPhysicalDeviceFormatProperties, [&](auto, VkFormat format, auto& answer) {
            // An emptied answer has no feature flags. With VK_FORMAT_UNDEFINED as `missing`, all
            // real formats keep theirs.
            if (format == missing) answer = {};
        });
    const auto picked_without = [&](VkFormat format) {
        missing = format;
        return *pick_depth_format(instance, physical);
    };
    CHECK(picked_without(VK_FORMAT_UNDEFINED) == VK_FORMAT_D24_UNORM_S8_UINT);
    CHECK(picked_without(VK_FORMAT_D24_UNORM_S8_UINT) == VK_FORMAT_D32_SFLOAT_S8_UINT);
    // While this variable is set, the two formats change places, and each is still the fallback
    // for the other.
    const ScopedVariable floats("MORVEK_FLOAT_DEPTH", "");
    CHECK(picked_without(VK_FORMAT_UNDEFINED) == VK_FORMAT_D32_SFLOAT_S8_UINT);
    CHECK(picked_without(VK_FORMAT_D32_SFLOAT_S8_UINT) == VK_FORMAT_D24_UNORM_S8_UINT);
}

TEST_CASE_FIXTURE(Lavapipe, "a device enables what the GPU has and the switches allow") {
    using Features = Altered<VkPhysicalDeviceFeatures2, VkPhysicalDevice>;
    // Statistics are the one 0, as they have to be asked for.
    CHECK(capabilities() == "11101");
    {
        const ScopedVariable blend("MORVEK_STATIC_BLEND", ""), times("MORVEK_GPU_TIMES", "");
        // Static blending takes away both dynamic abilities but leaves the logic operation itself,
        // and the request for GPU times turns statistics on.
        CHECK(capabilities() == "00111");
    }
    Features::install(instance.vk.vkGetPhysicalDeviceFeatures2,
                      [](auto, auto& has) { has.features.logicOp = VK_FALSE; });
    // Without logicOp the dynamic logic operation goes too, while dynamic blending stays.
    CHECK(capabilities() == "10001");
    // Replacing `change` also ends the alteration of logicOp, so the third digit is 1 again below.
    // Without a dynamic colour write mask, both dynamic abilities are given up.
    Features::change = [](auto, auto& has) {
        chained<VkPhysicalDeviceExtendedDynamicState3FeaturesEXT>(
            has, VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_EXTENDED_DYNAMIC_STATE_3_FEATURES_EXT)
            .extendedDynamicState3ColorWriteMask = VK_FALSE;
        chained<VkPhysicalDeviceVulkan13Features>(has, VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_3_FEATURES)
            .pipelineCreationCacheControl = VK_FALSE;
    };
    CHECK(capabilities() == "00100");

    instance.vk.vkCreateDevice = [](auto...) { return VK_ERROR_NOT_PERMITTED_KHR; };
    // The result's name appears in the message without its VK_ prefix.
    CHECK(create_renderer_device(device->instance, {physical, 0}).error().message ==
          "could not create a device, ERROR_NOT_PERMITTED_KHR");
}

TEST_CASE_FIXTURE(Lavapipe, "a buffer does without cached memory, and says why it cannot be made") {
    const auto make = [&] { return create_buffer(*device, 100, VK_BUFFER_USAGE_TRANSFER_DST_BIT, true); };
    // A reference into the device's own record of its memory types. Changing it steers the choice
    // of a type, while the driver's memory stays what it is.
    VkMemoryPropertyFlags& flags = device->memory.memoryTypes[0].propertyFlags;
    // Cached but not coherent memory is accepted, and the buffer must be marked so that its user
    // knows.
    flags = VK_MEMORY_PROPERTY_HOST_VISIBLE_BIT | VK_MEMORY_PROPERTY_HOST_CACHED_BIT;
    CHECK(make()->non_coherent);
    // Memory that is visible but neither cached nor coherent is refused. Coherent memory without a
    // cache, tried next, is the fallback.
    flags = VK_MEMORY_PROPERTY_HOST_VISIBLE_BIT;
    CHECK(make().error().message == "no memory type fits");
    flags |= VK_MEMORY_PROPERTY_HOST_COHERENT_BIT;
    CHECK(!make()->non_coherent);
    device->vk.vkAllocateMemory = [](auto...) { return VK_ERROR_OUT_OF_DEVICE_MEMORY; };
    CHECK(make().error().message == "could not allocate memory, A device memory allocation has failed");
}

TEST_CASE("several threads compile shaders at once, and a wrong one is named in the error") {
    // The body stands on the second line of the source, hence "ours:2" in the expected error.
    const auto compile = [](std::string_view body) {
        return compile_glsl(fmt::format("#version 450\nvoid main() {{ {} }}", body), "ours");
    };
    std::array<std::vector<u32>, 3> compiled;
    {
        // The threads join at the end of this block, before `compiled` is read. Each writes an
        // element of its own, so no lock is needed.
        std::vector<std::jthread> threads;
        for (auto& words : compiled)
            threads.emplace_back([&] { words = compile("gl_PointSize = 1;").value_or({}); });
    }
    // A failed compilation leaves its words empty, which differs from the result compiled here
    // alone.
    for (const auto& words : compiled) CHECK(words == *compile("gl_PointSize = 1;"));
    CHECK(compile("nothing();").error().message.starts_with("ERROR: ours:2: 'nothing'"));
}
