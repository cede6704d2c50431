// The Vulkan presenter's frames: what it keeps from one to the next, and how it gets over failures.
#include <doctest/doctest.h>

#include "display/vulkan/present/swapchain.h"
#include "display/vulkan/present/texture.h"
#include "support/log_capture.h"
#include "support/vulkan_window.h"

using namespace display;

namespace {

/// What is expected in a window of 400 by 480.
auto screens_in(Rgb top, Rgb bottom) {
    // The top picture fills rows 0 to 239. The bottom one is 320 wide and centred, so in row 300
    // pixel 39 is black, 40 to 359 have the bottom colour and 360 is black again.
    return [=](u32 x, u32 y) { return y < 240 ? top : x >= 40 && x < 360 ? bottom : black; };
}

OverlayTextureUpdate one_texel(u64 id, Rgb color) {
    return {id, {}, 1, 1, {u8(color[0]), u8(color[1]), u8(color[2]), 255}};
}

/// Fills the clip rectangle.
OverlayMesh patch(u64 texture, ClipRect clip = {0, 0, 400, 240}) {
    // One triangle covers the window: its long side runs where x + y = 1000, and the far corner of
    // 400 by 480 comes to just 880. The clip rectangle alone therefore bounds what is seen.
    const std::array<u8, 4> solid{255, 255, 255, 255};
    return {{{0, 0, 0, 0, solid}, {1000, 0, 0, 0, solid}, {0, 1000, 0, 0, solid}}, {0, 1, 2}, texture, clip};
}

// Lets `fail_once` deduce the arguments of whichever table entry it is given.
template <class... Args> using VulkanCall = VkResult (*)(Args...);

/// The next call through the table's entry gives `result` and does nothing.
template <class... Args> void fail_once(VulkanCall<Args...>& entry, VkResult result) {
    // `replaced` points at the table entry and `real` is the function that stood there. They are
    // static because the replacement can capture nothing, and are shared by entries of the same
    // signature, so a failure must be used up before the next is set for that signature.
    static VulkanCall<Args...>*replaced, real;
    static VkResult answer;
    replaced = &entry;
    answer = result;
    // The entry is put back before the failure is returned, so a retry within the same frame
    // already reaches the real function.
    real = std::exchange(entry, [](Args...) {
        *replaced = real;
        return answer;
    });
}

} // namespace

TEST_CASE_FIXTURE(VulkanWindow,
                  "a screen keeps its last picture until it is forgotten, at any picture size") {
    start_presenter();
    present({plain(red), plain(blue)});
    // The picture has twice the usual width and height. The bottom screen is left out and must
    // stay blue.
    present({picture(
        800, [](int, int) { return white; }, 480)});
    CHECK(shows(screens_in(white, blue)));
    presenter->forget_screens();
    present({.bottom = plain(red)});
    CHECK(shows(screens_in(black, red)));
}

TEST_CASE_FIXTURE(VulkanWindow,
                  "each present mode shows a counter at full speed, and follows a hundred resizes") {
    // "FIFO" in capitals is not a known mode and falls back to mailbox. Its run ends after the
    // checks on the mode, since mailbox has had its hundred frames by then.
    for (const std::string asked : {"immediate", "mailbox", "fifo", "FIFO"}) {
        const ScopedVariable variable("MORVEK_PRESENT_MODE", asked);
        const LogCapture log;
        start_presenter();
        CHECK(log.has(fmt::format("presenting in {} mode, of immediate, mailbox, fifo, fifo relaxed",
                                  asked == "FIFO" ? "mailbox" : asked)));
        CHECK(presenter->presents_fifo() == (asked == "fifo"));
        if (asked == "FIFO") break;

        for (int frame = 0; frame < 100; ++frame) {
            // Each frame gets a colour of its own: frame 37 is {175, 75, 255}, and the largest,
            // frame 99, is {225, 225, 255}.
            const Rgb number{frame % 10 * 25, frame / 10 * 25, 255};
            const gpu::ScreenImage image = picture(
                1, [&](int, int) { return number; }, 1);
            // The size jumps about between 1 and 300 by 1 and 200. Frame 10 gives 1 + 370 % 300 =
            // 71 by 1 + 530 % 200 = 131.
            resize(1 + frame * 37 % 300, 1 + frame * 53 % 200);
            REQUIRE(present({image, image}) == "");
            if (frame % 10 != 0) continue;
            resize(400, 480);
            // Red and white go before the number, so that an image left from an earlier frame
            // would be seen as a wrong colour.
            for (const Rgb color : {red, white, number}) REQUIRE(present({plain(color), plain(color)}) == "");
            REQUIRE(shows(screens_in(number, number)));
        }
    }
}

