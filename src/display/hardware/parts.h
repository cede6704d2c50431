// What the hardware renderer is made of, each part using only those before it. The draw path (draw/) and the
// operations on whole buffers (fills.h, transfers.h) work with them, on the emulation thread.
//
//   batch/      work on its way to the GPU, and the memory for it    textures/   what a draw samples
//   surfaces/   the GPU's copies of guest buffers                    pipelines/  what a draw runs
//
// The steps of a draw: `drawn_textures.bind_texture_surfaces`, `targets.acquire`, `textures.bind`, its blocks
// and vertices into `submissions.ring()`, `passes.open`, `targets.mark_drawn`, its commands, and
// `passes.queue_inbetween`. Nothing after `acquire` submits the batch.
#pragma once

#include "display/hardware/surfaces/screens.h"
#include "display/hardware/surfaces/targets.h"
#include "display/hardware/textures/textures.h"

namespace display {

struct RendererParts {
    RendererParts(std::shared_ptr<RendererDevice> shared, const RendererSettings& chosen)
        : owner(std::move(shared)), settings(chosen) {}
    RendererParts(const RendererParts&) = delete;

    const std::shared_ptr<RendererDevice> owner;
    const RendererDevice& device = *owner;
    const RendererSettings settings;

    Submissions submissions{device};
    Passes passes{device, submissions};
    UtilityPipelines utilities{device, submissions};

    SurfaceStore surfaces{settings, submissions};
    SurfaceCopies copies{device, settings, submissions};
    Coherence coherence{surfaces, copies};
    Inbetween inbetween{device, submissions, surfaces};

    Targets targets{surfaces, coherence, inbetween};
    DrawnTextures drawn_textures{device, settings, submissions, surfaces, coherence, utilities};
    Textures textures{device, settings, submissions, drawn_textures};
    Screens screens{device, settings, submissions, surfaces, coherence, utilities};
};

} // namespace display
