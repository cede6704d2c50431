/*
 * Chooses how a window's surface is presented to and builds the images that frames are drawn into.
 * The format and the render pass come first and are kept, while the swapchain with its views,
 * framebuffers and semaphores is rebuilt whenever the window needs it. A flag in the shared
 * `Swapchain` says that a rebuild is due; it is cleared only at the end of a complete one, so a
 * failure or a minimised window leaves it set. After a loss, the same render pass can go on with a
 * new surface if the format is unchanged.
 */
#include "display/vulkan/present/swapchain.h"

#include <algorithm>

#include "base/environment.h"
#include "display/vulkan/present/log.h"
#include "display/vulkan/present/texture.h"

namespace display {

namespace {

// The outer loop runs over the preferred formats, so their order beats the surface's: if it lists
// R8G8B8A8_UNORM before B8G8R8A8_UNORM, the latter is still taken. With no match the surface's
// first format is used, which may be an sRGB one; `encodes_srgb` tells.
base::Result<VkSurfaceFormatKHR> query_surface_formats(const Device& device, VkSurfaceKHR surface) {
    const auto formats = enumerate<VkSurfaceFormatKHR>(
        device.instance->vk.vkGetPhysicalDeviceSurfaceFormatsKHR, device.physical, surface);
    if (!formats) return vk_step_error("querying surface formats", formats.error());
    if (formats->empty()) return base::fail("the surface reports no formats");
    // The console's pixels are encoded already, and should reach the display as they are.
    for (const VkFormat as_they_are :
         {VK_FORMAT_B8G8R8A8_UNORM, VK_FORMAT_R8G8B8A8_UNORM, VK_FORMAT_A8B8G8R8_UNORM_PACK32})
        for (const VkSurfaceFormatKHR& format : *formats)
            if (format.format == as_they_are && format.colorSpace == VK_COLOR_SPACE_SRGB_NONLINEAR_KHR)
                return format;
    return formats->front();
}

base::Result<void> create_present_render_pass(Swapchain& swapchain, const Device& device) {
    // Each frame starts with a clear, so the image's old content may be dropped, which the
    // undefined initial layout allows. The pass itself leaves the image in the layout that
    // presenting needs.
    const VkAttachmentDescription attachment{.format = swapchain.format.format,
                                             .samples = VK_SAMPLE_COUNT_1_BIT,
                                             .loadOp = VK_ATTACHMENT_LOAD_OP_CLEAR,
                                             .storeOp = VK_ATTACHMENT_STORE_OP_STORE,
                                             .stencilLoadOp = VK_ATTACHMENT_LOAD_OP_DONT_CARE,
                                             .stencilStoreOp = VK_ATTACHMENT_STORE_OP_DONT_CARE,
                                             .initialLayout = VK_IMAGE_LAYOUT_UNDEFINED,
                                             .finalLayout = VK_IMAGE_LAYOUT_PRESENT_SRC_KHR};
    const VkAttachmentReference color{0, VK_IMAGE_LAYOUT_COLOR_ATTACHMENT_OPTIMAL};
    const VkSubpassDescription subpass{.pipelineBindPoint = VK_PIPELINE_BIND_POINT_GRAPHICS,
                                       .colorAttachmentCount = 1,
                                       .pColorAttachments = &color};
    // Holds the change of layout back until the colour output stage. The submit has to wait for
    // the acquired image at that same stage; without this the layout could change while the
    // display still reads the image. Nothing was written before, so there is no source access to
    // name.
    const VkSubpassDependency after_acquiring{.srcSubpass = VK_SUBPASS_EXTERNAL,
                                              .dstSubpass = 0,
                                              .srcStageMask = VK_PIPELINE_STAGE_COLOR_ATTACHMENT_OUTPUT_BIT,
                                              .dstStageMask = VK_PIPELINE_STAGE_COLOR_ATTACHMENT_OUTPUT_BIT,
                                              .dstAccessMask = VK_ACCESS_COLOR_ATTACHMENT_WRITE_BIT};
    const VkRenderPassCreateInfo info{.sType = VK_STRUCTURE_TYPE_RENDER_PASS_CREATE_INFO,
                                      .attachmentCount = 1,
                                      .pAttachments = &attachment,
                                      .subpassCount = 1,
                                      .pSubpasses = &subpass,
                                      .dependencyCount = 1,
                                      .pDependencies = &after_acquiring};
    return vk_step("creating the render pass", swapchain.render_pass.create(device, info));
}

base::Result<VkSurfaceCapabilitiesKHR> query_capabilities(const Device& device, VkSurfaceKHR surface) {
    VkSurfaceCapabilitiesKHR capabilities{};
    TRY(vk_step("querying surface capabilities",
                device.instance->vk.vkGetPhysicalDeviceSurfaceCapabilitiesKHR(device.physical, surface,
                                                                              &capabilities)));
    return capabilities;
}

VkExtent2D extent_for(const VkSurfaceCapabilitiesKHR& surface, platform::PixelSize window) {
    // Vulkan's value for a surface that takes its size from the swapchain. Otherwise the surface's
    // own size is binding, whatever the window says.
    constexpr u32 left_to_us = 0xFFFFFFFF;
    if (surface.currentExtent.width != left_to_us) return surface.currentExtent;
    const VkExtent2D least = surface.minImageExtent, most = surface.maxImageExtent;
    // With limits of 200 and 4096, a window 100 wide gives 200 and one 5000 wide gives 4096.
    return {std::min(std::max(window.width, least.width), most.width),
            std::min(std::max(window.height, least.height), most.height)};
}

// One image more than the least, so that acquiring need not wait for the driver to let one go. A
// maximum of 0 means no limit: a least of 2 gives 3 images, but 2 if the maximum is also 2.
u32 image_count_for(const VkSurfaceCapabilitiesKHR& surface) {
    const u32 wanted = surface.minImageCount + 1;
    return surface.maxImageCount == 0 ? wanted : std::min(wanted, surface.maxImageCount);
}

// These names appear in the log and are also what `wanted_mode` compares the environment variable
// with, so changing one changes the accepted setting.
std::string mode_name(VkPresentModeKHR mode) {
    switch (mode) {
    case VK_PRESENT_MODE_IMMEDIATE_KHR: return "immediate";
    case VK_PRESENT_MODE_MAILBOX_KHR: return "mailbox";
    case VK_PRESENT_MODE_FIFO_KHR: return "fifo";
    case VK_PRESENT_MODE_FIFO_RELAXED_KHR: return "fifo relaxed";
    default: return fmt::format("mode {}", static_cast<i32>(mode));
    }
}

// Only "immediate" and "fifo" change anything. Any other value, "fifo relaxed" included, means
// mailbox.
VkPresentModeKHR wanted_mode() {
    const auto asked = base::environment_variable("MORVEK_PRESENT_MODE");
    for (const VkPresentModeKHR mode : {VK_PRESENT_MODE_IMMEDIATE_KHR, VK_PRESENT_MODE_FIFO_KHR})
        if (asked == mode_name(mode)) return mode;
    return VK_PRESENT_MODE_MAILBOX_KHR;
}

base::Result<VkPresentModeKHR> pick_present_mode(const Device& device, VkSurfaceKHR surface) {
    const auto modes = enumerate<VkPresentModeKHR>(
        device.instance->vk.vkGetPhysicalDeviceSurfacePresentModesKHR, device.physical, surface);
    if (!modes) return vk_step_error("querying present modes", modes.error());
    const VkPresentModeKHR wanted = wanted_mode();
    // Vulkan requires every surface that can be presented to to support FIFO, so the fallback
    // needs no check.
    const VkPresentModeKHR chosen = std::ranges::count(*modes, wanted) ? wanted : VK_PRESENT_MODE_FIFO_KHR;

    std::string names;
    for (const VkPresentModeKHR mode : *modes) names += (names.empty() ? "" : ", ") + mode_name(mode);
    vulkan_log.info("presenting in {} mode, of {}", mode_name(chosen), names);
    return chosen;
}

// Needs the render pass and the extent to be set. The entry is added before its parts are made, so
// a failure leaves an incomplete one behind, which the next `create_swapchain` clears away.
base::Result<void> add_image(Swapchain& swapchain, const Device& device, VkImage image) {
    SwapchainImage& added = swapchain.images.emplace_back();
    TRY(vk_step("creating a swapchain image view",
                added.view.create(device, color_view_of(image, swapchain.format.format))));
    TRY(vk_step("creating a framebuffer",
                added.framebuffer.create(device, {.sType = VK_STRUCTURE_TYPE_FRAMEBUFFER_CREATE_INFO,
                                                  .renderPass = *swapchain.render_pass,
                                                  .attachmentCount = 1,
                                                  .pAttachments = added.view.address(),
                                                  .width = swapchain.extent.width,
                                                  .height = swapchain.extent.height,
                                                  .layers = 1})));
    // The semaphore belongs to the image and not to a frame slot: presenting may still be waiting
    // on it after the slot's fence has signalled, and only acquiring the same image again shows
    // that it is free.
    return vk_step("creating a semaphore",
                   added.render_finished.create(device, {.sType = VK_STRUCTURE_TYPE_SEMAPHORE_CREATE_INFO}));
}

} // namespace

// Makes just what depends on the format, so pipelines can be built against the render pass before
// there is a window size. There are no images until `create_swapchain` has run.
base::Result<Swapchain> prepare_swapchain(const Device& device, VkSurfaceKHR surface) {
    const auto format = query_surface_formats(device, surface);
    TRY(format);
    Swapchain swapchain{.surface = surface, .format = *format};
    TRY(create_present_render_pass(swapchain, device));
    return swapchain;
}

// Such formats encode what the shader writes. Pixels that are encoded already would be encoded
// twice unless the drawing undoes it first.
bool encodes_srgb(const Swapchain& swapchain) {
    return swapchain.format.format == VK_FORMAT_R8G8B8A8_SRGB ||
           swapchain.format.format == VK_FORMAT_B8G8R8A8_SRGB ||
           swapchain.format.format == VK_FORMAT_A8B8G8R8_SRGB_PACK32;
}

// Nothing here waits for the GPU, so the caller must see to it that no frame still uses the old
// images or their framebuffers.
base::Result<void> create_swapchain(Swapchain& swapchain, const Device& device,
                                    platform::PixelSize window_size) {
    // Set before anything can fail, so every early return leaves the rebuild due.
    swapchain.needs_recreate = true;
    const auto surface = query_capabilities(device, swapchain.surface);
    TRY(surface);
    swapchain.window_size = window_size;
    swapchain.extent = extent_for(*surface, window_size);
    // A minimised window can have no area, and a swapchain of size zero is not allowed. This
    // counts as success, so the caller has to look at `needs_recreate` before drawing.
    if (swapchain.extent.width == 0 || swapchain.extent.height == 0) return {};
    const auto mode = pick_present_mode(device, swapchain.surface);
    TRY(mode);
    swapchain.presents_fifo = *mode == VK_PRESENT_MODE_FIFO_KHR;

    // The old swapchain is retired even if making the new one fails, so it is destroyed in any case.
    swapchain.images.clear();
    // The views and framebuffers had to go before the swapchain that owns their images. The old
    // handle lives until the function returns, because the new swapchain is made from it.
    const Owned<VkSwapchainKHR> old = std::move(swapchain.handle);
    const VkSwapchainCreateInfoKHR info{.sType = VK_STRUCTURE_TYPE_SWAPCHAIN_CREATE_INFO_KHR,
                                        .surface = swapchain.surface,
                                        .minImageCount = image_count_for(*surface),
                                        .imageFormat = swapchain.format.format,
                                        .imageColorSpace = swapchain.format.colorSpace,
                                        .imageExtent = swapchain.extent,
                                        .imageArrayLayers = 1,
                                        .imageUsage = VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT,
                                        .preTransform = surface->currentTransform,
                                        .compositeAlpha = VK_COMPOSITE_ALPHA_OPAQUE_BIT_KHR,
                                        .presentMode = *mode,
                                        .clipped = VK_TRUE,
                                        .oldSwapchain = *old};
    TRY(vk_step("creating the swapchain", swapchain.handle.create(device, info)));

    // The driver may make more images than were asked for, so the list comes from the swapchain
    // itself.
    const auto images =
        enumerate<VkImage>(device.vk.vkGetSwapchainImagesKHR, device.handle, *swapchain.handle);
    if (!images) return vk_step_error("getting swapchain images", images.error());
    for (const VkImage image : *images) TRY(add_image(swapchain, device, image));
    swapchain.needs_recreate = false;
    return {};
}

// The render pass, and the pipelines made for it, are tied to the format, so another one cannot be
// taken over. The colour space may differ, as only the swapchain depends on it. The check comes
// before any change, so a failure leaves everything as it was.
base::Result<void> move_to_surface(Swapchain& swapchain, const Device& device, VkSurfaceKHR surface) {
    const auto format = query_surface_formats(device, surface);
    TRY(format);
    if (format->format != swapchain.format.format) return base::fail("the surface's format has changed");
    swapchain.format = *format;
    swapchain.surface = surface;
    swapchain.needs_recreate = true;
    return {};
}

// Answers whether a rebuild is worth it when the images still work but do not suit the surface. If
// the surface goes on reporting the same shape and the extent fits, the second call says no, which
// keeps a lasting complaint from causing a rebuild every frame.
bool may_find_better_images(Swapchain& swapchain, const Device& device) {
    const auto surface = query_capabilities(device, swapchain.surface);
    // If even the query fails, a rebuild is let through; it makes the same query and can report
    // the error.
    if (!surface) return true;
    const auto [width, height] = extent_for(*surface, swapchain.window_size);
    const bool fits = width == swapchain.extent.width && height == swapchain.extent.height;
    // The transform is part of the shape, as a turned display may keep its width and height.
    const std::array<u32, 3> shape{width, height, surface->currentTransform};
    // The exchange stands first so that the shape is remembered even when the extent does not fit.
    return std::exchange(swapchain.better_shape, shape) != shape || !fits;
}

} // namespace display
