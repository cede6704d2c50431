// One sampler for each way in which a title samples textures. They are kept until the GPU takes no more.
#pragma once

#include <unordered_map>

#include "display/hardware/batch/images.h"
#include "display/hardware/settings.h"
#include "display/vulkan/owned.h"
#include "gpu/fragment/texture_unit.h"

namespace display {

struct SamplerKey {
    u8 min_lod = 0, max_lod = 0;
    i16 bias = 0; ///< in 1/256 of a level
    gpu::WrapMode wrap_s{}, wrap_t{};
    gpu::TextureFilter magnification{}, minification{}, mip_filter{};
};

/// The key for the unit's own texels.
SamplerKey sampler_key(const gpu::TextureUnitState& unit);

/// The key for a texture pack's picture in their place, whose levels are used down to the size of the
/// texture.
SamplerKey pack_sampler_key(const gpu::TextureUnitState& unit, const ImageShape& picture);

class Samplers {
public:
    Samplers(const Device& on, const RendererSettings& chosen) : device(on), settings(chosen) {}

    base::Result<VkSampler> create_sampler(SamplerKey key);

    /// Whether another draw may need more than the GPU takes.
    bool full() const;
    /// The GPU must be done with them.
    void clear() { samplers.clear(); }

private:
    const Device& device;
    const RendererSettings& settings;
    std::unordered_map<u64, Owned<VkSampler>> samplers;
};

} // namespace display