TEST_CASE_FIXTURE(VulkanWindow, "a picture is not staged where the frame in flight copies from") {
    // Static for the replacement below, which cannot capture. It notes where in the staging buffer
    // each picture starts, then makes the real copy.
    static std::vector<u64> offsets;
    static PFN_vkCmdCopyBufferToImage real;
    start_presenter();
    real = std::exchange(
        presenter->shared_device()->vk.vkCmdCopyBufferToImage,
        [](auto commands, auto buffer, auto image, auto layout, u32 count, const VkBufferImageCopy* region) {
            offsets.push_back(region->bufferOffset);
            real(commands, buffer, image, layout, count, region);
        });
    for (const Rgb color : {red, white, blue}) present({plain(color)});
    // A picture takes 400 * 240 * 4 = 384000 bytes. The second is staged behind the first, which
    // may still be read, and the third goes back to offset 0.
    CHECK(offsets == std::vector<u64>{0, 400 * 240 * 4, 0});
}

TEST_CASE_FIXTURE(VulkanWindow, "two thousand overlay textures are shown at once, freed and made again") {
    start_presenter();
    for (const int round : {0, 1}) {
        // The colour tells the texture and the round. Id 123 lies in column 23 of row 2, which
        // gives {115, 10, 0} in round 0 and {115, 10, 255} in round 1, so a texture left over from
        // round 0 would be noticed.
        const auto color_of = [&](u32 id) { return Rgb{int(id % 50 * 5), int(id / 50 * 5), round * 255}; };
        OverlayFrame frame;
        for (u32 id = 0; id < 2000; ++id) {
            // Fifty columns of 8 pixels and forty rows of 12 fill the window of 400 by 480
            // exactly.
            const u32 x = id % 50 * 8, y = id / 50 * 12;
            frame.texture_updates.push_back(one_texel(id, color_of(id)));
            frame.meshes.push_back(patch(id, {x, y, x + 8, y + 12}));
            // Freed in the very frame that draws it: the texture has to last until that frame is
            // done.
            frame.textures_to_free.push_back(id);
        }
        REQUIRE(present({}, frame) == "");
        // The inverse of the grid above, from a pixel back to the id.
        CHECK(shows([&](u32 x, u32 y) { return color_of(y / 12 * 50 + x / 8); }));
        // Texture 5 is gone by now. A mesh that names it draws nothing and is no error.
        REQUIRE(present({}, {.meshes = {patch(5)}}) == "");
        CHECK(shows(screens_in(black, black)));
    }
}

TEST_CASE_FIXTURE(VulkanWindow,
                  "whichever step of a frame fails, the next frame is shown with the textures of both") {
    start_presenter();
    VolkDeviceTable& vk = presenter->shared_device()->vk;
    u64 id = 0;
    // Makes one call fail in a frame that also changes texture `id` to red and frees the one
    // before it. Both orders must be carried out in spite of the error, as later frames don't
    // repeat them.
    const auto fails = [&](auto& entry, const std::string& step,
                           VkResult result = VK_ERROR_OUT_OF_HOST_MEMORY) {
        INFO(step);
        present({}, {{one_texel(++id, white)}, {patch(id)}});
        present({});
        // A swapchain is made anew when the size changes, so without this the call that should
        // fail would not be reached.
        if (step == "creating the swapchain") resize(300, 300);
        fail_once(entry, result);
        const std::string error = present({plain(white)}, {{one_texel(id, red)}, {patch(id)}, {id - 1}});
        // The text for an outdated swapchain is complete in itself. The others name the step and
        // then the result.
        CHECK(error ==
              (result == VK_ERROR_OUT_OF_DATE_KHR ? step : step + ": A host memory allocation has failed"));
        resize(400, 480);
        // Several frames follow, so that whatever the failed one left behind has time to do harm.
        // They also name the freed texture, which must not be an error.
        for (int frame = 0; frame < 3; ++frame)
            CHECK(present({.bottom = plain(blue)}, {.meshes = {patch(id), patch(id - 1)}}) == "");
        // White at the top would mean that the failed frame's texture update was lost.
        CHECK(shows(screens_in(red, blue)));
    };
    fails(vk.vkWaitForFences, "waiting for a fence");
    fails(vk.vkAllocateMemory, "allocating an overlay buffer");
    fails(vk.vkCreateImageView, "creating an overlay texture view");
    fails(vk.vkAcquireNextImageKHR, "acquiring an image");
    // The same entry a second time, with a result that calls for a new swapchain and has a message
    // of its own.
    fails(vk.vkAcquireNextImageKHR, "the swapchain is out of date and was recreated",
          VK_ERROR_OUT_OF_DATE_KHR);
    fails(vk.vkEndCommandBuffer, "end command buffer");
    fails(vk.vkResetFences, "resetting a fence");
    fails(vk.vkQueueSubmit, "submitting");
    // Here the frame's work has already been submitted, and just the showing of it fails.
    fails(vk.vkQueuePresentKHR, "presenting");
    fails(vk.vkCreateSwapchainKHR, "creating the swapchain");
}

