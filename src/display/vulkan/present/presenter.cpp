/*
 * Shows frames in a window: it takes an image from the swapchain, draws the screens and then the
 * menus into it, and hands it to the display. `VulkanPresenter` passes its calls to `Objects`,
 * which owns the device, the swapchain, both painters and a ring of frame slots. A frame waits for
 * its slot's fence, prepares the painters, acquires an image, records, submits and presents.
 * Semaphores make the drawing wait for the image and the display wait for the drawing. A frame can
 * end early, and the error then tells whether that is passing or the presenter is lost.
 */
#include "display/vulkan/present/presenter.h"

#include "display/vulkan/present/overlay.h"
#include "display/vulkan/present/screens.h"
#include "display/vulkan/present/swapchain.h"
#include "display/vulkan/present/window_device.h"

namespace display {

namespace {

constexpr u64 no_timeout = UINT64_MAX;
// In nanoseconds, as Vulkan counts its timeouts, so the longest is one second.
constexpr u64 millisecond = 1'000'000, longest_patience = 1000 * millisecond;

/// A frame's copies need not wait until the display lets go of the image.
constexpr VkPipelineStageFlags first_use_of_image = VK_PIPELINE_STAGE_COLOR_ATTACHMENT_OUTPUT_BIT;

// What a frame needs for itself while the GPU works on it. It is used again only after that work
// is done.
struct FrameSlot {
    VkCommandBuffer commands = VK_NULL_HANDLE;
    Owned<VkSemaphore> image_available;
    Owned<VkFence> finished;
    /// Whether the frame was submitted. If not, its fence is never signalled.
    bool in_flight = false;
};

/// Whether a frame was shown, or need not be.
enum class Outcome : u8 { done, no_image, out_of_date };

// Holds references only, so it must not outlive the call it is made for.
struct Scene {
    const ScreenView& view;
    std::span<const OverlayMesh> meshes;
};

// The result points into `frame`, which must stay in place until the submit. It has no commands
// and no signals yet, so it only waits, which is all that `give_up_image` needs; `draw` adds the
// rest.
VkSubmitInfo batch_after_acquiring(const FrameSlot& frame) {
    return {.sType = VK_STRUCTURE_TYPE_SUBMIT_INFO,
            .waitSemaphoreCount = 1,
            .pWaitSemaphores = frame.image_available.address(),
            .pWaitDstStageMask = &first_use_of_image};
}

} // namespace

struct VulkanPresenter::Objects {
    // Must stay the first member: members are destroyed in reverse, so the device outlives all the
    // objects made on it.
    std::unique_ptr<WindowDevice> opened;
    const Device& device = *opened->device;
    Swapchain swapchain;
    ScreenPainter screens{device};
    OverlayPainter overlay{device};
    Owned<VkCommandPool> command_pool;
    std::array<FrameSlot, frame_slot_count> frames;
    size_t slot = 0;
    /// For how many nanoseconds the display may keep its images.
    u64 patience = longest_patience;
    // Never cleared, as a lost device does not come back.
    bool gpu_lost = false;

    explicit Objects(std::unique_ptr<WindowDevice> window_device) : opened(std::move(window_device)) {}
    // The members are destroyed after this body has run, and the GPU must not be using them by
    // then.
    ~Objects() { device.vk.vkDeviceWaitIdle(device.handle); }

    // The render pass comes first, because both painters build their pipelines for it. The
    // swapchain comes last, and `present` can make it anew without touching the painters.
    base::Result<void> create(platform::PixelSize window_size) {
        auto prepared = prepare_swapchain(device, opened->surface);
        TRY(prepared);
        swapchain = std::move(*prepared);
        const PresentTarget target{*swapchain.render_pass, encodes_srgb(swapchain)};
        TRY(screens.create(target));
        TRY(overlay.create(target));
        TRY(create_frame_slots());
        return create_swapchain(swapchain, device, window_size);
    }

