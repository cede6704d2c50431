// Whatever a title does to memory that the computer's GPU draws into, it finds the bytes that drawing in
// software would have left.
#include "display/discrete_card.h"
#include "display/twin_scenes.h"
#include "gpu/command/command_list.h"
#include "gpu/transfer/copies.h"
#include "support/sandbox.h"

using namespace memory;
using namespace gpu;

namespace {

constexpr u32 red = 0xFF0000FF, green = 0xFF00FF00;

// A half-open range: `end` is one past the last row or column, so a run of one pixel has `end ==
// first + 1`.
struct Run {
    u32 first, end;
};

/// Random work on a few small buffers that lie over each other. All that is drawn covers whole pixels in flat
/// colors, so that both ways of drawing owe the same bytes at any scale.
class Turmoil {
public:
    // Bytes of video memory in play. The farthest a buffer can start is 0x1E00 and the largest
    // takes 32 * 32 * 4 = 0x1000 bytes, so everything ends by 0x2E00.
    static constexpr u32 arena = 0x3000;

    // The seed settles all that follows. Both scenes start from the same noise, but keep whatever
    // their renderers still hold from an earlier seed, since the scenes outlive each Turmoil.
    Turmoil(TwinScenes& twins, u32 seed) : scenes(twins), random(seed) {
        std::vector<u8> noise(arena);
        random.fill(noise);
        scenes.both([&](WatchedScene& scene) { scene.memory.write_bytes(vram_virtual_base, noise); });
        for (VramBuffer& buffer : tiled) buffer = any_buffer(true);
        for (VramBuffer& buffer : linear) buffer = any_buffer(false);
    }

    /// Gives the name of what it did.
    std::string step() {
        // Of 22 equally likely numbers, 9 draw, 3 fill, 3 transfer, 2 write, 1 copies, 2 copy
        // textures, and 20 and 21 do nothing. Each operation takes its random numbers before
        // `scenes.both`, because a number taken inside the lambda would differ between the two
        // scenes.
        const u32 choice = random.below(22);
        if (choice < 9) return draw(), "draw";
        if (choice < 12) return fill(), "fill";
        if (choice < 15) return transfer(), "transfer";
        if (choice < 17) return write(), "write";
        if (choice < 18) return copy(), "copy";
        return choice < 20 ? (copy_texture(), "texture copy") : "nothing";
    }

    void read_a_little() {
        // Comparing makes the renderer hand back what it drew, so it happens after about one step
        // in six; otherwise little work would pile up on the GPU. The start stays below `arena -
        // 64`, which keeps the 64 bytes inside the arena.
        if (random.one_in(6)) REQUIRE(scenes.first_difference(random.below(arena - 64), 64) == -1);
    }

private:
    VramBuffer any_buffer(bool in_tiles) {
        // Entries in braces are evaluated from left to right, so a seed gives the same buffer with
        // every compiler. Full-size pixels, format 0, are drawn three times as often as each other
        // format.
        return {random.below(16) * 0x200, random.pick({16u, 16u, 32u}), random.pick({8u, 16u, 32u}),
                random.pick({0u, 0u, 0u, 1u, 2u, 3u, 4u}), in_tiles};
    }

    /// One of the buffers; now and then its later strips, or more rows than it has.
    VramBuffer near_a_buffer(bool in_tiles = true) {
        VramBuffer buffer =
            in_tiles ? tiled[random.below(tiled.size())] : linear[random.below(linear.size())];
        if (random.one_in(4)) buffer.height = random.pick({8u, 16u, 32u});
        // Moves on by one strip of tiles, such as 8 * 64 = 512 bytes at 16 pixels of 4 bytes,
        // without reducing the height, so the view runs past the buffer's end. From the last start
        // below the limit, 0x1600, the widest strip leads to 0x1A00, and 0x1000 bytes still fit.
        if (random.one_in(4) && buffer.offset < 0x1800) buffer.offset += 8 * buffer.row_size();
        return buffer;
    }

    Run part_of(u32 side) {
        const u32 first = random.below(side);
        // Has at least one pixel and ends at `side` at the latest: for a side of 16 and a first of
        // 10, the end is 11 to 16.
        return {first, first + 1 + random.below(side - first)};
    }