TEST_CASE_FIXTURE(VulkanWindow,
                  "a lost surface is renewed, and the device goes on with all that lies there") {
    start_presenter();
    const auto device = presenter->shared_device();
    // Texture 1 is sent once, here. Red in the later frames proves that it outlived the surface.
    present({}, {{one_texel(1, red)}, {patch(1)}});
    // Gives back whether the surface could be renewed. It calls the presenter directly, because
    // the fixture's `present` returns just the message and `presenter_lost` is needed too.
    const auto lose = [&](auto& entry, VkResult result) {
        fail_once(entry, result);
        const auto presented = presenter->present(window.inner_size(), {}, {}, {});
        REQUIRE(!presented);
        CHECK(presented.error().presenter_lost);
        return presenter->renew_surface(window).ok();
    };
    const auto goes_on = [&] {
        return present({.bottom = plain(blue)}, {.meshes = {patch(1)}}).empty() &&
               shows(screens_in(red, blue));
    };
    CHECK(lose(device->vk.vkAcquireNextImageKHR, VK_ERROR_SURFACE_LOST_KHR));
    CHECK(goes_on());
    CHECK(lose(device->vk.vkQueuePresentKHR, VK_ERROR_SURFACE_LOST_KHR));
    CHECK(goes_on());
    CHECK(goes_on());
    // The same object, not merely an equal device: the renderer may hold it as well.
    CHECK(presenter->shared_device() == device);
    // When the device itself is lost, a new surface does not help, and renewing must report
    // failure.
    CHECK_FALSE(lose(device->vk.vkWaitForFences, VK_ERROR_DEVICE_LOST));
}

TEST_CASE_FIXTURE(VulkanWindow,
                  "a surface that calls all images suboptimal gets new ones once for each size") {
    // The whole table is kept, as two of its functions are wrapped. Counting starts after
    // `start_presenter`, so the first swapchain is left out.
    static VolkDeviceTable real;
    static int swapchains;
    start_presenter();
    VolkDeviceTable& vk = presenter->shared_device()->vk;
    real = vk;
    swapchains = 0;
    vk.vkCreateSwapchainKHR = [](auto... arguments) {
        ++swapchains;
        return real.vkCreateSwapchainKHR(arguments...);
    };
    vk.vkQueuePresentKHR = [](VkQueue queue, const VkPresentInfoKHR* info) {
        const VkResult result = real.vkQueuePresentKHR(queue, info);
        // Real errors pass unchanged, so just a success is turned into a complaint.
        return result == VK_SUCCESS ? VK_SUBOPTIMAL_KHR : result;
    };
    // The count runs on over both rounds. In the first, the complaint brings one new swapchain and
    // the other nine frames none. In the second, the resize brings one and the first complaint at
    // the new size another, which makes 3.
    for (const int expected : {1, 3}) {
        for (int frame = 0; frame < 10; ++frame) REQUIRE(present({plain(red), plain(blue)}) == "");
        CHECK(swapchains == expected);
        resize(400, 300);
    }
}

