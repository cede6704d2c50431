// What the hardware renderer asks of the GPU, and what becomes of it when the GPU or the title misbehaves.
#include "display/hardware/batch/images.h"
#include "display/hardware/draw/vertex_arrays.h"
#include "display/twin_scenes.h"
#include "gpu/transfer/copies.h"
#include "support/sandbox.h"

using namespace gpu;

namespace {

constexpr u32 red = 0xFF0000FF, green = 0xFF00FF00;
// At 4 bytes a pixel `frame` takes 0x400 bytes, far from `shown`, so drawing and transferring
// never touch the same memory.
constexpr VramBuffer frame{0, 16, 16}, shown{0x10000, 16, 16, 1, false};

/// Stands between the renderer and its device, counts, and lies where a test wants it to.
struct Spy {
    // Static, because the entries of the table are plain function pointers: the lambdas below
    // cannot capture the fixture and have to find the real functions and the counts here.
    static inline VolkDeviceTable real;
    // `images` and `allocations` go down again and so tell how many are alive, while the other
    // counts only grow. `lost` and `slow` are switches for the tests to set.
    static inline struct Tally {
        int submits, waits, uploads, images, allocations;
        bool lost, slow;
    } tally;

    Spy() {
        // The table must be copied before its entries are replaced, or the lambdas would call
        // themselves.
        real = device->vk;
        tally = {};
        VolkDeviceTable& vk = device->vk;
        vk.vkQueueSubmit = [](auto... args) {
            // Once lost, a submission is neither counted nor passed on, so the real device stays
            // healthy and can be torn down as usual.
            return tally.lost ? VK_ERROR_DEVICE_LOST : (++tally.submits, real.vkQueueSubmit(args...));
        };
        vk.vkGetFenceStatus = [](auto... args) {
            // Makes a poll say that the GPU is not done, whatever the truth. `vkWaitForFences`
            // still reaches the real device, so waiting does end.
            return tally.slow ? VK_NOT_READY : real.vkGetFenceStatus(args...);
        };
        vk.vkWaitForFences = [](auto... args) { return ++tally.waits, real.vkWaitForFences(args...); };
        vk.vkCmdCopyBufferToImage = [](auto... args) {
            ++tally.uploads, real.vkCmdCopyBufferToImage(args...);
        };
        vk.vkCreateImage = [](auto... args) { return ++tally.images, real.vkCreateImage(args...); };
        vk.vkDestroyImage = [](auto... args) { --tally.images, real.vkDestroyImage(args...); };
        vk.vkAllocateMemory = [](auto... args) {
            return ++tally.allocations, real.vkAllocateMemory(args...);
        };
        vk.vkFreeMemory = [](auto... args) { --tally.allocations, real.vkFreeMemory(args...); };
    }

    ValidatedVulkan vulkan;
    ScopedVariable generic{"MORVEK_GENERIC_SHADERS", "1"}, at_once{"MORVEK_WAIT_FOR_SHADERS", "1"};
    std::shared_ptr<display::RendererDevice> device = vulkan.open_device();
};

/// What a title does in each frame of a scene: it clears its buffers, draws into them or their first half,
/// with and without depth, and shows the result. Sometimes a picture of its own is drawn first, and lies on
/// what follows.
struct TitleScene {
    // Every choice is made here, so a seed always gives the same scene and its frames repeat it.
    // The members are initialized in the order of their declaration, and moving one would change
    // what each seed stands for.
    explicit TitleScene(SceneRandom& random)
        : target(any_target(random, 0)), picture(any_target(random, 0x20000)),
          depth_offset(random.pick({0x40000u, 0x48000u})), has_picture(random.one_in(2)),
          shares_depth(random.one_in(2)), draws(random.word()), halves(random.one_in(2) ? random.word() : 0) {
    }

    static VramBuffer any_target(SceneRandom& random, u32 from) {
        // A value listed twice is meant to come up more often. The largest buffer has 32 * 64 * 4
        // = 0x2000 bytes and starts at most 0x4000 above `from`, so `target` and `picture` never
        // overlap. The braces also fix the order in which the choices are drawn.
        return {from + random.pick({0u, 0u, 0x4000u}), random.pick({16u, 16u, 32u}),
                random.pick({16u, 32u, 64u}), random.pick({0u, 0u, 0u, 2u})};
    }

