// How a texture pack's pictures get onto the GPU, and how they leave it.
#include "display/hardware/textures/pack_pictures.h"

#include "base/image/image.h"
#include "display/hardware/textures/samplers.h"
#include "display/twin_scenes.h"
#include "gpu/pack/pack.h"
#include "support/eventually.h"
#include "support/sandbox.h"

using namespace display;
using namespace gpu;

namespace {

// All four bytes are equal, so the colour reads the same in any channel order, and painted_png can
// fill the file with a single byte value.
constexpr u32 paint = 0xC8C8C8C8;

struct PackOnGpu : ValidatedVulkan {
    std::filesystem::path painted_png(u32 side) {
        const auto path = folder / fmt::format("{}.png", side);
        REQUIRE(base::write_png(path, std::vector<u8>(4 * side * side, paint & 0xFF), side, side).ok());
        return path;
    }

    // Waits until the file's picture is in memory, so that a test which follows measures only the
    // way onto the GPU and not the reading.
    static std::shared_ptr<PackEntry> read_ahead(const std::filesystem::path& path, u64 hash) {
        const auto entry = std::make_shared<PackEntry>(path, hash, false);
        REQUIRE(eventually([&] { return entry->request_pack_picture(4096) != nullptr; }));
        return entry;
    }

    TempFolder folder;
};

/// A GPU with room for four pictures of 64 by 64.
struct SmallGpu : PackOnGpu {
    SmallGpu() {
        // 64 * 64 * 4 bytes are 16384, and about 21,845 with all smaller levels. Four such
        // pictures fit into 88,000 bytes, a fifth does not.
        settings.memory_budget = 4 * 22'000;
        submissions.flush_render_passes = [] {};
        REQUIRE(submissions.set_up(settings).ok());
    }
    // This runs before the members are destroyed, so the GPU is done with the images before
    // `pictures` goes.
    ~SmallGpu() { CHECK(submissions.wait_idle_submissions().ok()); }

    void pass_batches(u32 count) {
        while (count-- > 0) {
            // Something is recorded each time so that there is a batch to submit. Trimming follows
            // the submission, and so idle time passes batch by batch.
            REQUIRE((submissions.record(Work::upload) && submissions.submit_commands()));
            pictures.trim();
        }
    }

    const LogCapture log;
    // Members are built in this order and destroyed in reverse: the device has to come before the
    // settings, submissions and pictures that use it.
    const std::shared_ptr<RendererDevice> device = open_device();
    RendererSettings settings = *renderer_settings(*device, 1, false);
    Submissions submissions{*device};
    PackPictures pictures{*device, settings, submissions};
};

} // namespace

TEST_CASE_FIXTURE(PackOnGpu, "pictures that one batch has no time for come with the next ones") {
    constexpr u32 formats = 14;
    constexpr VramBuffer target{0, 8 * formats, 8};
    // The textures lie 0x100 bytes apart, enough for 8 by 8 texels of four bytes.
    const auto texture = [](u32 format) { return VramBuffer{0x100000 + 0x100 * format, 8, 8}; };
    const auto large = painted_png(1024);

    for (const HashMode mode : {HashMode::raw, HashMode::upload}) {
        TwinScenes scenes;
        WatchedScene& scene = scenes.hardware;
        // Random contents give the textures different hashes, so each one finds its own entry in
        // the pack.
        SceneRandom(1).fill(scene.vram().subspan(texture(0).offset, 0x100 * formats));
        TexturePack pack{.hash_mode = mode};
        std::vector<u8> scratch;
        for (u32 format = 0; format < formats; ++format) {
            const GuestTexture guest{scene.vram().subspan(texture(format).offset), TextureFormat{format}, 8,
                                     8};
            const u64 hash = texture_pack_hash(mode, guest, scratch).value();
            // Each entry reads the same file but is a picture of its own, so 14 uploads of 4 MiB
            // for the largest level alone are due at once.
            pack.pictures[hash] = read_ahead(large, hash);
        }
        set_texture_pack(scene.gpu.raster.texture_cache, std::make_shared<TexturePack>(pack));

        const auto painted_after_a_batch = [&] {
            for (u32 format = 0; format < formats; ++format) {
                scene.aim_at(target);
                scene.sample(texture(format));
                scene.registers[reg::texture_format[0]] = format;
                scene.paint({8 * format, 8 * format + 8, 0, 8}, 0);
            }
            // The squares are drawn on the GPU, so they must be written back before the pixels in
            // memory can be counted.
            write_back_region(scene.gpu, scene.view, target.address(), target.size());
            return static_cast<u32>(std::ranges::count(scene.pixels(), paint));
        };
        u32 painted = painted_after_a_batch();
        // Each format paints 64 pixels. The first batch must bring at least one picture, but not
        // all 14.
        CHECK((painted >= 64 && painted < 64 * formats));
        // Thirteen more batches are enough even if each one brings just a single picture.
        for (u32 batch = 1; batch < formats; ++batch) painted = painted_after_a_batch();
        CHECK(painted == 64 * formats);
    }
}