    base::Result<void> create_frame_slots() {
        // The flag lets one slot's commands be reset while another's are still running.
        TRY(vk_step("creating the command pool",
                    command_pool.create(device, {.sType = VK_STRUCTURE_TYPE_COMMAND_POOL_CREATE_INFO,
                                                 .flags = VK_COMMAND_POOL_CREATE_RESET_COMMAND_BUFFER_BIT,
                                                 .queueFamilyIndex = device.queue_family})));
        const VkCommandBufferAllocateInfo one{.sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_ALLOCATE_INFO,
                                              .commandPool = *command_pool,
                                              .commandBufferCount = 1};
        for (FrameSlot& frame : frames) {
            TRY(vk_step("allocating command buffers",
                        device.vk.vkAllocateCommandBuffers(device.handle, &one, &frame.commands)));
            TRY(vk_step(
                "creating a semaphore",
                frame.image_available.create(device, {.sType = VK_STRUCTURE_TYPE_SEMAPHORE_CREATE_INFO})));
            // Made unsignalled, so a slot's first frame must not wait for it. `in_flight` sees to
            // that.
            TRY(vk_step("creating a fence",
                        frame.finished.create(device, {.sType = VK_STRUCTURE_TYPE_FENCE_CREATE_INFO})));
        }
        return {};
    }

    base::Result<void> renew_surface(const platform::Window& window) {
        if (gpu_lost) return vk_step_error("the GPU", VK_ERROR_DEVICE_LOST);
        TRY(vk_step("waiting for idle", device.vk.vkDeviceWaitIdle(device.handle)));
        // The order matters: the GPU has to stop first, then the images go before their swapchain,
        // and the swapchain before its surface, as Vulkan demands.
        swapchain.images.clear();
        swapchain.handle = {};
        TRY(opened->renew_surface(window));
        return move_to_surface(swapchain, device, opened->surface);
    }

    // The painters are prepared before the image is acquired, since a failure after that means
    // giving the image up. The slot moves on only after a submit, so a frame that was given up
    // leaves its slot to the next one.
    base::Result<Outcome> present(platform::PixelSize window_size, const ScreenImages& images,
                                  const Scene& scene) {
        // The frame is drawn right after, or a window would stay empty for as long as its edge is dragged.
        if (swapchain.needs_recreate || window_size != swapchain.window_size) {
            TRY(vk_step("waiting for idle", device.vk.vkDeviceWaitIdle(device.handle)));
            TRY(create_swapchain(swapchain, device, window_size));
            // Nothing was shown, yet the frame counts as done. The flag is still set, so the next
            // call tries again.
            if (swapchain.needs_recreate) return Outcome::done;
        }

        FrameSlot& frame = frames[slot];
        // This wait is what `OverlayPainter::prepare` relies on when it writes to the slot's
        // buffers and destroys its old textures.
        if (frame.in_flight)
            TRY(vk_step(
                "waiting for a fence",
                device.vk.vkWaitForFences(device.handle, 1, frame.finished.address(), VK_TRUE, no_timeout)));
        // Cleared at once, because the frame may still fail after `draw` has reset the fence. The
        // next try would then wait for ever.
        frame.in_flight = false;
        TRY(screens.prepare(slot, images));
        TRY(overlay.prepare(slot, scene.meshes));

        u32 index = 0;
        const auto acquired = outcome_of("acquiring an image", acquire_image(frame, index));
        // Without an image the semaphore is not signalled either, so the slot can be used again as
        // it is.
        if (!acquired || *acquired != Outcome::done) return acquired;
        if (const auto drawn = draw(frame, swapchain.images[index], scene); !drawn) {
            // A lost device may have taken the semaphore's signal, and would then wait for another.
            if (drawn.error().code != VK_ERROR_DEVICE_LOST) give_up_image(frame);
            return drawn.error();
        }
        // The frame has been submitted, so its slot is taken even if `show` fails.
        slot = (slot + 1) % frames.size();
        return show(index);
    }