TEST_CASE_FIXTURE(VulkanWindow, "a display that gives an image once a second holds nobody up") {
    static PFN_vkAcquireNextImageKHR real;
    static u64 calls, waited;
    start_presenter();
    auto& acquire = presenter->shared_device()->vk.vkAcquireNextImageKHR;
    calls = waited = 0;
    real = std::exchange(acquire, [](VkDevice device, VkSwapchainKHR swapchain, u64 timeout,
                                     VkSemaphore semaphore, VkFence fence, u32* index) {
        // Every sixtieth call is real. At 60 frames a second that is one image a second.
        if (++calls % 60 == 0) return real(device, swapchain, timeout, semaphore, fence, index);
        // Adds up the nanoseconds that the presenter was ready to wait, without spending them.
        // Vulkan answers VK_NOT_READY for a timeout of 0 and VK_TIMEOUT for a longer one.
        waited += timeout;
        return timeout == 0 ? VK_NOT_READY : VK_TIMEOUT;
    });
    for (int frame = 0; frame < 600; ++frame) {
        const std::string error = present({plain(red)});
        // `calls` is read after the frame, so it tells whether that frame got its image.
        REQUIRE(error == (calls % 60 == 0 ? "" : "the display gave no image"));
    }
    // In 600 frames, ten seconds at 60 a second, all waits together may come to little more than
    // one second.
    CHECK(waited <= 1'010'000'000);
    CHECK(shows(screens_in(red, black)));

    // With images coming again, the presenter has to recover by itself. Errors on the way are let
    // pass, and the last picture counts.
    acquire = real;
    for (int frame = 0; frame < 20; ++frame) present({plain(blue)});
    CHECK(shows(screens_in(blue, black)));
}

TEST_CASE_FIXTURE(VulkanWindow, "a minimised window draws nothing and loses no texture") {
    start_presenter();
    // This function belongs to the instance, so it is replaced in the instance's table and not in
    // the device's.
    auto& query = presenter->shared_device()->instance->vk.vkGetPhysicalDeviceSurfaceCapabilitiesKHR;
    present({plain(white)});
    // An all-zero answer has an extent of 0 by 0, for which no swapchain can be made.
    const auto real =
        std::exchange(query, [](VkPhysicalDevice, VkSurfaceKHR, VkSurfaceCapabilitiesKHR* surface) {
            *surface = {};
            return VK_SUCCESS;
        });
    // An update at column 1 of a texture one texel wide lies outside it and must leave the texture
    // as it was.
    const OverlayTextureUpdate outside{2, {{1, 0}}, 1, 1, {9, 9, 9, 255}};
    // Texture 2 is made and freed in the first frame, then made again in blue in the second.
    // Although nothing is drawn, all of it has to happen in that order.
    for (const OverlayFrame& frame : {OverlayFrame{{one_texel(1, red), one_texel(2, red)}, {patch(1)}, {2}},
                                      OverlayFrame{{one_texel(2, blue), outside}}})
        CHECK(presenter->present({1, 1}, {}, {}, frame));
    CHECK(shows(screens_in(white, black)));

    query = real;
    // The second patch is clipped to the place of the bottom screen, so `screens_in` describes the
    // result.
    present({}, {.meshes = {patch(1), patch(2, {40, 240, 360, 480})}});
    CHECK(shows(screens_in(red, blue)));
}

TEST_CASE_FIXTURE(VulkanWindow,
                  "a part of the renderer's image is shown in place, and the device outlives the presenter") {
    const LogCapture log;
    start_presenter();
    const auto device = presenter->shared_device();
    REQUIRE(device);
    CHECK(log.has(", the renderer's device too"));

    // Four texels in a row, as the renderer leaves them: drawn by an earlier submission, in the general
    // layout.
    const Texture image = *create_texture(*device, {4, 1}, {});
    // Four texels of four bytes: green, red, blue, green. Their alpha is 0, so the presenter must
    // not blend by it.
    const BufferRecord texels = *create_buffer(*device, 16, VK_BUFFER_USAGE_TRANSFER_SRC_BIT);
    std::ranges::copy(std::array<u8, 16>{0, 255, 0, 0, 255, 0, 0, 0, 0, 0, 255, 0, 0, 255, 0, 0},
                      texels.bytes.begin());
    submit_and_wait(*device, [&](VkCommandBuffer commands) {
        record_upload(*device, commands, {*image.image, {{}, image.size}, false, *texels.buffer});
        // The old layout has to be the one in which `record_upload` leaves the image.
        const VkImageMemoryBarrier barrier{.sType = VK_STRUCTURE_TYPE_IMAGE_MEMORY_BARRIER,
                                           .oldLayout = VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL,
                                           .newLayout = VK_IMAGE_LAYOUT_GENERAL,
                                           .image = *image.image,
                                           .subresourceRange = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 1, 0, 1}};
        device->vk.vkCmdPipelineBarrier(commands, VK_PIPELINE_STAGE_ALL_COMMANDS_BIT,
                                        VK_PIPELINE_STAGE_ALL_COMMANDS_BIT, 0, 0, nullptr, 0, nullptr, 1,
                                        &barrier);
    });
    const auto texel = [&](f32 x) -> gpu::ScreenImage {
        // The centre of the texel: 0.375 for texel 1, whose part begins at 0.25. The centre is
        // given twice, as both ends of the range that may be sampled, so a neighbour of another
        // colour cannot bleed in.
        const f32 middle = (x + 0.5f) / 4;
        return {gpu::RendererImage{
                    {x / 4, 0, 0.25f, 1}, {middle, 0.5f, middle, 0.5f}, reinterpret_cast<u64>(*image.view)},
                1, 1};
    };

    // These pictures are copied and kept. White stays at the bottom through the next frame, which
    // gives none for it.
    present({plain(white), plain(white)});
    present({texel(1), {}, texel(2)}, {}, {.stereo = Stereo::interlaced});
    // Interlaced, the even rows come from the first image and the odd ones from the third.
    CHECK(shows([](u32 x, u32 y) { return screens_in(y % 2 ? blue : red, white)(x, y); }));
    // An image shown in place is not kept like a copied picture. The top, left out here, turns
    // black and shows neither the red and blue rows nor the white from before.
    present({.bottom = texel(2)});
    CHECK(shows(screens_in(black, blue)));
    // `device` still holds a share, so the handle must stay valid once the presenter has gone.
    presenter.reset();
    CHECK(device->vk.vkDeviceWaitIdle(device->handle) == VK_SUCCESS);
}

