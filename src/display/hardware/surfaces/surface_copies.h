// Carries rows between the processor and a surface's image, and changes their scale on the way. `Coherence`
// decides when that is due.
#pragma once

#include "display/hardware/batch/submissions.h"
#include "display/hardware/surfaces/surface_pixels.h"

namespace display {

class SurfaceCopies {
public:
    SurfaceCopies(const Device& on, const RendererSettings& chosen, Submissions& recorder)
        : device(on), settings(chosen), submissions(recorder) {}

    base::Result<void> upload(Surface& surface, SurfaceRows rows, std::span<const u8> guest);

    /// Has the open batch copy the surface's written rows, so that a later `download` of the same picture
    /// needs no new work of the GPU's.
    base::Result<void> prepare_download(Surface& surface, Work work);

    /// Whether `download` would give the written rows at once.
    bool has_arrived(const Surface& surface) const;

    /// Waits for the surface's written rows. They last until its next download.
    base::Result<ImagePixels> download(Surface& surface);

private:
    PixelPlanes planes_of(const Surface& surface, SurfaceRows rows) const;

    const Device& device;
    const RendererSettings& settings;
    Submissions& submissions;
};

/// Stretches or shrinks the rows without blending, over the images' whole width.
void record_blit(const Device& device, VkCommandBuffer commands, ImageRows from, ImageRows to);

struct PlaneCopies {
    u32 count = 0;
    std::array<VkBufferImageCopy, 2> regions;
};

/// Describes the copies between an image, from its row `top` on, and planes at `offset` of a buffer.
PlaneCopies plane_copies(const PixelPlanes& planes, u32 top, u64 offset);

/// Replaces a buffer that is too small.
base::Result<void> make_room_for_readback(Submissions& submissions, Readback& readback, u64 size);

/// Waits until the copy has arrived, and gives its bytes.
base::Result<std::span<const u8>> await_readback(const Device& device, Submissions& submissions,
                                                 const Readback& readback);

} // namespace display
