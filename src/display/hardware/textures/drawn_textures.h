// Textures that the GPU drew itself. They are sampled from a copy of the surface's rows, which keeps their
// resolution and spares the way through guest memory. A copy lasts until its surface is written again.
#pragma once

#include <map>

#include "display/hardware/batch/utility_pipelines.h"
#include "display/hardware/surfaces/coherence.h"
#include "gpu/fragment/texture_unit.h"

namespace display {

/// The decoded texture, for rows that the surface lacks.
struct TextureRest {
    gpu::Texels texels;
    const ImageRecord* image = nullptr;
};

class DrawnTextures {
public:
    DrawnTextures(const Device& on, const RendererSettings& chosen, Submissions& recorder,
                  SurfaceStore& surface_store, Coherence& rules, UtilityPipelines& shaders)
        : device(on), settings(chosen), submissions(recorder), store(surface_store), coherence(rules),
          utilities(shaders) {}

    /// Before each draw: finds the surfaces that hold its textures. For all other texture bytes guest memory
    /// is brought up to date.
    gpu::SurfaceBindings bind_texture_surfaces(gpu::GpuMemoryView& view, const gpu::Registers& registers);

    /// Whether one of those surfaces has a picture in between.
    bool textures_from_marked_surfaces() const;

    /// The copy for a unit that was bound to a surface.
    base::Result<VkImageView> copy_for_unit(size_t unit, bool inbetween, const TextureRest& rest);

    void trim();

private:
    struct BoundSurface {
        SurfacePart part;
        SurfaceLayout texture;
    };
    struct Copy {
        ImageRecord image;
        u64 version = 0; ///< of the picture that it was made from
        u32 rows_held = 0;
        gpu::Texels rest; ///< what the rows past those were made from
        u64 last_used = 0;
    };
    /// Address, width, height, format, and whether it is the picture in between.
    using CopyKey = std::tuple<u32, u32, u32, gpu::ColorFormat, bool>;

    base::Result<BoundSurface> find_surface(gpu::GpuMemoryView& view, const gpu::TextureKey& key);
    base::Result<void> copy_color(const SurfacePart& part, const Picture& picture, const ImageRecord& copy);
    base::Result<void> copy_depth(const SurfacePart& part, const Picture& picture, const ImageRecord& copy);

    const Device& device;
    const RendererSettings& settings;
    Submissions& submissions;
    SurfaceStore& store;
    Coherence& coherence;
    UtilityPipelines& utilities;

    std::array<BoundSurface, gpu::texture_unit_count> bound; ///< for the draw under way
    std::map<CopyKey, Copy> copies;
    u64 copy_bytes = 0;
    BufferRecord depth_scratch;
};

} // namespace display