    /// A hidden window may get an image once a second, or none. That must not hold up the title each time.
    VkResult acquire_image(const FrameSlot& frame, u32& index) {
        const VkResult result = device.vk.vkAcquireNextImageKHR(
            device.handle, *swapchain.handle, patience, *frame.image_available, VK_NULL_HANDLE, &index);
        const bool in_vain = result == VK_TIMEOUT || result == VK_NOT_READY;
        // After a miss the next call does not wait at all. Each other result raises the patience
        // from there to 1, 3, 7, 15 ms and so on, and the tenth in a row brings back the full
        // second.
        patience = in_vain ? 0 : std::min(2 * patience + millisecond, longest_patience);
        return result;
    }

    // Judges both acquiring and presenting.
    base::Result<Outcome> outcome_of(std::string_view step, VkResult result) {
        if (result == VK_SUCCESS) return Outcome::done;
        // The image can still be used, so the frame goes on. A new swapchain is made only if it
        // may bring something better.
        if (result == VK_SUBOPTIMAL_KHR) {
            swapchain.needs_recreate |= may_find_better_images(swapchain, device);
            return Outcome::done;
        }
        if (result == VK_TIMEOUT || result == VK_NOT_READY) return Outcome::no_image;
        // Set for every remaining error too, so the next `present` starts with a new swapchain.
        swapchain.needs_recreate = true;
        if (result == VK_ERROR_OUT_OF_DATE_KHR) return Outcome::out_of_date;
        return vk_step_error(step, result);
    }

    base::Result<void> record_present_commands(VkCommandBuffer commands, VkFramebuffer target,
                                               const Scene& scene) const {
        const VkCommandBufferBeginInfo once{.sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_BEGIN_INFO,
                                            .flags = VK_COMMAND_BUFFER_USAGE_ONE_TIME_SUBMIT_BIT};
        TRY(vk_step("resetting a command buffer", device.vk.vkResetCommandBuffer(commands, 0)));
        TRY(vk_step("begin command buffer", device.vk.vkBeginCommandBuffer(commands, &once)));
        // Copies are not allowed inside a render pass, so both painters' uploads come before it
        // begins.
        overlay.record_uploads(commands);
        screens.record_uploads(commands);

        const VkClearValue black{.color = {.float32 = {0, 0, 0, 1}}};
        const VkRenderPassBeginInfo pass{.sType = VK_STRUCTURE_TYPE_RENDER_PASS_BEGIN_INFO,
                                         .renderPass = *swapchain.render_pass,
                                         .framebuffer = target,
                                         .renderArea = {{}, swapchain.extent},
                                         .clearValueCount = 1,
                                         .pClearValues = &black};
        device.vk.vkCmdBeginRenderPass(commands, &pass, VK_SUBPASS_CONTENTS_INLINE);
        // The menus are drawn last, so that they lie over the screens.
        screens.record_draws(commands, swapchain.extent, scene.view);
        overlay.record_draws(commands, swapchain.extent, scene.meshes);
        device.vk.vkCmdEndRenderPass(commands);
        return vk_step("end command buffer", device.vk.vkEndCommandBuffer(commands));
    }

    base::Result<void> draw(FrameSlot& frame, const SwapchainImage& image, const Scene& scene) {
        TRY(record_present_commands(frame.commands, *image.framebuffer, scene));
        VkSubmitInfo batch = batch_after_acquiring(frame);
        batch.commandBufferCount = batch.signalSemaphoreCount = 1;
        batch.pCommandBuffers = &frame.commands;
        // This semaphore belongs to the image and not to the slot: the fence says nothing about
        // when the display has finished waiting for it, but getting the image again does.
        batch.pSignalSemaphores = image.render_finished.address();
        // A fence must be unsignalled when it is submitted.
        TRY(vk_step("resetting a fence",
                    device.vk.vkResetFences(device.handle, 1, frame.finished.address())));
        TRY(vk_step("submitting", device.vk.vkQueueSubmit(device.queue, 1, &batch, *frame.finished)));
        // From here on the fence will be signalled, and the painters may drop the updates that
        // this frame carries. An earlier failure leaves both as they were.
        frame.in_flight = true;
        screens.submitted();
        overlay.submitted();
        return {};
    }