TEST_CASE_FIXTURE(VulkanWindow, "the presenter has a device of its own when it is told to copy the screens") {
    const ScopedVariable copy("MORVEK_COPY_SCREENS", "");
    const LogCapture log;
    start_presenter();
    CHECK(!presenter->shared_device());
    // One line in the log means that one device was opened, the presenter's.
    CHECK(log.count("Vulkan on ") == 1);
    CHECK(!log.has("device too"));
    present({plain(red)});
    CHECK(shows(screens_in(red, black)));
}

TEST_CASE_FIXTURE(VulkanWindow, "on a surface that only has an sRGB format, all colours stay as they are") {
    // Replaced before the presenter starts, since the format is chosen then.
    vulkan.replace_instance_function(
        "vkGetPhysicalDeviceSurfaceFormatsKHR",
        +[](VkPhysicalDevice, VkSurfaceKHR, u32* count, VkSurfaceFormatKHR* formats) {
            *count = 1;
            if (formats) *formats = {VK_FORMAT_B8G8R8A8_SRGB, VK_COLOR_SPACE_SRGB_NONLINEAR_KHR};
            return VK_SUCCESS;
        });
    start_presenter();
    // Middle values are needed, as 0 and 255 stay the same under the sRGB curve and would hide a
    // wrong conversion.
    const Rgb color{8, 100, 200};
    // The top is drawn by the overlay and the bottom as a screen. The stereo frame below checks
    // the interlaced drawing as well.
    present({.bottom = plain(color)}, {{one_texel(1, color)}, {patch(1)}});
    CHECK(shows(screens_in(color, color)));
    present({plain(color), plain(color), plain(color)}, {}, {.stereo = Stereo::interlaced});
    CHECK(shows(screens_in(color, color)));
}

TEST_CASE_FIXTURE(ValidatedVulkan,
                  "of a surface's formats, one that takes the console's colours as they are is chosen") {
    // Static for the replaced query, which reads it. `chosen_of` fills it before each call.
    static std::vector<VkFormat> listed;
    const auto device = open_device();
    device->instance->vk.vkGetPhysicalDeviceSurfaceFormatsKHR = [](VkPhysicalDevice, VkSurfaceKHR, u32* count,
                                                                   VkSurfaceFormatKHR* formats) {
        *count = static_cast<u32>(listed.size());
        // A null `formats` asks for the count alone.
        for (u32 i = 0; formats && i < *count; ++i)
            formats[i] = {listed[i], VK_COLOR_SPACE_SRGB_NONLINEAR_KHR};
        return VK_SUCCESS;
    };
    // Only a device that opened with a window may present.
    device->vk.vkCreateRenderPass = [](auto, auto, auto, VkRenderPass*) { return VK_SUCCESS; };
    const auto chosen_of = [&](std::initializer_list<VkFormat> formats) {
        listed = formats;
        // A null surface will do, because the replaced query ignores it.
        return prepare_swapchain(*device, VK_NULL_HANDLE)->format.format;
    };
    // The preferred format wins although it is listed last. Either UNORM format goes before sRGB,
    // and if there is nothing but sRGB, the first listed is taken.
    CHECK(chosen_of({VK_FORMAT_B8G8R8A8_SRGB, VK_FORMAT_R8G8B8A8_UNORM, VK_FORMAT_B8G8R8A8_UNORM}) ==
          VK_FORMAT_B8G8R8A8_UNORM);
    CHECK(chosen_of({VK_FORMAT_B8G8R8A8_SRGB, VK_FORMAT_R8G8B8A8_UNORM}) == VK_FORMAT_R8G8B8A8_UNORM);
    CHECK(chosen_of({VK_FORMAT_R8G8B8A8_SRGB, VK_FORMAT_B8G8R8A8_SRGB}) == VK_FORMAT_R8G8B8A8_SRGB);
}