    void draw_into(WatchedScene& scene, const VramBuffer& buffer, u32 depth, u32 color) const {
        scene.fill(buffer.offset, buffer.size(), color, 4);
        scene.fill(depth, 4 * buffer.width * buffer.height, 0xFFFFFF, 4);
        for (u32 draw = 0; draw < 6; ++draw) {
            VramBuffer part = buffer;
            // The last draw always covers the whole height, so a frame that began in halves still
            // ends on the full buffer.
            if (draw < 5 && bit(halves, draw)) part.height /= 2;
            scene.aim_at(part);
            // The register takes the physical address in units of 8 bytes.
            scene.registers[reg::depth_buffer_address] = (memory::vram_base + depth) / 8;
            if (draw == 5 || bit(draws, draw)) scene.registers[reg::depth_color_mask] |= 0x1041;
            // Compares addresses, not contents, so the buffer must be passed as the member itself.
            // This keeps the picture from being sampled while it is being drawn.
            if (has_picture && &buffer == &target && draw == 3) scene.sample(picture);
            // Each strip is three wide and starts one further right, so it overlaps its neighbours
            // and the order of the draws shows in the result. The product may wrap around, which
            // just gives another colour.
            scene.paint({draw, draw + 3, 0, part.height}, color * (draw + 3));
        }
    }

    void play_frame(WatchedScene& scene, u32 color) const {
        // The picture comes first, since the target samples it. With `shares_depth` both use the
        // same depth memory, which the second call clears again for its own size.
        if (has_picture) draw_into(scene, picture, shares_depth ? depth_offset : 0x60000, color);
        draw_into(scene, target, depth_offset, color);
        scene.transfer(target, screen());
    }

    // As large as the target, so the transfer scales nothing. 0x80000 lies above all the colour
    // and depth buffers of the scene.
    VramBuffer screen() const { return {0x80000, target.width, target.height, 1, false}; }

    VramBuffer target, picture;
    u32 depth_offset;
    bool has_picture, shares_depth;
    u32 draws;  ///< a bit for each draw that uses depth
    u32 halves; ///< a bit for each draw that covers only one half
};

// The least that a title does in a frame: two clears, three draws with depth in columns side by
// side, and one transfer. It rewrites all of `frame` and `shown`, so nothing depends on the frame
// before.
void plain_frame(WatchedScene& scene, u32 color) {
    scene.fill(frame.offset, frame.size(), 0x102030FF, 4);
    scene.fill(RasterScene::depth_offset, frame.size(), 0xFFFFFF, 4);
    for (u32 x = 0; x < 3; ++x) {
        scene.aim_at(frame);
        scene.registers[reg::depth_color_mask] |= 0x1041;
        scene.paint({x, x + 1, 0, 16}, color);
    }
    scene.transfer(frame, shown);
}

} // namespace

TEST_CASE_FIXTURE(Spy, "the description names the scale in use and what differs from the usual") {
    const auto described = [&](u32 scale, bool shared) {
        const auto created = display::create_hardware_renderer({scale, shared ? device : nullptr});
        // Cuts the name of the GPU off the front, which differs from machine to machine.
        return created->description.substr(device->name().size());
    };
    CHECK(described(0, false) == " at 1x");
    // The scale is kept between 1 and 8: 0 becomes 1, and 12 becomes 8.
    CHECK(described(12, true) == " at 8x, shown straight from the GPU,");

    // An image limit of 4096 brings the scale of 8 down to 4, while the scale of 2 further down
    // still fits.
    device->properties.limits.maxImageDimension2D = 4096;
    device->properties.deviceType = VK_PHYSICAL_DEVICE_TYPE_INTEGRATED_GPU;
    CHECK(described(8, true) == " at 4x, vertices shaded on the CPU,, shown straight from the GPU,");
    const ScopedVariable on_gpu("MORVEK_GPU_SHADERS", "1");
    CHECK(described(2, true) == " at 2x, shown straight from the GPU,");
    const ScopedVariable on_cpu("MORVEK_CPU_SHADERS", "1");
    // Both variables are set at this point, and the one for the CPU wins.
    CHECK(described(2, false) == " at 2x, vertices shaded on the CPU,");
    // Each renderer is destroyed when `described` returns, so none of them may leave memory behind
    // on the shared device.
    CHECK(tally.allocations == 0);
}

