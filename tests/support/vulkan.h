// Vulkan for tests. Make a `ValidatedVulkan` before anything else in the test case, so that it sees the
// teardown.
#pragma once

#include "display/vulkan/renderer_device.h"
#include "support/sandbox.h"

/// While it lives, every instance that the program makes runs on lavapipe, under the validation layer with
/// its synchronisation checks, and each message of the layer fails the test. One at a time. The Windows build
/// runs without the layer, and under Wine it needs a display: `xvfb-run ctest ...`.
class ValidatedVulkan {
public:
    ValidatedVulkan();
    ValidatedVulkan(const ValidatedVulkan&) = delete;
    ~ValidatedVulkan();

    /// A new device. Entries of its table `vk` may be replaced.
    std::shared_ptr<display::RendererDevice> open_device() const;

    /// Instances that are made from now on get this in place of the function of that name.
    template <class Function> void replace_instance_function(const std::string& name, Function* fake) {
        replace(name, reinterpret_cast<PFN_vkVoidFunction>(fake));
    }

private:
    void replace(const std::string& name, PFN_vkVoidFunction fake);

    ScopedVariable only_lavapipe{"VK_LOADER_DRIVERS_SELECT", "*lvp*"};
};

/// Runs the commands that `record` adds to a new command buffer.
void submit_and_wait(const display::Device& device, const std::function<void(VkCommandBuffer)>& record);
