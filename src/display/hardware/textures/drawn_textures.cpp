/*
 * Finds, for each texture unit of a draw, the surface that holds the texture's rows, and hands out
 * a copy of them to sample. Binding comes first and fills `bound`; copy_for_unit reads that entry,
 * so both must serve the same draw. Copies are cached by texture and compared by picture version,
 * so an unchanged surface is not copied again. Color is copied by one blit pass, while depth goes
 * through a scratch buffer that all depth copies share.
 */
#include "display/hardware/textures/drawn_textures.h"

#include <bit>

#include "gpu/log.h"

namespace display {

namespace {

/// None for a format that cannot be drawn into.
std::optional<SurfaceLayout> layout_of(const gpu::TextureKey& key) {
    // Relies on the order of the enum: the values up to Rgba4 are taken as the drawable ones, and
    // the same number then selects the color format.
    if (key.format > gpu::TextureFormat::Rgba4) return std::nullopt;
    const gpu::ColorFormat format = gpu::color_buffer_format(static_cast<u32>(key.format));
    return SurfaceLayout{key.address, key.width, key.height, SurfaceFormat::of_color(format)};
}

/// Whether the GPU drew into these rows, and no fill has overwritten a piece of them in guest memory alone.
bool target_on_gpu(const SurfacePart& part) {
    const Surface& surface = *part.surface;
    // `written` is kept in rows but `hole` in bytes, so the rows are converted for the second
    // test.
    return surface.written.overlaps(part.rows) && !surface.hole.overlaps(surface.layout.bytes(part.rows));
}

} // namespace

base::Result<DrawnTextures::BoundSurface> DrawnTextures::find_surface(gpu::GpuMemoryView& view,
                                                                      const gpu::TextureKey& key) {
    // A format without a layout gives an empty part, which takes the same way as a texture that no
    // surface holds.
    const auto texture = layout_of(key);
    const SurfacePart part = texture ? store.find_target_surface(*texture, true) : SurfacePart{};

    // When guest memory has the same picture again, that of the surface is still the sharper one. But a
    // surface has no smaller levels.
    const bool bind =
        part && (target_on_gpu(part) || (key.levels == 1 && part.surface->layout.format.color &&
                                         coherence.is_current(view, *part.surface, part.rows_held())));
    // The length spans all levels, so that newer bytes of a smaller level reach guest memory too.
    if (!bind) {
        const u64 length = texture_byte_length(key.format, key.width, key.height, key.levels);
        TRY(coherence.write_back(view, guest_bytes({key.address, length})));
        return BoundSurface{};
    }
    // The surface ends before the texture does. If it holds 240 of 256 rows, the last 16 come from
    // guest memory, so the bytes from the end of the surface to the end of the texture are written
    // back.
    if (!part.complete())
        TRY(coherence.write_back(view, {part.surface->layout.bytes().end, texture->bytes().end}));
    TRY(coherence.validate(view, *part.surface, part.rows_held()));
    return BoundSurface{part, *texture};
}

gpu::SurfaceBindings DrawnTextures::bind_texture_surfaces(gpu::GpuMemoryView& view,
                                                          const gpu::Registers& registers) {
    gpu::SurfaceBindings bindings{};
    for (size_t unit = 0; unit < bound.size(); ++unit) {
        // Cleared before anything can skip the unit, so that a unit which is off or fails does not
        // keep the surface of the draw before.
        bound[unit] = {};
        const auto key = gpu::unit_texture_key(registers, unit, view.linear_heap_base);
        if (!key) continue;
        const auto found = find_surface(view, *key);
        // An error costs only this unit its surface: it stays unbound, and the search goes on with
        // the next one.
        if (!found) gpu::raster_log.error("the GPU could not write back a buffer, {}", found.error());
        if (!found || !found->part) continue;

        bound[unit] = *found;
        // A partial binding obliges the caller to bring the decoded texture, since copy_for_unit
        // fails without it.
        bindings[unit] = found->part.complete() ? gpu::SurfaceBinding::whole : gpu::SurfaceBinding::partial;
    }
    return bindings;
}

bool DrawnTextures::textures_from_marked_surfaces() const {
    return std::ranges::any_of(
        bound, [](const BoundSurface& unit) { return unit.part && unit.part.surface->has_inbetween; });
}

// Returns the cached view if neither the picture's version nor the decoded texels have changed.
// Otherwise it creates the image if there is none, fills the rows that the surface lacks, and then
// copies those it holds. Needs a unit that bind_texture_surfaces has bound.
base::Result<VkImageView> DrawnTextures::copy_for_unit(size_t unit, bool inbetween, const TextureRest& rest) {
    const auto& [part, texture] = bound[unit];
    if (!part) return base::fail("the buffer a texture was drawn into is gone");
    if (!part.complete() && !rest.image)
        return base::fail("a texture reaching past the buffer drawn into it came without its texels");

    // Settled before the key is built, so that a surface without a picture in between uses one
    // copy for both requests.
    inbetween &= part.surface->has_inbetween;
    const Picture& picture = part.surface->picture(inbetween);
    // The first use inserts an entry without an image, which is why the image is tested separately
    // below.
    Copy& copy = copies[{texture.address, texture.width, texture.height, *texture.format.color, inbetween}];
    copy.last_used = submissions.serial();
    if (copy.version == picture.version && copy.rest == rest.texels) return *copy.image.view;

    const u32 scale = settings.scale;
    // The budget is compared before the new image is counted, so the total can pass it by one
    // image. The image grows with the scale on both sides: 256x256 at scale 3 takes 768x768.
    if (!copy.image) {
        if (copy_bytes >= settings.surface_budget)
            return base::fail("a buffer of {}x{} is more than the GPU takes", texture.width, texture.height);
        auto image = submissions.create_image(
            {texture.width * scale, texture.height * scale,
             VK_IMAGE_USAGE_TRANSFER_DST_BIT | VK_IMAGE_USAGE_SAMPLED_BIT | VK_IMAGE_USAGE_STORAGE_BIT});
        TRY(image);
        copy.image = std::move(*image);
        copy_bytes += copy.image.memory->size;
    }
    // These rows depend only on the decoded texels and on where they begin, so a new version of
    // the picture alone does not repeat the blit. With 240 of 256 rows held at scale 2, source
    // rows 240 to 256 fill image rows 480 to 512.
    if (!part.complete() && (copy.rest != rest.texels || copy.rows_held != part.rows_held().size())) {
        const auto commands = submissions.record(Work::copy);
        TRY(commands);
        const u32 held = part.rows_held().size();
        record_blit(device, *commands, {*rest.image, held, texture.height},
                    {copy.image, held * scale, texture.height * scale});
    }
    TRY(part.surface->layout.format.color ? copy_color(part, picture, copy.image)
                                          : copy_depth(part, picture, copy.image));
    // Noted only once both steps have succeeded, so that a failed copy is not taken for a current
    // one.
    copy.version = picture.version;
    copy.rest = rest.texels;
    copy.rows_held = part.rows_held().size();
    return *copy.image.view;
}

/// Flips the picture, since a texture has its first guest row at the top of its image.
base::Result<void> DrawnTextures::copy_color(const SurfacePart& part, const Picture& picture,
                                             const ImageRecord& copy) {
    // The heights are those of the held rows, not of the whole copy, so the flip stays within them
    // and leaves the rows below as they were filled. With 240 rows at scale 2, that is 480.
    const u32 rows = part.rows_held().size() * settings.scale;
    const auto format = static_cast<u32>(*part.surface->layout.format.color);
    return utilities.blit_surfaces(Work::copy, picture.image, copy,
                                   {.output_width = copy.shape.width,
                                    .output_height = rows,
                                    .flip_rows = rows,
                                    .destination_height = rows,
                                    .flip = 1,
                                    .input_format = format,
                                    .output_format = format,
                                    .source_first_row = part.rows.first * settings.scale,
                                    .source_height = picture.image.shape.height});
}

/// A shader cannot read depth and stencil from one image, so both go through a buffer.
base::Result<void> DrawnTextures::copy_depth(const SurfacePart& part, const Picture& picture,
                                             const ImageRecord& copy) {
    const PixelPlanes planes{part.surface->layout, part.rows, settings.scale};
    // Rounded up to whole 32-bit words, so 6 bytes become 8.
    const u64 size = align_up(planes.size(), sizeof(u32));
    if (size > device.properties.limits.maxStorageBufferRange)
        return base::fail("a buffer of {}x{} is more than the GPU takes", planes.width(), planes.height());
    // The scratch buffer only grows, and to a power of two: 300000 bytes ask for 524288. The old
    // one is handed to `submissions` instead of being destroyed here, since commands already
    // recorded may still name it.
    if (depth_scratch.bytes.size() < size) {
        auto larger = submissions.create_buffer(std::bit_ceil(size), VK_BUFFER_USAGE_TRANSFER_DST_BIT |
                                                                         VK_BUFFER_USAGE_STORAGE_BUFFER_BIT);
        TRY(larger);
        submissions.discard(std::exchange(depth_scratch, std::move(*larger)));
    }
    const auto commands = submissions.record(Work::copy);
    TRY(commands);
    // Placed at offset 0, where depth_to_color starts to read. Both steps must use the same
    // `planes`, or they would disagree on where depth and stencil lie.
    const PlaneCopies regions =
        plane_copies(planes, image_rows(*part.surface, picture.image, part.rows).first, 0);
    device.vk.vkCmdCopyImageToBuffer(*commands, *picture.image.image, VK_IMAGE_LAYOUT_GENERAL,
                                     *depth_scratch.buffer, regions.count, regions.regions.data());
    // Four bytes per pixel is what marks a depth format that also has stencil.
    return utilities.depth_to_color({*depth_scratch.buffer, 0, size}, copy,
                                    {.width = planes.width(),
                                     .height = planes.height(),
                                     .has_stencil = planes.layout.format.bytes_per_pixel == 4,
                                     .float_depth = settings.float_depth()});
}

void DrawnTextures::trim() {
    // Above three quarters of the budget, a copy may rest for one batch only. With a budget of 400
    // MB, this begins past 300 MB.
    const u64 max_rest = copy_bytes > settings.surface_budget / 4 * 3 ? 1 : max_idle_batches;
    for (auto entry = copies.begin(); entry != copies.end();) {
        if (submissions.serial() - entry->second.last_used <= max_rest) {
            ++entry;
            continue;
        }
        // The size must be taken off before the image is moved away. An entry whose image could
        // not be created was never counted.
        if (entry->second.image) copy_bytes -= entry->second.image.memory->size;
        submissions.discard(std::move(entry->second.image));
        entry = copies.erase(entry);
    }
}

} // namespace display
