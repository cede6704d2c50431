/*
 * Keeps the list of surfaces and picks among them by exact layout, by the height in use, or by
 * which one best holds a picture. find_or_create stamps what it returns with two counters:
 * last_used, the batch serial that decides when a surface may be freed, and last_found, the
 * look-up number that height_in_use compares. total_bytes grows when a surface joins the list and
 * shrinks when one leaves, and it both limits creation and makes the store crowded. Surfaces are
 * held by pointer, so their addresses survive changes to the list until trim frees them.
 */
#include "display/hardware/surfaces/surface_store.h"

namespace display {

namespace {

/// Every look-up goes through all surfaces. With more than this many, unused ones are freed at once.
constexpr size_t crowded_count = 1024;
/// Each may hold three buffers, and many drivers allow only 4,096 allocations.
constexpr size_t max_count = 1200;

ImageShape main_shape(const SurfaceLayout& layout, const RendererSettings& settings) {
    const u32 width = layout.width * settings.scale, height = layout.height * settings.scale;
    if (layout.format.color)
        return {width, height,
                copied_both_ways | VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT | VK_IMAGE_USAGE_STORAGE_BIT};
    return {width, height, copied_both_ways | VK_IMAGE_USAGE_DEPTH_STENCIL_ATTACHMENT_BIT, 1,
            settings.depth_format};
}

// A depth surface can stand for color of the same pixel size, but not at 2 bytes.
bool may_stand_for(const SurfaceFormat& held, const SurfaceFormat& wanted, bool depth_too) {
    const bool same_bytes = !held.color && held.bytes_per_pixel == wanted.bytes_per_pixel;
    return held == wanted || (depth_too && same_bytes && wanted.bytes_per_pixel > 2);
}

/// Of two parts, the one with more merit suits better.
auto merit(const SurfacePart& part) {
    // Tuples compare from left to right: holding every row counts first, then having written rows
    // among them, and height merely settles what is left.
    return std::tuple(part.complete(), part.surface->written.overlaps(part.rows),
                      part.surface->layout.height);
}

// Also runs for a surface whose creation failed halfway, so most of these records may be empty.
void discard_all(Submissions& submissions, Surface& surface) {
    for (ImageRecord* image : {&surface.main.image, &surface.native, &surface.inbetween.image,
                               &surface.upright.image, &surface.upright_inbetween.image})
        submissions.discard(std::move(*image));
    submissions.discard(std::move(surface.native_readback.buffer));
    for (ScreenReadback& readback : surface.screen_readbacks)
        submissions.discard(std::move(readback.copy.buffer));
}

} // namespace

Surface* SurfaceStore::find(const SurfaceLayout& layout) {
    for (const auto& surface : surfaces)
        if (surface->layout == layout) return surface.get();
    return nullptr;
}

/// An estimate: two images at the scale, and two copies at the console's size.
u64 SurfaceStore::image_bytes(const SurfaceLayout& layout) const {
    // At 240x400 and scale 2 this is 96,000 * 4 * 10 = 3,840,000 bytes. The same sum is added and
    // later subtracted, so the scale must not change while surfaces exist.
    return u64{layout.width} * layout.height * 4 * (2 * settings.scale * settings.scale + 2);
}

base::Result<Surface*> SurfaceStore::find_or_create(const SurfaceLayout& layout) {
    if (Surface* known = find(layout)) {
        touch(*known);
        known->last_found = ++look_ups;
        return known;
    }
    // Nothing is freed to make room here, because callers may hold pointers to other surfaces. The
    // layout must also end within 32-bit addresses.
    const bool fits = surfaces.size() < max_count && layout.bytes().end <= u64{1} << 32 &&
                      total_bytes + image_bytes(layout) <= settings.surface_budget;
    if (!fits) return base::fail("a buffer of {}x{} is more than the GPU takes", layout.width, layout.height);

    auto surface = std::make_unique<Surface>(Surface{.layout = layout});
    const ImageShape shape = main_shape(layout, settings);
    auto main = submissions.create_image(shape);
    TRY(main);
    surface->main.image = std::move(*main);
    // Depth that the GPU cannot blit gets no native image.
    if (settings.scale > 1 && (layout.format.color || settings.depth_blits)) {
        auto native =
            submissions.create_image({layout.width, layout.height, copied_both_ways, 1, shape.format});
        // The surface is not in the list or in total_bytes yet, so its main image has to be handed
        // over here.
        if (!native) {
            discard_all(submissions, *surface);
            return native.error();
        }
        surface->native = std::move(*native);
    }
    touch(*surface);
    surface->last_found = ++look_ups;
    total_bytes += image_bytes(layout);
    return surfaces.emplace_back(std::move(surface)).get();
}

u32 SurfaceStore::height_in_use(const SurfaceLayout& color, const std::optional<SurfaceLayout>& depth) {
    u32 height = color.height;
    u64 last_found = 0;
    for (const auto& surface : surfaces) {
        const u32 held = surface->layout.height;
        // look_ups is raised before it is stored, so a listed surface has at least 1 and the first
        // match beats the initial 0.
        if (surface->last_found <= last_found || held < color.height ||
            surface->layout != color.with_height(held))
            continue;
        // For a draw 320 high, a color surface of 400 counts only if the depth surface of 400
        // exists too. At the draw's own height a missing one can simply be made.
        if (depth && held != color.height && !find(depth->with_height(held))) continue;
        height = held;
        last_found = surface->last_found;
    }
    return height;
}

SurfacePart SurfaceStore::find_target_surface(const SurfaceLayout& picture, bool depth_too) {
    SurfacePart best;
    for (const auto& surface : surfaces) {
        const SurfaceLayout& layout = surface->layout;
        if (layout.width != picture.width || layout.tiled != picture.tiled ||
            !may_stand_for(layout.format, picture.format, depth_too))
            continue;
        const auto first = layout.row_at(picture.address);
        if (!first) continue;
        const SurfacePart part{surface.get(), {*first, *first + picture.height}};
        // Color may hold just some of the rows, but depth must hold them all. On equal merit the
        // later made surface wins.
        if ((layout.format.color || part.complete()) && (!best || merit(part) >= merit(best))) best = part;
    }
    return best;
}

bool SurfaceStore::crowded() const {
    return surfaces.size() > crowded_count || total_bytes > settings.surface_budget / 4 * 3;
}

std::vector<Surface*> SurfaceStore::abandoned() const {
    std::vector<Surface*> found;
    for (const auto& surface : surfaces) {
        if (!surface->written.empty() && submissions.serial() - surface->last_used > max_idle_batches)
            found.push_back(surface.get());
    }
    return found;
}

// The crowded test comes after the first pass, which may already have made enough room. The second
// pass spares the open batch and the one before it: at serial 50, a last_used of 49 stays and 48
// goes.
void SurfaceStore::trim() {
    free_unused_for(max_idle_batches);
    if (crowded()) free_unused_for(1);
}

/// A surface with written rows stays: it has the only copy of them.
void SurfaceStore::free_unused_for(u64 batches) {
    std::erase_if(surfaces, [&](const std::unique_ptr<Surface>& surface) {
        if (!surface->written.empty() || submissions.serial() - surface->last_used <= batches) return false;
        total_bytes -= image_bytes(surface->layout);
        discard_all(submissions, *surface);
        return true;
    });
}

} // namespace display