TEST_CASE_FIXTURE(
    Spy, "a plain frame is one submission, uploads nothing, and waits only for a GPU three frames behind") {
    TwinScenes scenes(2, device);
    tally.slow = true;
    scenes.both([](WatchedScene& scene) { plain_frame(scene, red); });
    // The first frame has to create its images. The later ones are measured against this state and
    // may add nothing to it.
    const Tally first = tally;
    for (int frames = 2; frames <= 6; ++frames) {
        // The number of the frame goes into the green byte, 0xFF0002FF for the second, so no two
        // frames are alike.
        scenes.both([&](WatchedScene& scene) { plain_frame(scene, red + (frames << 8)); });
        CHECK(tally.submits == frames);
        // As the fences never seem done, frames 2 and 3 go ahead without waiting, and from the
        // fourth on each adds one wait, which makes three after frame 6.
        CHECK(tally.waits == std::max(frames - 3, 0));
    }
    CHECK(tally.uploads == first.uploads);
    CHECK(tally.images == first.images);

    // The transfer has already fetched its result, so looking at it submits nothing.
    CHECK(scenes.first_difference(shown.offset, shown.size()) == -1);
    CHECK(tally.submits == 6);

    // Nobody needs the old picture under a copied background.
    dma_copy(scenes.hardware.gpu, scenes.hardware.view, frame.address() + 0x8000, frame.address(),
             frame.size());
    CHECK(tally.submits == 6);
}

TEST_CASE_FIXTURE(Spy, "a frame that draws with its own picture is one submission and uploads nothing") {
    constexpr VramBuffer drawn{0, 16, 32}, half{0x8000, 8, 16}, texture{0xC000, 32, 64};
    // Doctest runs the test once for each subcase, so exactly one of the two bodies is set in a
    // run.
    std::function<void(WatchedScene&)> draw_again;
    SUBCASE("halved by a transfer") {
        draw_again = [&](WatchedScene& scene) {
            // Scales 16x32 down to 8x16, and the next draw samples the result. A renderer that
            // fetched it to memory in between would need a second submission.
            scene.transfer(drawn, half, false, 2);
            scene.aim_at(drawn);
            scene.sample(half);
            scene.paint({0, 8, 0, 16}, 0);
        };
    }
    SUBCASE("copied into a larger texture") {
        draw_again = [&](WatchedScene& scene) {
            // The texture is 32 wide and the picture 16, so the copy has to leave a gap in the
            // output after every piece.
            texture_copy(scene.gpu, scene.view, drawn.physical(), texture.physical(), drawn.size(), 32,
                         32 << 16 | 32);
            scene.aim_at(drawn);
            scene.sample(texture);
            scene.paint({0, 8, 0, 16}, 0);
        };
    }
    TwinScenes scenes(1, device);
    for (u32 frames = 1; frames <= 5; ++frames) {
        // Reset for each frame, so the checks after the loop see the fifth one alone. The earlier
        // frames may still upload and submit while the renderer learns what is drawn on the GPU.
        tally.submits = tally.uploads = 0;
        scenes.both([&](WatchedScene& scene) {
            scene.fill(drawn.offset, drawn.size(), 0x102030FF, 4);
            scene.aim_at(drawn);
            scene.paint({frames, 12, 3, 20}, red);
            draw_again(scene);
            scene.transfer(drawn, {0x10000, 16, 32, 1, false});
        });
    }
    CHECK(tally.submits == 1);
    CHECK(tally.uploads == 0);
    // Covers the drawn buffer, both kinds of copy and the transferred result at 0x10000.
    CHECK(scenes.first_difference(0, 0x20000) == -1);
}

TEST_CASE_FIXTURE(Spy, "a frame is one submission and uploads nothing, whatever scenes came before") {
    // One pair of twins lives through all the seeds, so every scene meets the images that the
    // earlier ones left at the same addresses.
    TwinScenes scenes(1, device);
    for (u32 seed = 0; seed < 200; ++seed) {
        // Names the seed when a check fails, which is all it takes to play that scene again.
        CAPTURE(seed);
        SceneRandom random(seed);
        const TitleScene scene(random);
        for (u32 frames = 1; frames <= 3; ++frames) {
            tally.submits = tally.uploads = 0;
            scenes.both([&](WatchedScene& twin) { scene.play_frame(twin, 0x11111111 * frames); });
        }
        // The counts are those of the third frame, as they start anew with each one.
        CHECK(tally.submits == 1);
        CHECK(tally.uploads == 0);
        CHECK(scenes.first_difference(scene.screen().offset, scene.screen().size()) == -1);
    }
}

