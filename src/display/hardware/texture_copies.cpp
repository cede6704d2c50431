/*
 * Carries out a guest texture copy as an image copy between two surfaces, when both ends are whole
 * tiles. The source is matched by address, the destination is described as a picture of the same
 * format, and Coherence validates both before commands are recorded. A result of false comes
 * before any destination is made and leaves the copy to the caller, while later failures are
 * errors. When the in-between picture is in play, the copy is recorded a second time for it.
 */
#include "display/hardware/texture_copies.h"

#include "gpu/formats/tiling.h"
#include "gpu/transfer/copies.h"

namespace display {

namespace {

/// A rectangle of a surface, in the console's pixels.
struct SurfaceArea {
    Surface* surface = nullptr;
    SurfaceRows rows;
    u32 left = 0, width = 0;

    GuestBytes bytes() const { return surface->layout.bytes(rows); }
};

/// Where the copied bytes lie in a surface, if they are whole tiles.
std::optional<SurfaceArea> source_in(Surface& surface, const gpu::TextureCopy& copy) {
    const SurfaceLayout& layout = surface.layout;
    if (!layout.tiled || !layout.format.color) return std::nullopt;
    // A strip is one row of tiles across the surface. If tile_size is 8, a width of 240 at 4 bytes
    // gives strips of 7,680 bytes and tiles of 256.
    const u64 strip = layout.row_bytes() * gpu::tile_size;
    const u64 tile = u64{gpu::tile_pixels} * layout.format.bytes_per_pixel;
    // Bytes in one piece have to be whole strips, as nothing else says where those end.
    const u64 line = copy.lines == 1 ? strip : copy.line, step = copy.lines == 1 ? strip : copy.source_step;
    // A source below the surface wraps offset to a huge number, which the check against the height
    // then rejects. Testing size for 0 first also keeps a zero line out of the remainder.
    const u64 size = u64{copy.line} * copy.lines, offset = u64{copy.source} - layout.address;
    if (step != strip || size == 0 || size % line != 0 || line % tile != 0 || offset % tile != 0)
        return std::nullopt;

    // With those strips, offset 15,616 and three lines of 1,024 bytes give first 2, end 5 and
    // before 256: rows 16 to 40, left 8, width 32. A line may not cross into the next strip.
    const u64 first = offset / strip, end = first + size / line, before = offset % strip;
    if (before + line > strip || end > layout.height / gpu::tile_size) return std::nullopt;
    const auto pixels = [](u64 tiles) { return static_cast<u32>(tiles * gpu::tile_size); };
    return SurfaceArea{&surface, {pixels(first), pixels(end)}, pixels(before / tile), pixels(line / tile)};
}

std::optional<SurfaceArea> find_source(SurfaceStore& surfaces, const gpu::TextureCopy& copy) {
    const auto merit = [](const SurfaceArea& area) {
        return std::pair(area.surface->written.overlaps(area.rows), area.surface->layout.height);
    };
    std::optional<SurfaceArea> best;
    for (const auto& surface : surfaces) {
        const auto area = source_in(*surface, copy);
        // Written rows count before height, and the later made surface wins a tie.
        if (area && (!best || merit(*area) >= merit(*best))) best = area;
    }
    return best;
}

/// The picture that the copied lines make up together with their gaps. None when it would not be whole tiles.
std::optional<SurfaceLayout> destination_layout(const gpu::TextureCopy& copy, const SurfaceArea& source) {
    const SurfaceFormat& format = source.surface->layout.format;
    // The bytes that one pixel of width takes up in a strip. With 4-byte pixels and a tile_size of
    // 8 that is 32, so a step of 4,096 makes a picture 128 wide.
    const u32 column = gpu::tile_size * format.bytes_per_pixel;
    const u32 step = copy.lines == 1 ? source.width * column : copy.destination_step;
    if (step % (gpu::tile_size * column) != 0) return std::nullopt;
    return SurfaceLayout{copy.destination, step / column, source.rows.size(), format};
}

/// The title may know the destination as part of a larger buffer, which it also draws into.
base::Result<SurfaceArea> find_destination(SurfaceStore& surfaces, const SurfaceLayout& layout, u32 width) {
    // An incomplete part would leave some copied rows without a place. The area keeps the copied
    // width, not the layout's, so the gaps between lines stay untouched.
    if (const SurfacePart part = surfaces.find_target_surface(layout, false); part && part.complete())
        return SurfaceArea{part.surface, part.rows, 0, width};
    const auto made = surfaces.find_or_create(layout);
    TRY(made);
    return SurfaceArea{*made, layout.all_rows(), 0, width};
}

void record_copy(const Device& device, VkCommandBuffer commands, const SurfaceArea& from,
                 const ImageRecord& source, const SurfaceArea& to, const ImageRecord& destination) {
    // One scale serves both ends, so the two images must have been made at the same one.
    const u32 scale = source.shape.width / from.surface->layout.width;
    const auto corner = [&](const SurfaceArea& area, const ImageRecord& image) {
        return VkOffset3D{static_cast<i32>(area.left * scale),
                          static_cast<i32>(image_rows(*area.surface, image, area.rows).first), 0};
    };
    const VkImageSubresourceLayers layer{VK_IMAGE_ASPECT_COLOR_BIT, 0, 0, 1};
    const VkImageCopy area{.srcSubresource = layer,
                           .srcOffset = corner(from, source),
                           .dstSubresource = layer,
                           .dstOffset = corner(to, destination),
                           .extent = {from.width * scale, from.rows.size() * scale, 1}};
    device.vk.vkCmdCopyImage(commands, *source.image, VK_IMAGE_LAYOUT_GENERAL, *destination.image,
                             VK_IMAGE_LAYOUT_GENERAL, 1, &area);
}

} // namespace

base::Result<bool> copy_between_surfaces(RendererParts& parts, gpu::GpuMemoryView& view,
                                         const gpu::TextureCopy& copy) {
    const auto source = find_source(parts.surfaces, copy);
    if (!source) return false;
    const auto output = destination_layout(copy, *source);
    // The overlap test covers the destination's gaps too, as output spans whole strips.
    if (!output || !direct_view(view, guest_range(output->bytes())) ||
        source->bytes().overlaps(output->bytes()))
        return false;
    Surface& drawn = *source->surface;
    // A source that owns none of these bytes is used only while its picture is still current.
    if (!drawn.owns_any(source->bytes()) && !parts.coherence.is_current(view, drawn, source->rows))
        return false;

    const auto found = find_destination(parts.surfaces, *output, source->width);
    TRY(found);
    Surface& destination = *found->surface;
    // Read before the destination is validated and marked, because it is needed at the end.
    const bool is_new = destination.is_new();
    TRY(parts.coherence.validate(view, drawn, source->rows));
    TRY(parts.coherence.validate_for_writing(view, destination, found->rows));

    // Comes before the first copy, which changes the main picture that an in-between one may have
    // to start from.
    const bool second = parts.inbetween.begin_for_copy(drawn, destination);
    // Asked for after the validations, which may record or submit work of their own.
    const auto commands = parts.submissions.record(Work::transfer);
    TRY(commands);
    record_copy(parts.device, *commands, *source, drawn.main.image, *found, destination.main.image);
    parts.coherence.mark_written(view, destination, found->rows);
    if (second) {
        record_copy(parts.device, *commands, *source, drawn.picture(true).image, *found,
                    destination.inbetween.image);
        mark_changed(destination.inbetween);
    }
    // A copy into a known destination stays in the open batch, but one into a new surface is
    // submitted at once.
    if (is_new) TRY(parts.submissions.submit_commands());
    return true;
}

} // namespace display
