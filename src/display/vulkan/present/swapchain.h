// The images that a window shows, and the render pass that clears one and draws into it.
#pragma once

#include "display/vulkan/owned.h"
#include "platform/window.h"

namespace display {

struct SwapchainImage {
    Owned<VkImageView> view;
    Owned<VkFramebuffer> framebuffer;
    /// One for each image: only acquiring it again proves that its last presentation waits no longer.
    Owned<VkSemaphore> render_finished;
};

struct Swapchain {
    VkSurfaceKHR surface = VK_NULL_HANDLE;
    VkSurfaceFormatKHR format{};
    Owned<VkRenderPass> render_pass;

    Owned<VkSwapchainKHR> handle;
    std::vector<SwapchainImage> images;
    VkExtent2D extent{};
    /// What the window measured when the images were made.
    platform::PixelSize window_size;
    bool presents_fifo = true;
    /// Width, height and turn of the images that last took the place of suboptimal ones.
    std::array<u32, 3> better_shape{};
    /// Whether new images have to be made before anything can be drawn.
    bool needs_recreate = true;
};

/// Chooses the format and makes the render pass; there are no images yet.
base::Result<Swapchain> prepare_swapchain(const Device& device, VkSurfaceKHR surface);

/// Whether what a shader writes is taken as linear and encoded on its way into the image.
bool encodes_srgb(const Swapchain& swapchain);

/// Makes new images, in the present mode that MORVEK_PRESENT_MODE asks for. The device must be idle. After a
/// failure, and for a minimised window, `needs_recreate` is set.
base::Result<void> create_swapchain(Swapchain& swapchain, const Device& device,
                                    platform::PixelSize window_size);

/// Goes on with another surface of the same window, at the next frame. Fails if that has no images of the
/// format that all pipelines are made for.
base::Result<void> move_to_surface(Swapchain& swapchain, const Device& device, VkSurfaceKHR surface);

/// After the surface has called its images suboptimal: whether new ones are worth a try. Some surfaces say it
/// of all images, so they get one try until they change.
bool may_find_better_images(Swapchain& swapchain, const Device& device);

} // namespace display
