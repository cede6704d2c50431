/*
 * Turns the state of a texture unit into a small key and keeps one Vulkan sampler for each
 * distinct key. There is one way to make a key for the title's own texels and another for a pack's
 * picture; create_sampler serves both. Samplers pile up until the owner sees full() and calls
 * clear(), after which handles given out earlier must not be used.
 */
#include "display/hardware/textures/samplers.h"

#include <algorithm>
#include <bit>

namespace display {

namespace {

using gpu::TextureFilter;

// Gives each field its own bits, so that different keys give different numbers; the wrap modes and
// the first two filters have four bits each and must stay below 16. The bias is cast to u16 first,
// or the sign of a negative one would spread over all the fields above it.
u64 packed(const SamplerKey& key) {
    const auto field = [](auto value, unsigned low) { return u64{static_cast<u8>(value)} << low; };
    return static_cast<u16>(key.bias) | field(key.min_lod, 16) | field(key.max_lod, 24) |
           field(key.wrap_s, 32) | field(key.wrap_t, 36) | field(key.magnification, 40) |
           field(key.minification, 44) | field(key.mip_filter, 48);
}

VkFilter filter_of(TextureFilter filter) {
    return filter == TextureFilter::linear ? VK_FILTER_LINEAR : VK_FILTER_NEAREST;
}

VkSamplerAddressMode address_mode(gpu::WrapMode wrap) {
    switch (wrap) {
    case gpu::WrapMode::repeat: return VK_SAMPLER_ADDRESS_MODE_REPEAT;
    case gpu::WrapMode::mirrored_repeat: return VK_SAMPLER_ADDRESS_MODE_MIRRORED_REPEAT;
    default: return VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_EDGE;
    }
}

} // namespace

SamplerKey sampler_key(const gpu::TextureUnitState& unit) {
    // Without levels to choose from, a texture is always sampled as if it were magnified.
    if (unit.levels == 1)
        return {.wrap_s = unit.wrap_s,
                .wrap_t = unit.wrap_t,
                .magnification = unit.magnification,
                .minification = unit.magnification};
    // The values go by position, so they must follow the order of the fields in SamplerKey.
    return {unit.smallest_level, unit.max_level,     unit.bias,         unit.wrap_s,
            unit.wrap_t,         unit.magnification, unit.minification, unit.mip_filter};
}

SamplerKey pack_sampler_key(const gpu::TextureUnitState& unit, const ImageShape& picture) {
    constexpr i16 half_a_level_sharper = -128;
    // The smaller ratio counts, rounded down, and a picture smaller than the texture counts as 1.
    const u32 enlargement = std::max(std::min(picture.width / unit.width, picture.height / unit.height), 1u);
    // For a 64x64 texture and a 512x512 picture the ratio is 8, whose bit width is 4, so level 3
    // is the last one used: 512 >> 3 is 64. If the picture has only three levels, it is level 2.
    // The picture must have at least one level.
    const u32 level = std::min<u32>(std::bit_width(enlargement), picture.levels) - 1;
    return {.max_lod = static_cast<u8>(level),
            .bias = level > 0 ? half_a_level_sharper : i16{0},
            .wrap_s = unit.wrap_s,
            .wrap_t = unit.wrap_t,
            .magnification = unit.magnification,
            .minification = unit.magnification,
            .mip_filter = level > 0 ? unit.magnification : TextureFilter::nearest};
}

base::Result<VkSampler> Samplers::create_sampler(SamplerKey key) {
    if (const auto known = samplers.find(packed(key)); known != samplers.end()) return *known->second;

    // The bias becomes a fraction of a level, so -128 gives -0.5, and is then held within the
    // limit from the settings.
    const VkSamplerCreateInfo info{
        .sType = VK_STRUCTURE_TYPE_SAMPLER_CREATE_INFO,
        .magFilter = filter_of(key.magnification),
        .minFilter = filter_of(key.minification),
        .mipmapMode = key.mip_filter == TextureFilter::linear ? VK_SAMPLER_MIPMAP_MODE_LINEAR
                                                              : VK_SAMPLER_MIPMAP_MODE_NEAREST,
        .addressModeU = address_mode(key.wrap_s),
        .addressModeV = address_mode(key.wrap_t),
        .addressModeW = VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_EDGE,
        .mipLodBias = std::clamp(key.bias / 256.f, -settings.max_lod_bias, settings.max_lod_bias),
        .minLod = static_cast<f32>(key.min_lod),
        .maxLod = static_cast<f32>(key.max_lod)};
    Owned<VkSampler> sampler;
    TRY(hw_step("create a sampler", sampler.create(device, info)));
    return *samplers.emplace(packed(key), std::move(sampler)).first->second;
}

/// Leaves some samplers to others on the same device.
bool Samplers::full() const {
    // Counts one new sampler for each unit, the most that a draw can add. If the device allows
    // 4000, the samplers here may reach 3000.
    return samplers.size() + gpu::texture_unit_count >
           device.properties.limits.maxSamplerAllocationCount / 4 * 3;
}

} // namespace display