    void draw() {
        const VramBuffer target = near_a_buffer(), texture = near_a_buffer();
        const u32 depth_offset = near_a_buffer().offset, depth_format = random.pick({0u, 2u, 3u, 3u});
        // Depth counts as 4 bytes a pixel whatever its format, over the target's width and height
        // rather than those of the buffer it was picked from. Overlapping color and depth are left
        // out, as one draw would then write the same bytes twice.
        const bool apart = depth_offset >= target.offset + target.size() ||
                           depth_offset + 4 * target.width * target.height <= target.offset;
        const bool uses_depth = apart && depth_offset + 4 * target.width * target.height <= arena;
        // The texture must fit into the target, because a textured draw covers exactly the
        // texture's width and height, from the corner.
        const bool textured =
            random.one_in(3) && texture.width <= target.width && texture.height <= target.height;
        const auto [x0, x1] = textured ? Run{0, texture.width} : part_of(target.width);
        const auto [first, end] = textured ? Run{0, texture.height} : part_of(target.height);

        const u32 color = random.word(), mask = random.pick({0xFu, 0xFu, 0x5u, 0u}), kind = random.below(4);
        const LogicOp logic = random.pick({LogicOp::copy, LogicOp::bit_xor});
        // A band is one strip of 8 rows: at a height of 32 it starts at row 0, 8, 16 or 24. It is
        // drawn through a viewport of that size, so the target's lower and upper limits are not
        // those of the picture.
        const u32 band = random.one_in(3) && !textured ? 8 * random.below(target.height / 8) : no_band;
        scenes.both([&](WatchedScene& scene) {
            scene.aim_at(target);
            Registers& registers = scene.registers;
            registers[reg::logic_op] = static_cast<u32>(logic);
            registers[reg::depth_color_mask] = mask << 8;
            if (textured) scene.sample(texture);
            if (uses_depth) use_depth(registers, depth_offset, depth_format, kind);
            // The kinds that write depth use 0 and -1, and the one that tests lies between them,
            // so earlier writes decide whether it passes.
            const f32 z = kind == 1 ? 0 : kind == 2 ? -1 : -0.3f;
            if (band == no_band) return scene.paint({x0, x1, first, end}, color, z);
            registers[reg::viewport_origin] = band << 16;
            registers[reg::viewport_half_height] = f32_to_f24(4);
            scene.paint({x0, x1, 0, target.height}, color, z);
        });
    }

    /// Kind 0 tests depth, 1 and 2 write it, 3 counts in the stencil.
    static void use_depth(Registers& registers, u32 offset, u32 format, u32 kind) {
        constexpr u32 less = 0x41, write = 0x1000, always = 0xFF00FF11, increment_wrap = 0x600;
        registers[reg::depth_buffer_address] = (vram_base + offset) / 8;
        registers[reg::depth_buffer_format] = format;
        if (kind < 3) {
            // Adds to the register instead of setting it, since `draw` has just put the color mask
            // there. That assignment has to come first.
            registers[reg::depth_color_mask] |= kind == 0 ? less : write;
        } else {
            registers[reg::stencil_test] = always;
            registers[reg::stencil_actions] = increment_wrap;
        }
    }

    void fill() {
        const VramBuffer buffer = near_a_buffer(!random.one_in(4));
        const bool cuts = random.one_in(2);
        // A cutting fill may start at any byte and covers 1 to 200 bytes, so it can split pixels,
        // tiles and rows.
        const u32 offset = buffer.offset + (cuts ? random.below(buffer.size()) : 0);
        const u32 size = cuts ? 1 + random.below(200) : buffer.size();
        const u32 value = random.one_in(2) ? 0 : random.word(), width = 2 + random.below(3);
        scenes.both([&](WatchedScene& scene) { scene.fill(offset, size, value, width); });
    }

    void transfer() {
        const VramBuffer input = near_a_buffer(!random.one_in(4)), output = near_a_buffer(random.one_in(3));
        const bool flip = random.one_in(3);
        // At a higher scale a halved picture keeps detail that the console's would lose.
        const u32 halving = scenes.renderer().scale() == 1 ? random.below(3) : 0;
        scenes.both([&](WatchedScene& scene) { scene.transfer(input, output, flip, halving); });
    }

    void write() {
        const VramBuffer buffer = near_a_buffer(!random.one_in(4));
        // Any byte address will do, so the four bytes may straddle two pixels or reach past the
        // buffer's last row.
        const u32 address = buffer.address() + random.below(buffer.size());
        const u32 value = random.one_in(2) ? 0 : random.word();
        scenes.both([&](WatchedScene& scene) { bus_write32(scene.memory, address, value); });
    }

    void copy() {
        const u32 from = near_a_buffer().address(), to = near_a_buffer().address(),
                  size = random.pick({100u, 512u, 1024u, 2048u});
        scenes.both([&](WatchedScene& scene) { dma_copy(scene.gpu, scene.view, from, to, size); });
    }