    /// Only a wait makes the semaphore usable again, and only a new swapchain frees the image.
    void give_up_image(const FrameSlot& frame) {
        const VkSubmitInfo only_waits = batch_after_acquiring(frame);
        device.vk.vkQueueSubmit(device.queue, 1, &only_waits, VK_NULL_HANDLE);
        // It also makes the next `present` wait until the GPU is idle, so this batch is over
        // before the semaphore is used again.
        swapchain.needs_recreate = true;
    }

    base::Result<Outcome> show(u32 index) {
        const VkPresentInfoKHR info{.sType = VK_STRUCTURE_TYPE_PRESENT_INFO_KHR,
                                    .waitSemaphoreCount = 1,
                                    .pWaitSemaphores = swapchain.images[index].render_finished.address(),
                                    .swapchainCount = 1,
                                    .pSwapchains = swapchain.handle.address(),
                                    .pImageIndices = &index};
        return outcome_of("presenting", device.vk.vkQueuePresentKHR(device.queue, &info));
    }
};

base::Result<platform::Window> VulkanPresenter::create_window(const platform::WindowAttributes& attributes) {
    // Comes before the window is made, so that without Vulkan none appears.
    if (const auto loaded = load_vulkan(); !loaded) return base::fail("no Vulkan loader: {}", loaded.error());
    return platform::Window::create(attributes, platform::Surface::vulkan);
}

base::Result<VulkanPresenter> VulkanPresenter::create(const platform::Window& window) {
    auto opened = std::make_unique<WindowDevice>();
    // Must come before `Objects` is made, which takes its reference to the device while it is
    // constructed.
    TRY(opened->open(window));
    VulkanPresenter presenter;
    presenter.objects = std::make_shared<Objects>(std::move(opened));
    TRY(presenter.objects->create(window.inner_size()));
    return presenter;
}

base::Result<void, PresentError> VulkanPresenter::present(platform::PixelSize window_size,
                                                          const ScreenView& view, const ScreenImages& images,
                                                          const OverlayFrame& overlay) {
    // Comes before `present`, which can return early in many places. The updates are kept
    // whichever it is.
    objects->overlay.take_textures(overlay);
    const auto outcome = objects->present(window_size, images, {view, overlay.meshes});
    if (!outcome) {
        const base::Error& error = outcome.error();
        // A lost GPU marks every later error as well. A lost surface counts for this error alone,
        // since `renew_surface` can replace it.
        objects->gpu_lost |= error.code == VK_ERROR_DEVICE_LOST;
        return PresentError{.presenter_lost = objects->gpu_lost || error.code == VK_ERROR_SURFACE_LOST_KHR,
                            .text = error.message};
    }
    if (*outcome == Outcome::done) return {};
    // Neither case needs help from the caller: the next call asks for an image again, after making
    // a new swapchain if one is due.
    return PresentError{.passing = true,
                        .text = *outcome == Outcome::no_image
                                    ? "the display gave no image"
                                    : "the swapchain is out of date and was recreated"};
}

base::Result<void> VulkanPresenter::renew_surface(const platform::Window& window) {
    return objects->renew_surface(window);
}

void VulkanPresenter::forget_screens() {
    objects->screens.forget_screens();
}

bool VulkanPresenter::presents_fifo() const {
    return objects->swapchain.presents_fifo;
}

bool VulkanPresenter::is_software() const {
    // A device of this type runs Vulkan on the processor.
    return objects->device.properties.deviceType == VK_PHYSICAL_DEVICE_TYPE_CPU;
}

std::shared_ptr<RendererDevice> VulkanPresenter::shared_device() const {
    return objects->opened->shared;
}

} // namespace display
