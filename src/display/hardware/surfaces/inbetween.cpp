/*
 * Gives surfaces their second picture while frames are interpolated, and tracks which of them hold
 * a valid one. The first use after the marks were dropped copies the main image whole into the
 * second, so a partial draw or copy lands on a complete picture. If that fails for a surface copy,
 * interpolation is switched off and the caller goes on with the main picture alone.
 */
#include "display/hardware/surfaces/inbetween.h"

#include "display/hardware/log.h"

namespace display {

void Inbetween::forget_surface_marks(bool in_between) {
    inbetween_frame = in_between;
    if (in_between) return;
    // Only the marks go; the images stay allocated for begin_inbetween_image to fill again.
    for (const auto& surface : store) surface->has_inbetween = false;
}

base::Result<void> Inbetween::begin_inbetween_image(Surface& surface) {
    if (surface.has_inbetween) return {};
    const ImageRecord& main = surface.main.image;
    if (!surface.inbetween.image) {
        auto image = submissions.create_image(main.shape);
        TRY(image);
        surface.inbetween.image = std::move(*image);
    }
    const auto commands = submissions.record(Work::copy);
    TRY(commands);
    const VkImageSubresourceLayers layer{main.shape.aspects(), 0, 0, 1};
    const VkImageCopy whole{
        .srcSubresource = layer, .dstSubresource = layer, .extent = {main.shape.width, main.shape.height, 1}};
    device.vk.vkCmdCopyImage(*commands, *main.image, VK_IMAGE_LAYOUT_GENERAL, *surface.inbetween.image.image,
                             VK_IMAGE_LAYOUT_GENERAL, 1, &whole);
    surface.has_inbetween = true;
    mark_changed(surface.inbetween);
    return {};
}

bool Inbetween::begin_for_copy(const Surface& source, Surface& destination) {
    // Either mark is enough: if only the destination has one, its second picture would otherwise
    // miss the pixels copied now.
    if (!inbetween_frame || !(source.has_inbetween || destination.has_inbetween)) return false;
    const auto begun = begin_inbetween_image(destination);
    if (begun) return true;
    hardware_log.error("the GPU could not transfer the picture in between, {}", begun.error());
    forget_surface_marks(false);
    return false;
}

} // namespace display