    /// Mostly whole tiles of a buffer, some of its columns or all, into one of another width.
    void copy_texture() {
        const VramBuffer from = near_a_buffer();
        const u32 tile = 64 * from.row_size() / from.width, strip = 8 * from.row_size();
        // `left` is at most the number of tile columns that remain, so `left + columns` stays
        // within the source's width.
        const u32 columns = 1 + random.below(from.width / 8),
                  left = random.below(from.width / 8 - columns + 1);
        // `line` is what each strip gives, and `step` how far apart the lines land. With 4-byte
        // pixels a tile has 256 bytes: three columns give a line of 768, and a step of four tiles
        // leaves a gap of 256. The copy takes these in units of 16 bytes, here 48 and 16.
        const u32 line = columns * tile, step = random.pick({line, line, 2 * tile, 4 * tile});
        const u32 gap = step > line ? step - line : 0, strips = from.height / 8;
        const u32 room = arena - strips * (line + gap), to = random.below(room / 0x200 + 1) * 0x200;
        // Now and then the last line is cut short, by at most 112 bytes. The smallest copy, one
        // tile of 2-byte pixels, has 128, so something is left to copy.
        const u32 size = strips * line - (random.one_in(6) ? 16 * random.below(8) : 0);
        const u32 start = from.physical() + left * tile + (random.one_in(6) ? 16 * random.below(4) : 0);
        scenes.both([&](WatchedScene& scene) {
            texture_copy(scene.gpu, scene.view, start, memory::vram_base + to, size,
                         (strip - line) / 16 << 16 | line / 16, gap / 16 << 16 | line / 16);
        });
    }

    // Lies outside the possible bands, of which the highest is 24.
    static constexpr u32 no_band = ~0u;
    TwinScenes& scenes;
    SceneRandom random;
    std::array<VramBuffer, 5> tiled;
    std::array<VramBuffer, 2> linear;
};

// One pair of scenes serves all the seeds, so leftovers of one seed meet the noise of the next.
void stir(u32 scale, u32 first_seed, u32 seeds, std::shared_ptr<display::RendererDevice> device = nullptr) {
    TwinScenes scenes(scale, std::move(device));
    for (u32 seed = first_seed; seed < first_seed + seeds; ++seed) {
        Turmoil turmoil(scenes, seed);
        for (u32 step = 1; step <= 60; ++step) {
            const std::string done = turmoil.step();
            // doctest puts this message together when a check in the same scope fails, so it has
            // to stand before the checks, and `done` has to live as long.
            INFO("seed ", seed, ", step ", step, ": ", done);
            turmoil.read_a_little();
            // Looks at everything after steps 30 and 60, and 0x1000 bytes beyond the arena, to
            // catch work that strayed out of it.
            if (step % 30 == 0) REQUIRE(scenes.first_difference(0, Turmoil::arena + 0x1000) == -1);
        }
    }
}

// The test body runs inside this fixture, so the variable is set before a renderer is made.
// doctest builds the fixture anew for each subcase.
struct Scenes {
    ValidatedVulkan vulkan;
    ScopedVariable generic{"MORVEK_GENERIC_SHADERS", "1"};
};

} // namespace

// The subcases take separate seeds, 0 to 39, 100 to 114 and 200 to 214, so a reported seed also
// tells the scale.
TEST_CASE_FIXTURE(Scenes, "random draws, fills, transfers and accesses leave the bytes that software does") {
    SUBCASE("at the console's size") {
        stir(1, 0, 40);
    }
    SUBCASE("at twice the size") {
        // Lavapipe blits 24-bit depth through floats, and is off by a step or two.
        const ScopedVariable floats("MORVEK_FLOAT_DEPTH", "1");
        stir(2, 100, 15);
    }
    SUBCASE("with depth scaled by the processor, in a graphics card's kinds of memory") {
        const ScopedVariable blits("MORVEK_DEPTH_BLITS", "0");
        const auto card = vulkan.open_device();
        // Has to come before `stir` makes a renderer on the device: the imitation looks up each
        // piece of memory that is bound or mapped, and knows just those allocated through it.
        imitate_discrete_card(*card);
        stir(3, 200, 15, card);
    }
}

TEST_CASE_FIXTURE(Scenes, "a transfer between any two formats and layouts gives the bytes of one in memory") {
    TwinScenes scenes;
    SceneRandom random(1);
    std::vector<u8> noise(32 * 32 * 4);
    // Counts through 5 by 5 formats: 13 reads format 2 and writes format 3.
    for (u32 formats = 0; formats < 25; ++formats) {
        const VramBuffer input{0, 32, 32, formats / 5};
        random.fill(noise);
        scenes.both([&](WatchedScene& scene) {
            // The former round left this region drawn on the GPU, so it is handed back before its
            // memory is overwritten directly.
            write_back_region(scene.gpu, scene.view, input.address(), noise.size());
            scene.memory.write_bytes(input.address(), noise);
            scene.aim_at(input);
            scene.paint({3, 9, 5, 20}, green);
        });
        // Counts through three halvings, flipped or not, into linear and then tiled output. Way 10
        // halves the width alone (10 % 3 = 1), flips (10 / 3 % 2 = 1) and writes tiles, giving 16
        // by 32 pixels.
        for (u32 way = 0; way < 12; ++way) {
            INFO("formats ", formats, ", way ", way);
            const u32 halving = way % 3;
            const VramBuffer output{0x2000, 32u >> (halving >= 1), 32u >> (halving == 2), formats % 5,
                                    way >= 6};
            scenes.both([&](WatchedScene& scene) { scene.transfer(input, output, way / 3 % 2, halving); });
            // The result stayed on the GPU: guest memory gets it only when somebody looks.
            CHECK(scenes.hardware.memory.read_watches.contains(output.address()));
            // Follows the check of the watch, because this comparison is itself such a look.
            REQUIRE(scenes.first_difference(output.offset, output.size()) == -1);
        }
    }
}

