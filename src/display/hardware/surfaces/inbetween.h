// While frames are interpolated, each surface that is drawn into keeps a second picture: the one between the
// title's last frame and this one. It starts as a copy of the first, and lasts until the surface is loaded or
// cleared whole, or until interpolation is switched off.
#pragma once

#include "display/hardware/surfaces/surface_store.h"
#include "gpu/renderer.h"

namespace display {

class Inbetween {
public:
    Inbetween(const Device& on, Submissions& recorder, SurfaceStore& surface_store)
        : device(on), submissions(recorder), store(surface_store) {}

    /// The mode of the draw that is being recorded.
    gpu::PictureMode mode = gpu::PictureMode::normal;

    bool enabled() const { return inbetween_frame; }
    /// Switching off drops every surface's second picture.
    void forget_surface_marks(bool in_between);

    /// Does nothing when the surface has its second picture already.
    base::Result<void> begin_inbetween_image(Surface& surface);

    /// Whether a copy from surface to surface has to be repeated for the destination's second picture.
    bool begin_for_copy(const Surface& source, Surface& destination);

private:
    const Device& device;
    Submissions& submissions;
    SurfaceStore& store;
    bool inbetween_frame = false;
};

} // namespace display
