// The render passes. Draws on the same targets share one, which stays open until other work is recorded.
// Draws for the picture between two frames wait in a queue until then, and get passes of their own.
#pragma once

#include "display/hardware/batch/submissions.h"
#include "display/hardware/surfaces/surface.h"

namespace display {

struct PassTargets {
    Surface* color = nullptr;
    Surface* depth = nullptr; ///< null when the draw uses none

    bool operator==(const PassTargets&) const = default;
};

class Passes {
public:
    Passes(const Device& on, Submissions& recorder);

    /// Draws may be recorded into `Submissions::commands()` from now on until any other work is.
    base::Result<void> open(PassTargets targets);

    /// `replay` is called with the ticket inside a pass on the targets' in-between pictures, in this batch.
    base::Result<void> queue_inbetween(PassTargets targets, u32 ticket);
    std::function<void(u32 ticket)> replay;

    /// Sets guest rows of one of the surface's images to a value.
    base::Result<void> clear_surface_rect(const Surface& surface, const ImageRecord& image, SurfaceRows rows,
                                          const VkClearValue& value);

    /// Afterwards no pass is open and no draw waits.
    void flush_render_passes();

private:
    struct QueuedDraw {
        PassTargets targets;
        u32 ticket = 0;
    };

    void begin_rendering(const ImageRecord* color, const ImageRecord* depth);
    void begin_rendering(PassTargets targets, Picture Surface::*picture);
    void end_rendering();

    const Device& device;
    Submissions& submissions;
    PassTargets rendering; ///< no color surface while none is open
    std::vector<QueuedDraw> queue;
};

} // namespace display