TEST_CASE_FIXTURE(Scenes, "what the console writes unannounced over drawn rows outlasts their write-back") {
    TwinScenes scenes;
    const VramBuffer target{0, 16, 16};
    scenes.both([&](WatchedScene& scene) {
        scene.aim_at(target);
        scene.paint_all(red);
        // Bytes 100 to 102 belong to pixel 25 in memory order, whose fourth byte keeps what was
        // drawn.
        scene.memory.write_bytes(target.address() + 100, std::vector<u8>{1, 2, 3});
    });
    CHECK(scenes.first_difference(0, target.size()) == -1);

    // The GPU's picture has the written bytes too.
    scenes.both([&](WatchedScene& scene) {
        // One pixel is drawn anew, which makes the GPU's picture the newer one again. The second
        // comparison therefore gets the written bytes from there.
        scene.aim_at(target);
        scene.paint({0, 1, 0, 1}, green);
    });
    CHECK(scenes.first_difference(0, target.size()) == -1);
}

TEST_CASE_FIXTURE(Scenes,
                  "a fill that cuts into drawn rows counts, though guest memory held its bytes already") {
    TwinScenes scenes;
    const VramBuffer target{0, 16, 16};
    scenes.both([&](WatchedScene& scene) {
        // Exclusive or makes a lost fill visible. The first round turns zeros into red and clears
        // bytes 100 to 119; the second turns those red again and the rest back to 0. Without the
        // first fill they would end as 0 too.
        for (int round = 0; round < 2; ++round) {
            scene.aim_at(target);
            scene.registers[reg::logic_op] = static_cast<u32>(LogicOp::bit_xor);
            scene.paint_all(red);
            scene.fill(100 + 400 * round, 20, 0, 4);
        }
    });
    CHECK(scenes.first_difference(0, target.size()) == -1);
}

TEST_CASE_FIXTURE(Scenes, "a texture that reaches from one drawn buffer into the next shows both") {
    TwinScenes scenes(2);
    const VramBuffer upper{0, 16, 8}, lower{upper.size(), 16, 8}, texture{0, 16, 16}, target{0x1000, 16, 16};
    // The second color redraws both halves after the texture was sampled once, so a copy kept from
    // the first pass would show. Adding the offset gives the lower half a color of its own.
    for (const u32 color : {red, green}) {
        scenes.both([&](WatchedScene& scene) {
            for (const VramBuffer& half : {upper, lower}) {
                scene.aim_at(half);
                scene.paint({1, 5, 2, 7}, color + half.offset);
            }
            scene.aim_at(target);
            scene.sample(texture);
            scene.paint_all(0);
        });
        CHECK(scenes.first_difference(target.offset, target.size()) == -1);
    }
}

TEST_CASE_FIXTURE(Scenes, "a command list that the GPU has drawn is run as it was drawn") {
    TwinScenes scenes;
    const VramBuffer target{0, 8, 8};
    WatchedScene& scene = scenes.hardware;
    scene.aim_at(target);
    // Each two pixels are the command that writes this very word to the fog color.
    const u32 command = 0xF << 16 | reg::fog_color;
    // A paint color has red in its lowest byte, while memory holds the channels in the opposite
    // order. The swap makes memory read as the command.
    scene.paint_all(base::byte_swap(command));
    process_command_list(scene.gpu, scene.view, target.physical(), 8);
    CHECK(scene.registers[reg::fog_color] == command);
}

TEST_CASE_FIXTURE(Scenes, "after guest memory was replaced, nothing that was drawn before comes back") {
    TwinScenes scenes;
    const VramBuffer target{0, 16, 16};
    // Just the hardware scene draws red, so a remnant of it would differ from the software scene,
    // which has none.
    scenes.hardware.aim_at(target);
    scenes.hardware.paint_all(red);
    scenes.renderer().forget_guest_memory();
    scenes.both([&](WatchedScene& scene) {
        scene.aim_at(target);
        scene.paint({0, 4, 0, 4}, green);
    });
    CHECK(scenes.first_difference(0, target.size()) == -1);
}
