/*
 * Turns the registers of the texture units into the states that a draw samples from.
 * `texture_unit_states` builds one state per unit: `unit_texture_key` says where the texture lies,
 * the cache supplies its texels unless a renderer's surface holds all of it, and the sampling
 * settings come from the same registers. Each state shares ownership of its texels, so it stays
 * usable after the cache removes the entry.
 */
#include "gpu/fragment/texture_unit.h"

#include <algorithm>
#include <bit>

#include "gpu/formats/tiling.h"
#include "gpu/fragment/output_merger.h"
#include "gpu/log.h"
#include "gpu/memory_view.h"
#include "gpu/registers.h"

namespace gpu {

namespace {

/// The registers of a texture unit, counted from its first. The format's register lies elsewhere.
enum UnitRegister : u32 { border, size, parameters, detail, address };

const u32* unit_registers(const Registers& registers, size_t unit) {
    return &registers[reg::texture_unit[unit]];
}

bool is_enabled(const Registers& registers, size_t unit) {
    return bit(registers[reg::texture_config], static_cast<unsigned>(unit));
}

/// The smallest level still consists of whole tiles.
u32 level_count(u32 width, u32 height, u32 max_level) {
    // The lowest bit set in either size limits the halvings: 64x32 can be halved five times before
    // a side turns odd, less the halvings that would go below a tile. Sizes that are not whole
    // tiles give a negative count, which is raised to 0, so there is always at least one level.
    const int halvings = std::countr_zero(width | height) - std::countr_zero(tile_size);
    return std::min(max_level, static_cast<u32>(std::max(halvings, 0))) + 1;
}

WrapMode wrap_mode(u32 code) {
    // The remainder alone would make code 7 `mirrored_repeat`, so it is singled out. Codes 4, 5
    // and 6 act like 0, 1 and 2.
    return code == 7 ? WrapMode::repeat : static_cast<WrapMode>(code % 4);
}

// For a unit that is on but has no size or no address: sampling still finds one texel, of value 0.
// All such units share one allocation.
TextureUnitState blank_unit() {
    static const Texels transparent_black = std::make_shared<const base::FrameVector<u32>>(1, 0);
    return {.enabled = true,
            .texels = transparent_black,
            .width = 1,
            .height = 1,
            .levels = 1,
            .wrap_s = WrapMode::repeat,
            .wrap_t = WrapMode::repeat};
}

TextureUnitState sampled_unit(const u32* words, const TextureKey& key, const CachedTexture& texture) {
    const auto filter = [&](u32 index) { return static_cast<TextureFilter>(bit(words[parameters], index)); };
    // The register's four bits can name a level up to 15, more than the texture may have, so
    // `smallest_level` is capped at this. The bias is a signed 13-bit number, which spans -16 to
    // just under 16 levels.
    const u32 max_level = key.levels - 1;
    return {.enabled = true,
            .border = unpack_color_register(words[border]),
            .texels = texture.texels,
            .replacement = texture.replacement,
            .width = key.width,
            .height = key.height,
            .levels = key.levels,
            .bias = static_cast<i16>(sign_extend(words[detail], 13)),
            .smallest_level = static_cast<u8>(std::min(bits(words[detail], 24, 4), max_level)),
            .max_level = static_cast<u8>(max_level),
            .magnification = filter(1),
            .minification = filter(2),
            .mip_filter = filter(24),
            .wrap_s = wrap_mode(bits(words[parameters], 12, 3)),
            .wrap_t = wrap_mode(bits(words[parameters], 8, 3))};
}

TextureUnitState unit_state(const Registers& registers, GpuMemoryView& view, TextureCache& cache, size_t unit,
                            SurfaceBinding binding) {
    static const CachedTexture no_texels{.texels = std::make_shared<const base::FrameVector<u32>>()};
    auto key = unit_texture_key(registers, unit, view.linear_heap_base);
    if (!key) return is_enabled(registers, unit) ? blank_unit() : TextureUnitState{};

    const u32* words = unit_registers(registers, unit);
    if (raster_log.enabled(base::LogLevel::trace))
        raster_log.trace("texture unit {}: 0x{:08X} -> 0x{:08X}, {}x{} {}", unit,
                         buffer_address(words[address]), key->address, key->width, key->height,
                         texture_format_name(key->format));
    if (binding == SurfaceBinding::none) return sampled_unit(words, *key, acquire_texture(cache, view, *key));

    // With a surface bound, only the first level is used. The level count is part of the key, so a
    // partly bound texture has a cache entry apart from that of the same texture with more levels.
    key->levels = 1;
    if (binding == SurfaceBinding::whole) return sampled_unit(words, *key, no_texels);

    // These texels only serve for rows that the surface lacks, so the surface need not be written back first.
    GpuMemoryView unannounced{view.memory, view.linear_heap_base};
    return sampled_unit(words, *key, acquire_texture(cache, unannounced, *key));
}

} // namespace

std::optional<TextureKey> unit_texture_key(const Registers& registers, size_t unit, u32 linear_heap_base) {
    const u32* words = unit_registers(registers, unit);
    const u32 width = bits(words[size], 16, 11), height = bits(words[size], 0, 11);
    const u32 physical = buffer_address(words[address]);
    if (!is_enabled(registers, unit) || width == 0 || height == 0 || physical == 0) return std::nullopt;
    return TextureKey{.format = static_cast<TextureFormat>(registers[reg::texture_format[unit]]),
                      .address = memory::to_virtual_address(physical, linear_heap_base),
                      .width = width,
                      .height = height,
                      .levels = level_count(width, height, bits(words[detail], 16, 4))};
}

TextureUnits texture_unit_states(const Registers& registers, GpuMemoryView& view, TextureCache& cache,
                                 const SurfaceBindings& surfaces, u32 read_units) {
    const auto state = [&](u32 unit) {
        return bit(read_units, unit) ? unit_state(registers, view, cache, unit, surfaces[unit])
                                     : TextureUnitState{};
    };
    // Braces evaluate the calls from left to right, and each state has copied its shared pointers
    // before the next call can remove the entry from the cache.
    return {state(0), state(1), state(2)};
}

} // namespace gpu
