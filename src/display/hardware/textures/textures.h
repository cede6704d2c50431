// Gives each texture unit of a draw an image and a sampler. A texture is uploaded from the texels that the
// software decoder made, replaced by a texture pack's picture, or copied out of the surface that it was drawn
// into. Emulation thread.
#pragma once

#include <unordered_map>

#include "display/hardware/textures/drawn_textures.h"
#include "display/hardware/textures/pack_pictures.h"
#include "display/hardware/textures/samplers.h"

namespace display {

using TextureViews = std::array<VkImageView, gpu::texture_unit_count>;

/// All in the general layout, with guest row 0 as image row 0. A unit that is off has a blank image. Samplers
/// know no border: such a unit is clamped to its edge.
struct BoundTextures {
    TextureViews views{};
    TextureViews inbetween_views{};
    std::array<VkSampler, gpu::texture_unit_count> samplers{};
    /// A bit for each unit that is on.
    u32 mask = 0;
};

class Textures {
public:
    Textures(const Device& on, const RendererSettings& settings, Submissions& recorder, DrawnTextures& copies)
        : device(on), submissions(recorder), drawn(copies), samplers(on, settings),
          pack(on, settings, recorder) {}
    /// Must be called before anything else.
    base::Result<void> set_up();

    /// Call this before a draw. When there are too many samplers it submits the batch, waits for the GPU and
    /// starts again.
    base::Result<void> make_room();

    /// Binds for the normal picture, the one in between, or both. May end the open render pass, but never
    /// submits the batch.
    base::Result<BoundTextures> bind(const gpu::TextureUnits& units, const gpu::SurfaceBindings& surfaces,
                                     bool normal, bool inbetween);

    /// Frees the images that no draw can name any longer, or has named for long.
    void trim();

private:
    struct GuestTexture {
        /// Once they are gone, no draw can name the image again, and other texels may have their address.
        gpu::Texels::weak_type texels;
        ImageRecord image;
        u64 last_used = 0;
    };
    struct SampledImage {
        VkImageView view = VK_NULL_HANDLE;
        SamplerKey sampler;
    };

    base::Result<void> create_blank_sampler();
    base::Result<SampledImage> upload_texture(const gpu::TextureUnitState& unit);
    base::Result<const ImageRecord*> guest_image(const gpu::TextureUnitState& unit);
    base::Result<VkImageView> surface_view(size_t index, const gpu::TextureUnitState& unit, bool inbetween);

    const Device& device;
    Submissions& submissions;
    DrawnTextures& drawn;
    Samplers samplers;
    PackPictures pack;
    ImageRecord blank_texture;
    VkSampler blank_sampler = VK_NULL_HANDLE;
    std::unordered_map<const void*, GuestTexture> guest_textures; ///< by the address of their texels
};

} // namespace display
