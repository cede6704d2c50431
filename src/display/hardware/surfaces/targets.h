// The surfaces that a draw renders into, and which of their two pictures: the normal one, the one between two
// frames, or both. For each draw: `acquire`, its textures, its uploads, `Passes::open`, `mark_drawn`.
#pragma once

#include "display/hardware/surfaces/coherence.h"
#include "display/hardware/surfaces/inbetween.h"
#include "display/hardware/surfaces/passes.h"
#include "gpu/fragment/fragment_state.h"

namespace display {

struct DrawTargets {
    PassTargets surfaces;
    /// The guest rows that the draw may touch.
    SurfaceRows rows;
    /// How much taller than the draw's buffer the surfaces are. Add it to the y of viewport and scissor
    /// alike.
    u32 y_offset = 0;

    /// Whether the draw is recorded now, and whether it is queued for the in-between picture. It may be
    /// neither.
    bool normal = true;
    bool inbetween = false;
};

class Targets {
public:
    Targets(SurfaceStore& surface_store, Coherence& rules, Inbetween& pictures)
        : store(surface_store), coherence(rules), inbetween(pictures) {}

    /// Finds the surfaces for a draw that covers y from `y0` up to `y1`, which is inside its buffer and not
    /// empty. It may submit the batch, so nothing of the draw may lie in the ring yet.
    base::Result<DrawTargets> acquire(gpu::GpuMemoryView& view, const gpu::FragmentState& state, u32 y0,
                                      u32 y1, bool samples_inbetween_picture);

    /// Call this once the draw can no longer fail.
    void mark_drawn(gpu::GpuMemoryView& view, const DrawTargets& targets, bool color_written,
                    bool depth_written);

private:
    base::Result<PassTargets> find_surfaces(const gpu::FragmentState& state);
    void choose_pictures(DrawTargets& targets, bool samples_inbetween_picture);

    SurfaceStore& store;
    Coherence& coherence;
    Inbetween& inbetween;
};

} // namespace display