TEST_CASE_FIXTURE(SmallGpu, "when memory is short, pictures that have long been idle make room") {
    const auto huge = read_ahead(painted_png(256), 9);
    // The first call gives nothing, so the second is made too, yet the log below must hold the
    // message only once.
    CHECK_FALSE((pictures.image_of(huge) || pictures.image_of(huge)));
    CHECK(log.messages() ==
          std::vector<std::string>{"a texture pack picture, 256x256, is more than the GPU takes"});

    std::vector<std::shared_ptr<PackEntry>> entries;
    for (u32 hash = 0; hash < 5; ++hash) {
        entries.push_back(read_ahead(painted_png(64), hash));
        CHECK((pictures.image_of(entries.back()) != nullptr) == (hash < 4));
        pass_batches(1);
    }
    pass_batches(50);
    // The fifth picture still finds no room, as the others have not been idle for long enough. The
    // next line uses picture 0 again, which makes its idle time start anew.
    CHECK_FALSE(pictures.image_of(entries[4]));
    CHECK(pictures.image_of(entries[0]));
    pass_batches(20);
    // Picture 1 has now been idle longest and gives way to picture 4. Picture 2 stays, although it
    // is nearly as old, because one place is enough.
    CHECK((pictures.image_of(entries[4]) && pictures.image_of(entries[0]) && pictures.image_of(entries[2])));
    CHECK_FALSE(pictures.image_of(entries[1]));
    pass_batches(1);
}

TEST_CASE_FIXTURE(SmallGpu,
                  "a scene with more pictures than the GPU holds does not keep the others in memory") {
    std::vector<std::shared_ptr<PackEntry>> entries;
    const auto path = painted_png(64);
    for (u32 hash = 0; hash < 12; ++hash) entries.push_back(std::make_shared<PackEntry>(path, hash, false));
    const auto shown = [&] {
        return std::ranges::count_if(entries, [&](const auto& entry) { return pictures.image_of(entry); });
    };
    // None of these entries was read ahead, so files are read while batches pass. All twelve are
    // asked for each time, and four find room.
    CHECK(eventually([&] {
        pass_batches(1);
        return shown() == 4 && log.has("the texture pack needs more than the");
    }));
    CHECK(shown() == 4);
    const auto held = [](const auto& entry) { return entry->request_pack_picture(4096) != nullptr; };
    // The eight pictures without a place on the GPU must not stay in main memory either; one at
    // most may be there at this moment.
    CHECK(std::ranges::count_if(entries, held) <= 1);

    // The next scene shows the last four.
    entries.erase(entries.begin(), entries.end() - 4);
    CHECK(eventually([&] {
        pass_batches(1);
        return shown() == 4;
    }));
}

TEST_CASE("a picture's levels are used down to the size of the texture that it replaces") {
    const TextureUnitState unit{.width = 16, .height = 8, .magnification = TextureFilter::linear};
    const SamplerKey larger = pack_sampler_key(unit, {.width = 128, .height = 40, .levels = 8});
    // Level 2 is 32 by 10 and still covers 16 by 8. Level 3 would be 16 by 5, which is too low, so
    // the height sets the limit here.
    CHECK((larger.max_lod == 2 && larger.bias == -128 && larger.mip_filter == TextureFilter::linear));
    const SamplerKey smaller = pack_sampler_key(unit, {.width = 8, .height = 8, .levels = 4});
    // A picture narrower than the texture has no level to spare, so only level 0 is used, without
    // a bias.
    CHECK((smaller.max_lod == 0 && smaller.bias == 0 && smaller.minification == TextureFilter::linear));
}
