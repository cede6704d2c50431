/*
 * Keeps surfaces in step with a guest memory fill, in two calls around it. Before the fill,
 * `settle_cut_surfaces` deals with surfaces that it cuts in a way no clear can repeat, by widening
 * their hole or writing them back. After it, `gpu_memory_fill` looks at the filled bytes and
 * clears the covered rows, or forgets a wholly covered surface whose bytes are not one repeated
 * pixel.
 */
#include "display/hardware/fills.h"

namespace display {

namespace {

/// Patterns of 2, 3 and 4 bytes all start anew after this many bytes.
constexpr size_t common_period = 12;

/// The rows that the GPU could clear for this range.
SurfaceRows covered_rows(const SurfaceLayout& layout, GuestBytes range) {
    if (range.covers(layout.bytes())) return layout.all_rows();
    return range_to_surface_rows(layout, range).value_or(SurfaceRows{});
}

/// Empty unless the filled bytes are one pixel over and over.
std::span<const u8> repeated_pixel(std::span<const u8> filled, u32 pixel_size) {
    // A pattern of 1 2 3 on 4-byte pixels fails at once: byte 4 is 2, but byte 0 is 1. Later bytes
    // only repeat what was compared.
    for (size_t i = pixel_size; i < std::min(filled.size(), common_period); ++i)
        if (filled[i] != filled[i - pixel_size]) return {};
    return filled.first(pixel_size);
}

/// The written rows are kept as one run, so cleared rows in its middle still count as written.
SurfaceRows without(SurfaceRows written, SurfaceRows cleared) {
    if (cleared.covers(written)) return {};
    if (!cleared.overlaps(written)) return written;
    if (cleared.first <= written.first) return {cleared.end, written.end};
    if (cleared.end >= written.end) return {written.first, cleared.first};
    return written;
}

base::Result<void> clear_rows(RendererParts& parts, Surface& surface, SurfaceRows rows,
                              std::span<const u8> pixel) {
    const SurfaceLayout& layout = surface.layout;
    const VkClearValue value = clear_value(layout.format, pixel);
    TRY(parts.passes.clear_surface_rect(surface, surface.main.image, rows, value));
    mark_changed(surface.main);
    // After a clear of the whole surface both pictures would be the same, so the in-between image
    // is not needed. A clear of some rows has to reach both.
    if (rows == layout.all_rows()) surface.has_inbetween = false;
    if (surface.has_inbetween) {
        TRY(parts.passes.clear_surface_rect(surface, surface.inbetween.image, rows, value));
        mark_changed(surface.inbetween);
    }
    surface.shadow.fill(rows.first * layout.row_bytes(), layout.bytes(rows).size(), pixel,
                        layout.bytes().size());
    surface.written = without(surface.written, rows);
    // Trims the hole to the rows still written, so `written` has to be updated first.
    surface.hole = surface.hole.common(layout.bytes(surface.written));
    return {};
}

} // namespace

base::Result<void> settle_cut_surfaces(RendererParts& parts, gpu::GpuMemoryView& view, GuestBytes range,
                                       u32 value_width) {
    std::vector<Surface*> with_second_hole;
    for (const auto& surface : parts.surfaces) {
        const SurfaceLayout& layout = surface->layout;
        if (!surface->owns_any(range) || range.covers(layout.bytes())) continue;
        // A 2-byte value fits evenly into a 4-byte pixel, so whole rows of it can be cleared after
        // the fill. A 3-byte value does not.
        if (layout.format.bytes_per_pixel % value_width == 0 && range_to_surface_rows(layout, range))
            continue;

        // A surface has room for one hole. A hole from 0 to 100 and a cut from 100 to 200 touch
        // and become 0 to 200. A cut from 300 to 400 would draw the bytes between into the hole,
        // so that surface is written back instead.
        const GuestBytes cut = range.common(layout.bytes(surface->written)), hole = surface->hole;
        if (hole.empty() || (hole.first <= cut.end && cut.first <= hole.end))
            surface->hole = hole.hull(cut);
        else
            with_second_hole.push_back(surface.get());
    }
    return parts.coherence.write_back_surfaces(view, with_second_hole);
}

base::Result<void> gpu_memory_fill(RendererParts& parts, GuestBytes range, std::span<const u8> filled) {
    for (const auto& surface : parts.surfaces) {
        const SurfaceLayout& layout = surface->layout;
        const SurfaceRows rows = covered_rows(layout, range);
        if (rows.empty()) continue;

        const GuestBytes bytes = layout.bytes(rows);
        const auto pixel = repeated_pixel(filled.subspan(bytes.first - range.first, bytes.size()),
                                          layout.format.bytes_per_pixel);
        const bool whole = rows == layout.all_rows();
        if (!pixel.empty() && (whole || surface->shadow.known()))
            TRY(clear_rows(parts, *surface, rows, pixel));
        else if (whole)
            forget_contents(*surface);
    }
    return {};
}

} // namespace display