TEST_CASE_FIXTURE(Spy, "after the device is lost, drawing goes on in software") {
    TwinScenes scenes(1, device);
    plain_frame(scenes.hardware, red);
    tally.lost = true;
    // Goes to the hardware twin alone, like the frame before the loss. The memories may differ for
    // now, until the frames below rewrite everything that is compared.
    plain_frame(scenes.hardware, red);
    CHECK(scenes.renderer().lost());
    CHECK(scenes.log.has(
        "the GPU could not transfer a buffer, could not submit, The logical device has been lost."));

    for (int frames = 0; frames < 5; ++frames)
        scenes.both([](WatchedScene& scene) { plain_frame(scene, green); });
    CHECK(scenes.first_difference(shown.offset, shown.size()) == -1);
    // Five more frames and still one message: a lost renderer does not try the GPU again.
    CHECK(scenes.log.count("the GPU could not draw") == 1);
    scenes.expected_failures = scenes.log.count("the GPU could not");
}

TEST_CASE_FIXTURE(Spy, "a buffer that the GPU cannot hold is drawn and transferred in software") {
    device->properties.limits.maxImageDimension2D = 2048;
    TwinScenes scenes(2, device);
    // At a scale of 2, `wide` becomes 2064x16 and passes the limit of 2048 by 16 pixels. `vast`
    // has the largest size that 16 bits can give.
    const VramBuffer wide{0, 1032, 8}, vast{0x20000, 0xFFFF, 0xFFFF, 0, false};
    scenes.both([&](WatchedScene& scene) {
        // `wide` comes twice to show that its failure is reported once. `frame` fits and shows
        // that the GPU is still used afterwards.
        for (const VramBuffer& target : {wide, wide, frame}) {
            scene.aim_at(target);
            scene.paint_all(red + target.width);
        }
        scene.transfer(frame, vast);
    });
    CHECK(scenes.first_difference(0, 0x21000) == -1);
    CHECK(scenes.log.count(
              "could not draw, an image of 2064x16 is more than the GPU takes, drawing in software") == 1);
    CHECK(scenes.log.has("could not transfer a buffer, a buffer of 65535x65535 is more than the GPU takes"));
    CHECK_FALSE(scenes.renderer().lost());
    scenes.expected_failures = 3;
}

TEST_CASE_FIXTURE(Spy, "a title that uses ever new buffers and textures does not pile up images") {
    const ScopedVariable timed("MORVEK_GPU_TIMES", "1");
    {
        // In a block of its own, so that the renderer is gone before the living images and
        // allocations are checked.
        TwinScenes scenes(1, device);
        const LogCapture log;
        WatchedScene& scene = scenes.hardware;
        int most_images = 0;
        for (u32 round = 0; round < 900; ++round) {
            // An 8x8 buffer takes 0x100 bytes, so the targets lie side by side and no round draws
            // over an earlier one.
            const VramBuffer target{round * 0x100, 8, 8};
            scene.aim_at(target);
            scene.set_texture(0, 8, 8, std::vector<u32>(64, round));
            scene.paint_all(red);
            // Reading the result back ends the batch, so each round makes one.
            scene.read(target.offset, 1);
            most_images = std::max(most_images, tally.images);
        }
        // 900 rounds with a new target and a new texture each would leave 1800 images if none were
        // given up.
        CHECK(most_images < 620);
        CHECK(tally.allocations < 620);
        // The times are summed up every 600 batches, and 900 rounds reach that once.
        CHECK(log.count("GPU over 600 batches: ") == 1);
        CHECK(log.has(", 600 render passes, 600 draws, the host waited 0.0 ms for room 0 times"));
    }
    CHECK(tally.images == 0);
    CHECK(tally.allocations == 0);
}

