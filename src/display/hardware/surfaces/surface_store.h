// All surfaces: makes them, finds them, and frees those that nobody uses any longer. A surface stays where it
// is until the next `trim`. Whether its picture is current is for `Coherence` to say.
#pragma once

#include "display/hardware/batch/submissions.h"
#include "display/hardware/surfaces/surface.h"

namespace display {

/// Rows of a surface that hold a smaller picture.
struct SurfacePart {
    Surface* surface = nullptr;
    SurfaceRows rows; ///< may end below the surface

    explicit operator bool() const { return surface != nullptr; }
    bool complete() const { return rows.end <= surface->layout.height; }
    SurfaceRows rows_held() const { return rows.common(surface->layout.all_rows()); }
};

class SurfaceStore {
public:
    SurfaceStore(const RendererSettings& chosen, Submissions& recorder)
        : settings(chosen), submissions(recorder) {}

    /// In the order in which they were made.
    auto begin() { return surfaces.begin(); }
    auto end() { return surfaces.end(); }

    Surface* find(const SurfaceLayout& layout);
    /// A new surface holds nothing yet.
    base::Result<Surface*> find_or_create(const SurfaceLayout& layout);

    /// A title may draw into the first rows of a buffer that it also uses whole, and with and without depth.
    /// All of that should go to one surface. So this gives the height of an existing one that starts at the
    /// same address, is at least as tall, and has a `depth` surface of its height: of several, the one that
    /// was found last.
    u32 height_in_use(const SurfaceLayout& color, const std::optional<SurfaceLayout>& depth);

    /// The surface that suits best for reading `picture` from. With `depth_too`, a depth surface whose pixels
    /// are as large will do if it holds all rows.
    SurfacePart find_target_surface(const SurfaceLayout& picture, bool depth_too);

    /// Keeps the surface from being freed for a while.
    void touch(Surface& surface) { surface.last_used = submissions.serial(); }

    /// Whether room is short. Then surfaces are freed as soon as nobody uses them.
    bool crowded() const;

    /// Surfaces that have not been used for long, and are only kept for their written rows.
    std::vector<Surface*> abandoned() const;

    /// Frees the other surfaces that have not been used for long, but none that the open batch has touched.
    void trim();

private:
    u64 image_bytes(const SurfaceLayout& layout) const;
    void free_unused_for(u64 batches);

    const RendererSettings& settings;
    Submissions& submissions;
    std::vector<std::unique_ptr<Surface>> surfaces;
    u64 total_bytes = 0;
    u64 look_ups = 0;
};

} // namespace display
