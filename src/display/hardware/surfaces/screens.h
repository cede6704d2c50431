// Shows display buffers that were made on the GPU. Each transfer into one also turns it upright. The
// presenter samples that image where it shares the device; otherwise the same batch copies it to the
// processor.
#pragma once

#include "display/hardware/batch/utility_pipelines.h"
#include "display/hardware/surfaces/coherence.h"

namespace display {

class Screens {
public:
    Screens(const Device& on, const RendererSettings& chosen, Submissions& recorder,
            SurfaceStore& surface_store, Coherence& rules, UtilityPipelines& shaders)
        : device(on), settings(chosen), submissions(recorder), store(surface_store), coherence(rules),
          utilities(shaders) {}

    /// Has the open batch make the surface's picture ready to be shown, and with `inbetween` its second one.
    base::Result<void> download_surface(Surface& surface, bool inbetween);

    /// None unless the picture that was made ready is what the framebuffer holds now.
    std::optional<gpu::ScreenLocation> find_screen_surface(const gpu::FramebufferBytes& framebuffer);

    /// The picture for a presenter on the same device.
    base::Result<std::optional<gpu::RendererImage>> flush_for_screen(const gpu::ScreenLocation& location,
                                                                     bool inbetween);

    /// The picture for any other presenter, if it is one of the surface's two newest; else null.
    base::Result<gpu::CpuPicture> show_screen(const gpu::ScreenLocation& location);

    /// The picture's pixels, copied now if they were not copied before.
    base::Result<gpu::CpuPicture> read_back_screen(const gpu::ScreenLocation& location, bool inbetween);

private:
    Surface* surface_at(const gpu::ScreenLocation& location);
    const UprightImage* upright_at(const gpu::ScreenLocation& location, bool inbetween);
    base::Result<void> copy_to_upright_image(const Picture& picture, UprightImage& upright);
    base::Result<void> start_readback(const UprightImage& upright, Readback& readback);
    base::Result<gpu::CpuPicture> collect_screen_readback(const Readback& readback,
                                                          const gpu::ScreenLocation& location);

    const Device& device;
    const RendererSettings& settings;
    Submissions& submissions;
    SurfaceStore& store;
    Coherence& coherence;
    UtilityPipelines& utilities;
    Readback capture; ///< for `read_back_screen`
};

} // namespace display