TEST_CASE_FIXTURE(Spy, "buffers that a title transfers into and never reads do not pile up either") {
    TwinScenes scenes(1, device);
    constexpr u32 rounds = 1400, first = 0x10000;
    constexpr VramBuffer input{0, 8, 8};
    scenes.both([&](WatchedScene& scene) {
        scene.aim_at(input);
        scene.paint_all(red);
        for (u32 round = 0; round < rounds; ++round) scene.transfer(input, {first + round * 0x100, 8, 8});
    });
    CHECK(tally.allocations < 1100);
    // Looks at the first 16 outputs, the oldest ones. Whatever was given up to make room must have
    // reached memory before.
    CHECK(scenes.first_difference(first, 0x1000) == -1);
}

TEST_CASE_FIXTURE(Spy,
                  "scenes with buffers of their own leave nothing behind, and their end costs no frame") {
    TwinScenes scenes(1, device);
    constexpr u32 rounds = 60, frames = 40, buffer = 16 * 16 * 4;
    int most_images = 0;
    for (u32 round = 0; round < rounds; ++round) {
        const VramBuffer target{3 * buffer * round, 16, 16},
            result{target.offset + 2 * buffer, 16, 16, 0, false};
        for (u32 number = 0; number < frames; ++number) {
            scenes.both([&](WatchedScene& scene) {
                scene.aim_at(target);
                // Target, depth and result follow each other, 0x400 bytes apiece, and the next
                // scene starts right behind them.
                scene.registers[reg::depth_buffer_address] = (target.physical() + buffer) / 8;
                scene.registers[reg::depth_color_mask] |= 0x1041;
                scene.paint({0, 16, 0, 1 + round % 16}, red + round * number);
                scene.transfer(target, result);
            });
            most_images = std::max(most_images, tally.images);
        }
    }
    // One submission for every frame, 2400 in all, including those in which the images of an
    // earlier scene are given up.
    CHECK(tally.submits == rounds * frames);
    // A colour and a depth image kept for each of the 60 scenes would already make 120.
    CHECK(most_images < 100);
    CHECK(scenes.first_difference(0, 3 * buffer * rounds) == -1);
}

TEST_CASE_FIXTURE(
    Spy, "a mesh that is rewritten for each frame takes no room on the GPU, and one that stays does") {
    auto arrays = *display::VertexArrayCache::create(*device);
    WatchedScene scene;
    constexpr GuestRange mesh{memory::vram_virtual_base, 1 << 20}, terrain{mesh.address + (2 << 20), 1 << 20};
    u32 copies = 0;
    for (u32 number = 0; number < 100; ++number) {
        // One changed word is enough to make the whole range count as rewritten.
        bus_write32(scene.memory, mesh.address, number);
        // The first turn does not ask at all, so the mesh is looked up three times after each
        // write. `copies` counts how often it was found on the GPU.
        for (u32 draw = 0; draw < 4; ++draw) copies += draw > 0 && arrays.find(scene.view, mesh).has_value();
        // The terrain is refused once, in the first frame, and found in every later one because
        // nothing writes to it.
        CHECK(arrays.find(scene.view, terrain).has_value() == (number > 0));
    }
    // Fewer than 10 of the 300 lookups, so a few early copies are allowed before the cache gives
    // up on the mesh.
    CHECK(copies < 10);
}

TEST_CASE_FIXTURE(Spy, "a title that samples in ever new ways does not run out of samplers") {
    device->properties.limits.maxSamplerAllocationCount = 16;
    TwinScenes scenes(1, device);
    scenes.both([&](WatchedScene& scene) {
        // 64 different biases need 64 samplers, four times what the device allows, so old ones
        // have to be given back.
        for (u32 bias = 0; bias < 64; ++bias) {
            scene.aim_at(frame);
            // The 8 * 8 words behind the first level make a smaller second one, which gives the
            // bias something to choose from.
            scene.set_texture(0, 16, 16, std::vector<u32>(16 * 16 + 8 * 8, green + bias));
            scene.registers[reg::texture_unit[0] + 3] |= bias;
            scene.set_stage(0, CombinerOperation::replace, 3);
            // Each strip starts one row further along, so later draws leave a row of every earlier
            // one uncovered. In the end the 16 rows show biases 48 to 63.
            scene.paint({0, 16, bias % 16, 16}, red);
        }
    });
    CHECK(scenes.first_difference(0, frame.size()) == -1);
}

