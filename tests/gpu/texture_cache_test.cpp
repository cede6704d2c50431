/*
 * Checks when the texture cache decodes a texture again, what it drops when full, and which levels
 * a texture unit offers. Each case gets its own scene with a fresh cache and acquires textures
 * through it. Texels are compared as handles, so equality means that the same decoded copy came
 * back. Changes in memory are looked for once per epoch, so a case has to call
 * advance_texture_epoch between a write and the acquire that should show it.
 */
#include <doctest/doctest.h>

#include "support/raster_scene.h"

using namespace memory;
using namespace gpu;

namespace {

constexpr u32 texture_address = vram_virtual_base + RasterScene::texture_offset(0);

struct CacheScene : RasterScene {
    CacheScene() : RasterScene(16, 16) {}

    Texels acquire(u32 address = texture_address, u32 side = 16) {
        return acquire_texture(cache, view, {TextureFormat::Rgba8, address, side, side, 1}).texels;
    }

    // Initialised after the base class, so the scene's gpu already exists when this refers into
    // it.
    TextureCache& cache = gpu.raster.texture_cache;
};

} // namespace

TEST_CASE_FIXTURE(CacheScene, "an unchanged texture is decoded once") {
    const Texels first = acquire();
    // Only the middle round writes, and it writes the zero that is already there.
    for (int list = 0; list < 3; ++list) {
        advance_texture_epoch(cache);
        // Writing the same value trips the page watch, and the comparison settles it.
        if (list == 1) bus_write32(memory, texture_address, 0);
        CHECK(acquire() == first);
    }
    // Nothing but the watch is asked: a change behind its back goes unseen.
    vram()[texture_offset(0)] = 1;
    advance_texture_epoch(cache);
    CHECK(acquire() == first);
}

TEST_CASE_FIXTURE(CacheScene, "what the processor writes shows from the next command list on") {
    const Texels old = acquire();
    // A tile of 8 by 8 texels takes 256 bytes, so this is the first texel of the second tile,
    // index 8 in the decoded top row. Decoding turns the four bytes round.
    bus_write32(memory, texture_address + 256, 0x11223344);
    CHECK(acquire() == old);
    advance_texture_epoch(cache);
    CHECK(acquire()->at(8) == 0x44332211);
    // The change was decoded into a new copy, so holders of the old one keep what they had.
    CHECK(old->at(8) == 0);
}

TEST_CASE_FIXTURE(CacheScene, "a texture outside VRAM and the linear heap is compared in every list") {
    constexpr u32 address = 0x08000000;
    memory.map_physical(address, fcram_base, page_size, permission::read_write, MemoryState::Private);
    // The first round fills the cache, and the second must notice the new value. Alpha is the
    // lowest byte in memory and the highest once decoded.
    for (const u8 alpha : {1, 2}) {
        bus_write8(memory, address, alpha);
        advance_texture_epoch(cache);
        CHECK((acquire(address)->at(0) >> 24) == alpha);
    }
}

TEST_CASE_FIXTURE(CacheScene, "a full cache lets go of what was not used for longest, and of no more") {
    const u32 unused = texture_address + 0x1000, next = texture_address + 0x2000;
    const Texels used = acquire();
    acquire(unused, 8);
    advance_texture_epoch(cache);
    CHECK(acquire() == used);

    const u64 before = cache.total_texels;
    // Pretends that the cache is full. The new texture needs 64 texels, exactly what dropping the
    // unused one frees, so the total must come out unchanged; a lower one would mean that more was
    // let go.
    cache.total_texels = 0x4000000;
    const Texels newest = acquire(next, 8);
    CHECK(cache.total_texels == 0x4000000);
    CHECK(cache.entries.size() == 2);
    CHECK(acquire() == used);
    CHECK(acquire(next, 8) == newest);

    // The same goes for ever new tiny ones.
    cache.total_texels = before;
    // These take one texel each, so their number is what fills the cache: 65,536 new ones on top
    // of two leave 65,536 entries.
    for (u32 k = 0; k < 0x10000; ++k) acquire(vram_virtual_base + 8 * k, 1);
    CHECK(cache.entries.size() == 0x10000);
}

TEST_CASE_FIXTURE(CacheScene,
                  "a unit's levels are whole tiles, and a unit without a texture is transparent") {
    const auto unit = [&](u32 size, u32 address) {
        registers[reg::texture_config] = 2;
        registers[reg::texture_unit[1] + 1] = size;
        registers[reg::texture_unit[1] + 3] = 0x05080000;
        registers[reg::texture_unit[1] + 4] = address / 8;
        return texture_unit_states(registers, view, cache, {})[1];
    };
    // The levels are 64 by 32, 32 by 16 and 16 by 8. The next would be 8 by 4, less than a tile,
    // so the chain ends at index 2. Likewise 12 by 12 has no second level, as half of it is 6.
    const TextureUnitState chain = unit(64 << 16 | 32, vram_base);
    CHECK(chain.levels == 3);
    CHECK(chain.smallest_level == 2);
    CHECK(unit(12 << 16 | 12, vram_base).levels == 1);
    // A side of zero or a null address leaves the unit enabled, with a single zero texel to
    // sample.
    for (const TextureUnitState& blank : {unit(64 << 16, vram_base), unit(64 << 16 | 32, 0)}) {
        CHECK(blank.enabled);
        CHECK(*blank.texels == base::FrameVector<u32>{0});
    }
}
