/*
 * Moves pixels between the guest's layout and a surface's images. An upload decodes into staging
 * space and copies to the gateway image; if that is the native one, a blit then scales it to the
 * main image. Downloads take the reverse path into native_readback and can be split:
 * prepare_download records the copy, has_arrived polls it, and download records it if needed,
 * waits and returns the pixels. Matching versions tell whether the readback still shows the main
 * picture.
 */
#include "display/hardware/surfaces/surface_copies.h"

namespace display {

namespace {

/// The image that the processor's pixels go to and come from.
const ImageRecord& gateway(const Surface& surface) {
    return surface.native ? surface.native : surface.main.image;
}

} // namespace

void record_blit(const Device& device, VkCommandBuffer commands, ImageRows from, ImageRows to) {
    const auto corner = [](u32 x, u32 y, i32 z) {
        return VkOffset3D{static_cast<i32>(x), static_cast<i32>(y), z};
    };
    // One layer description serves both sides, so the two images must have the same aspects.
    const VkImageSubresourceLayers layer{from.image.shape.aspects(), 0, 0, 1};
    const VkImageBlit blit{
        .srcSubresource = layer,
        .srcOffsets = {corner(0, from.first, 0), corner(from.image.shape.width, from.end, 1)},
        .dstSubresource = layer,
        .dstOffsets = {corner(0, to.first, 0), corner(to.image.shape.width, to.end, 1)}};
    // Nearest takes pixels unmixed, and Vulkan allows no other filter for depth and stencil.
    device.vk.vkCmdBlitImage(commands, *from.image.image, VK_IMAGE_LAYOUT_GENERAL, *to.image.image,
                             VK_IMAGE_LAYOUT_GENERAL, 1, &blit, VK_FILTER_NEAREST);
}

PlaneCopies plane_copies(const PixelPlanes& planes, u32 top, u64 offset) {
    const auto plane = [&](VkImageAspectFlags aspect, u64 start) {
        return VkBufferImageCopy{.bufferOffset = offset + start,
                                 .imageSubresource = {aspect, 0, 0, 1},
                                 .imageOffset = {0, static_cast<i32>(top), 0},
                                 .imageExtent = {planes.width(), planes.height(), 1}};
    };
    if (planes.layout.format.color) return {1, {plane(VK_IMAGE_ASPECT_COLOR_BIT, 0)}};
    // Depth and stencil need a region each, as a buffer copy takes one aspect at a time.
    return {
        2,
        {plane(VK_IMAGE_ASPECT_DEPTH_BIT, 0), plane(VK_IMAGE_ASPECT_STENCIL_BIT, planes.stencil_offset())}};
}

base::Result<void> make_room_for_readback(Submissions& submissions, Readback& readback, u64 size) {
    if (readback.buffer.bytes.size() >= size) return {};
    auto buffer = submissions.create_buffer(size, VK_BUFFER_USAGE_TRANSFER_DST_BIT, true);
    TRY(buffer);
    // The old buffer is handed over rather than freed here, since a recorded copy may still write
    // to it. The fresh record has version 0 and so counts as holding no copy.
    submissions.discard(std::exchange(readback, {std::move(*buffer)}).buffer);
    return {};
}

base::Result<std::span<const u8>> await_readback(const Device& device, Submissions& submissions,
                                                 const Readback& readback) {
    TRY(submissions.wait_submission(readback.submission));
    // Without coherent memory the processor could read stale cache contents, so the mapping is
    // invalidated, and only after the wait.
    if (readback.buffer.non_coherent) {
        const VkMappedMemoryRange whole{.sType = VK_STRUCTURE_TYPE_MAPPED_MEMORY_RANGE,
                                        .memory = *readback.buffer.memory,
                                        .size = VK_WHOLE_SIZE};
        TRY(hw_step("invalidate memory", device.vk.vkInvalidateMappedMemoryRanges(device.handle, 1, &whole)));
    }
    return readback.buffer.bytes;
}

PixelPlanes SurfaceCopies::planes_of(const Surface& surface, SurfaceRows rows) const {
    // With a native image the pixels cross at the console's size; without one they have the main
    // image's scale.
    return {surface.layout, rows, surface.native ? 1 : settings.scale, settings.float_depth()};
}

base::Result<void> SurfaceCopies::upload(Surface& surface, SurfaceRows rows, std::span<const u8> guest) {
    const PixelPlanes planes = planes_of(surface, rows);
    const auto space = submissions.stage(planes.size());
    TRY(space);
    decode_rows(planes, guest, space->bytes);

    const auto commands = submissions.record(Work::upload);
    TRY(commands);
    const ImageRows target = image_rows(surface, gateway(surface), rows);
    const PlaneCopies copies = plane_copies(planes, target.first, space->offset);
    device.vk.vkCmdCopyBufferToImage(*commands, space->buffer, *target.image.image, VK_IMAGE_LAYOUT_GENERAL,
                                     copies.count, copies.regions.data());
    if (surface.native) {
        // The blit reads what the copy has just written to the native image, so it is recorded as
        // a separate step of work.
        TRY(submissions.record(Work::upload));
        record_blit(device, *commands, target, image_rows(surface, surface.main.image, rows));
    }
    // The new version makes earlier readbacks and upright copies stale, and the second picture no
    // longer matches the loaded pixels.
    mark_changed(surface.main);
    surface.has_inbetween = false;
    return {};
}

base::Result<void> SurfaceCopies::prepare_download(Surface& surface, Work work) {
    Readback& readback = surface.native_readback;
    // A copy of this very version is already recorded, so repeated calls cost nothing.
    if (readback.version == surface.main.version) return {};
    const PixelPlanes planes = planes_of(surface, surface.written);
    TRY(make_room_for_readback(submissions, readback, planes.size()));

    const auto commands = submissions.record(work);
    TRY(commands);
    const ImageRows source = image_rows(surface, gateway(surface), surface.written);
    if (surface.native) {
        record_blit(device, *commands, image_rows(surface, surface.main.image, surface.written), source);
        TRY(submissions.record(work));
    }
    const PlaneCopies copies = plane_copies(planes, source.first, 0);
    device.vk.vkCmdCopyImageToBuffer(*commands, *source.image.image, VK_IMAGE_LAYOUT_GENERAL,
                                     *readback.buffer.buffer, copies.count, copies.regions.data());
    submissions.publish_to_host();
    // Stamped only once the copy is recorded: after an early return the versions still differ, and
    // the next call tries again.
    readback.version = surface.main.version;
    readback.submission = submissions.serial();
    return {};
}

bool SurfaceCopies::has_arrived(const Surface& surface) const {
    const Readback& readback = surface.native_readback;
    return readback.version == surface.main.version && submissions.is_done(readback.submission);
}

base::Result<ImagePixels> SurfaceCopies::download(Surface& surface) {
    TRY(prepare_download(surface, Work::download));
    const auto bytes = await_readback(device, submissions, surface.native_readback);
    TRY(bytes);
    // The planes must describe the rows that were copied, so `written` may not change between
    // prepare_download and here.
    return ImagePixels{planes_of(surface, surface.written), *bytes};
}

} // namespace display