TEST_CASE_FIXTURE(Spy, "a GPU with little memory of its own draws a frame at the highest resolution") {
    device->properties.deviceType = VK_PHYSICAL_DEVICE_TYPE_INTEGRATED_GPU;
    device->memory.memoryHeaps[0].size = 256 << 20;
    TwinScenes scenes(8, device);
    // At a scale of 8 this is 1920x3200, about 23 MiB at 4 bytes a pixel, and the depth below
    // needs an image of its own. The tiny draw is enough to have both made.
    scenes.hardware.aim_at({0, 240, 400});
    scenes.hardware.registers[reg::depth_color_mask] |= 0x1041;
    scenes.hardware.paint({0, 1, 0, 1}, red);
}

TEST_CASE_FIXTURE(Spy, "a drawn buffer that is sampled in ever new sizes does not fill the GPU's memory") {
    // Its images claim 64 MiB each, and touch hardly any of it.
    device->vk.vkGetImageMemoryRequirements = [](VkDevice on, VkImage image, VkMemoryRequirements* needs) {
        // The real call comes first, as it also fills in the alignment and the memory types. Only
        // the size is replaced.
        real.vkGetImageMemoryRequirements(on, image, needs);
        needs->size = 64 << 20;
    };
    // Room for 32 images of 64 MiB, fewer than the 40 sizes that are sampled below.
    device->memory.memoryHeaps[0].size = u64{2} << 30;
    TwinScenes scenes(1, device);
    int most_images = 0;
    scenes.both([&](WatchedScene& scene) {
        scene.aim_at({0, 8, 320});
        scene.paint_all(red);
        for (u32 rows = 8; rows <= 320; rows += 8) {
            scene.aim_at({0x10000, 8, 320});
            scene.sample({0, 8, rows});
            // Each size draws its own strip of 8 rows. Together they fill all 320, so the
            // comparison at the end covers every one of them.
            scene.paint({0, 8, rows - 8, rows}, 0);
            most_images = std::max(most_images, tally.images);
        }
    });
    CHECK(most_images < 40);
    CHECK(scenes.first_difference(0x10000, 8 * 320 * 4) == -1);
    // How often the renderer gives up here depends on what it still holds, so the number is taken
    // from the log.
    scenes.expected_failures = scenes.log.count("more than the GPU takes, drawing in software") +
                               scenes.log.count("more than the GPU takes, shading on the CPU");
}

TEST_CASE_FIXTURE(Spy, "images share blocks of memory without overlapping, and give them back") {
    display::ImageMemory memory(*device);
    // The image stands second in the pair because the members are destroyed in reverse order: it
    // has to go before the memory that it is bound to.
    std::vector<std::pair<display::ImageMemory::Piece, display::Owned<VkImage>>> images;
    SceneRandom random(3);
    for (u32 round = 0; round < 400; ++round) {
        // Giving up a random image in about every third round leaves gaps of many sizes for later
        // ones to fill.
        if (!images.empty() && random.one_in(3)) images.erase(images.begin() + random.below(images.size()));
        display::Owned<VkImage> image;
        REQUIRE(image.create(*device, {.sType = VK_STRUCTURE_TYPE_IMAGE_CREATE_INFO,
                                       .imageType = VK_IMAGE_TYPE_2D,
                                       .format = display::color_image_format,
                                       .extent = {1 + random.below(600), 1 + random.below(600), 1},
                                       .mipLevels = 1,
                                       .arrayLayers = 1,
                                       .samples = VK_SAMPLE_COUNT_1_BIT,
                                       .usage = VK_IMAGE_USAGE_SAMPLED_BIT}) == VK_SUCCESS);
        display::ImageMemory::Piece piece = *memory.bind(*image);
        REQUIRE(std::ranges::none_of(images, [&](const auto& other) {
            const auto [block, offset, size] = *other.first;
            // The ranges exclude their ends, so neighbours may touch: a piece at 0 of size 100
            // does not overlap one that starts at 100.
            return block == piece->block && offset < piece->offset + piece->size &&
                   piece->offset < offset + size;
        }));
        // Added after the check, since a piece would otherwise be found to overlap itself.
        images.emplace_back(std::move(piece), std::move(image));
    }
    CHECK(tally.allocations <= 5);
    images.clear();
    // `memory` is still alive here, so a block must go back to the device with its last piece, not
    // when the `ImageMemory` ends.
    CHECK(tally.allocations == 0);
}
