// Framebuffers as upright pictures, from guest memory and from a renderer.
#include <doctest/doctest.h>

#include "base/bytes.h"
#include "support/bare_console.h"
#include "support/fake_renderer.h"
#include "support/pictures.h"

using namespace memory;
using namespace gpu;
using namespace core;

namespace {

/// The bits of the top screen's format that stand for one picture, as wide as the screen.
constexpr u32 normal_mode = 2 << 5;

// Screen registers hold physical addresses while the tests write through virtual ones, so video
// memory has to be mapped before either side can see the same bytes. Assigning a braced list to
// `top` replaces the whole register set: fields left out return to their defaults.
struct Screens : BareConsole {
    Screens() {
        memory.map_physical(vram_virtual_base, vram_base, vram_size, permission::read_write,
                            MemoryState::Static);
    }

    ScreenFramebuffer& top = system.gpu.screens[0];
};

// Red is the lowest byte and opacity the highest, so opaque red reads as 0xFF0000FF and opaque
// blue as 0xFFFF0000.
u32 pixel_at(std::span<const u8> rgba, u32 width, u32 x, u32 y) {
    return base::load<u32>(&rgba[(y * width + x) * 4]);
}

// Throws if the content is a renderer's image. The reference is good only while something still
// owns the picture, so a result kept beyond the statement has to be copied.
const std::vector<u8>& pixels_of(const ScreenImage& image) {
    return *std::get<CpuPicture>(image.content).rgba;
}

// Opacity must be zero too, so an opaque black picture does not count as blank.
bool is_blank(const std::vector<u8>& rgba) {
    return std::ranges::all_of(rgba, [](u8 byte) { return byte == 0; });
}

/// A renderer whose pictures have one byte, the key of their location. Pictures before `oldest_kept` are
/// gone.
struct SurfaceHolder : FakeRenderer {
    u32 scale() const override { return 2; }
    std::optional<ScreenLocation> find_screen_surface(const FramebufferBytes& buffer) override {
        asked_for = buffer;
        return newest ? std::optional{ScreenLocation{.key = newest}} : std::nullopt;
    }
    // An empty picture tells the caller that this one is gone and that it has to find another.
    CpuPicture show_screen(const ScreenLocation& location) override {
        return location.key >= oldest_kept ? read_back_screen(location, false) : CpuPicture{};
    }
    CpuPicture read_back_screen(const ScreenLocation& location, bool) override {
        return {std::make_shared<const std::vector<u8>>(1, static_cast<u8>(location.key))};
    }
    // The view number only records which kind was asked for: 1 is the plain picture, 2 the one in
    // between.
    base::Result<std::optional<RendererImage>> screen(const ScreenLocation&, bool inbetween) override {
        return std::optional{RendererImage{.view = inbetween ? 2u : 1u}};
    }

    // Key of the surface that the next search finds; 0 means that the renderer has none.
    u64 newest = 0;
    u64 oldest_kept = 0;
    FramebufferBytes asked_for;
};

// The Gpu owns the holder, and the reference lasts until another renderer takes its place.
SurfaceHolder& install_holder(Gpu& gpu) {
    gpu.renderer = std::make_unique<SurfaceHolder>();
    return static_cast<SurfaceHolder&>(*gpu.renderer);
}

} // namespace

TEST_CASE("every pixel format is turned upright") {
    struct Format {
        u32 code, size, red, blue;
    };
    // Colours are in each format's own bits, opaque where it has opacity, so all must come out as
    // the same red and blue. Codes 4 and 7 share one layout.
    constexpr Format formats[] = {{0, 4, 0xFF0000FF, 0x0000FFFF}, {1, 3, 0xFF0000, 0x0000FF},
                                  {2, 2, 0xF800, 0x001F},         {3, 2, 0xF801, 0x003F},
                                  {4, 2, 0xF00F, 0x00FF},         {7, 2, 0xF00F, 0x00FF}};
    // A red "F" on blue, which looks different in every mirror.
    const auto in_letter = [](u32 x, u32 y) {
        return x >= 40 && y >= 20 &&
               ((x < 70 && y < 200) || (x < 180 && y < 50) || (x < 140 && y >= 90 && y < 120));
    };
    Screens console;
    for (const auto [code, size, red, blue] : formats) {
        CAPTURE(code);
        // Stride 0 means columns without gaps. The three-byte format gets 721 instead of 240 * 3 =
        // 720, so its columns start at odd addresses with a spare byte between them.
        const u32 stride = code == 1 ? 721 : 0;
        for (u32 x = 0; x < 320; ++x) {
            for (u32 y = 0; y < 240; ++y) {
                // Memory holds the picture on its side: one column after another, each from the
                // bottom up. With four bytes a pixel, x = 1, y = 0 lies at 960 + 239 * 4 = 1916.
                const u32 address = vram_virtual_base + x * (stride ? stride : 240 * size) + (239 - y) * size;
                const auto bytes = std::bit_cast<std::array<u8, 4>>(in_letter(x, y) ? red : blue);
                console.memory.write_bytes(address, {bytes.data(), size});
            }
        }
        // Only buffer 1 has an address, so the letter appears only if `select` is obeyed.
        console.system.gpu.screens[1] = {
            .buffer1_left = vram_base, .stride = stride, .format = code, .select = 5};
        const ScreenImage image = screen_image(console.system, Screen::bottom);
        REQUIRE(std::pair{image.width, image.height} == std::pair{320u, 240u});
        keep_picture(fmt::format("screen_format_{}", code), pixels_of(image), 320, 240);
        // Counted, so that a broken format gives one failure and not up to 76800.
        u32 wrong = 0;
        for (u32 x = 0; x < 320; ++x) {
            for (u32 y = 0; y < 240; ++y) {
                wrong += pixel_at(pixels_of(image), 320, x, y) != (in_letter(x, y) ? 0xFF0000FF : 0xFFFF0000);
            }
        }
        CHECK(wrong == 0);
    }
}

TEST_CASE("a screen without a framebuffer, or blanked, is empty; no stride is too small or too large") {
    Screens console;
    const auto pixels = [&] { return software_screen_pixels(console.system, Screen::top); };
    console.memory.write_bytes(vram_virtual_base, std::vector<u8>(0x1000, 0xFF));
    CHECK(pixels().size() == 384'000);
    // Memory is white at this point, so blank pixels show that nothing was read without a
    // framebuffer address.
    CHECK(is_blank(pixels()));

    console.top = {.buffer0_left = vram_base, .stride = 4, .format = normal_mode};
    CHECK(pixel_at(pixels(), 400, 399, 239) == 0xFFFFFFFF);
    // This pixel would be at 399 * 4 + 4 = 1600, which is white as well. It stays empty because a
    // column shows no more than its stride holds, here one pixel.
    CHECK(pixel_at(pixels(), 400, 399, 238) == 0);

    install_holder(console.system.gpu).newest = 1;
    // Taken as unsigned. Column 0 still lies in white memory, but column 1 starts almost 4 GiB
    // further on and is empty. Read as -4 it would begin just below column 0 and show white.
    console.top.stride = 0xFFFFFFFC;
    CHECK(!framebuffer_info(console.system, Screen::top));
    CHECK(pixel_at(pixels(), 400, 0, 0) == 0xFFFFFFFF);
    CHECK(pixel_at(pixels(), 400, 1, 0) == 0);

    console.top.stride = 0;
    console.system.screens.force_black = true;
    CHECK(is_blank(pixels()));
    CHECK(!framebuffer_info(console.system, Screen::top));
}

TEST_CASE("800 columns are shown as the averages of their pairs, also when a renderer has drawn them") {
    Screens console;
    console.top = {.buffer0_left = vram_base};
    const auto column = [&](u32 x, u32 color) {
        std::vector<u8> bytes;
        // Colours are given in the order of pixel_at, with red lowest, while the framebuffer's
        // word has red highest; hence the swap.
        for (u32 y = 0; y < 240; ++y) base::append(bytes, base::byte_swap(color));
        console.memory.write_bytes(vram_virtual_base + x * 960, bytes);
    };
    column(0, 0xFF000000);
    column(1, 0xFF00FF03);
    column(798, 0xFF808080);
    column(799, 0xFF808080);
    for (const bool drawn_by_renderer : {false, true}) {
        if (drawn_by_renderer) install_holder(console.system.gpu).newest = 1;
        const auto pixels = software_screen_pixels(console.system, Screen::top);
        // The holder's own pictures are a single byte, so this size proves that the columns came
        // from guest memory.
        REQUIRE(pixels.size() == 400 * 240 * 4);
        // Each channel is averaged and rounded down: green (0x00 + 0xFF) / 2 = 0x7F, red (0 + 3) /
        // 2 = 1.
        CHECK(pixel_at(pixels, 400, 0, 100) == 0xFF007F01);
        CHECK(pixel_at(pixels, 400, 1, 100) == 0);
        CHECK(pixel_at(pixels, 400, 399, 239) == 0xFF808080);
        CHECK(!framebuffer_info(console.system, Screen::top));
    }
}

TEST_CASE("the renderer's pictures are shown one request late, and guest memory stands in for them") {
    Screens console;
    SurfaceHolder& renderer = install_holder(console.system.gpu);
    // Three bytes a pixel, so a stride of 768 is 256 pixels, of which 240 are shown.
    console.top = {.buffer0_left = fcram_base + 0x100, .stride = 768, .format = normal_mode | 1};
    const auto shown_after = [&](u64 newest) {
        renderer.newest = newest;
        return pixels_of(screen_image(console.system, Screen::top));
    };
    // There is no earlier picture to show yet, so the first one appears without delay.
    CHECK(shown_after(1) == std::vector<u8>{1});
    CHECK(renderer.asked_for.address == 0x14000100);
    CHECK(renderer.asked_for.stride_pixels == 256);
    CHECK(renderer.asked_for.bytes.size() == 768 * 400);
    CHECK(shown_after(2) == std::vector<u8>{1});
    renderer.oldest_kept = 3;
    // Picture 2 was next in line but is gone by now, so the newest takes its place.
    CHECK(shown_after(3) == std::vector<u8>{3});
    CHECK(pixels_of(hw_screen_image(console.system, Screen::top, false).value()) == std::vector<u8>{3});

    console.top = {.buffer0_left = vram_base, .format = normal_mode};
    // Word 240 + 238 is the second pixel from the top of column 1, so x = 1, y = 1. At scale 2 it
    // covers x and y from 2 to 3 in the enlarged picture.
    write_word(console.memory, vram_virtual_base, 240 + 238, 0x11223344);
    const std::vector<u8> enlarged = shown_after(0);
    REQUIRE(enlarged.size() == 800 * 480 * 4);
    for (u32 x = 0; x < 6; ++x) {
        for (u32 y = 0; y < 6; ++y)
            CHECK(pixel_at(enlarged, 800, x, y) == (x / 2 == 1 && y / 2 == 1 ? 0x44332211 : 0));
    }
    // The renderer must write its drawings back before guest memory is read, or old pixels would
    // show. The length 0x5DC00 is 400 * 240 * 4 bytes.
    CHECK(renderer.calls.back() == "write_back 1F000000+5DC00");
    // After a picture from guest memory none is waiting in line, so the new one is shown at once.
    CHECK(shown_after(4) == std::vector<u8>{4});
}

TEST_CASE("there is a right eye only while the title shows two") {
    Screens console;
    install_holder(console.system.gpu).newest = 1;
    const auto view = [&] {
        const auto image = right_eye_image(console.system);
        return image ? std::get<RendererImage>(image->content).view : 0;
    };
    console.top = {.buffer0_left = vram_base, .buffer0_right = vram_base + 0x100000, .format = normal_mode};
    // A right-hand address alone is not enough: the mode bits must ask for two eyes as well, as
    // the next assignment does.
    CHECK(view() == 0);
    console.top.format = 1 << 5;
    CHECK(view() == 1);
    console.system.pacing.show_inbetween = true;
    CHECK(view() == 2);
    console.top.buffer0_right = 0;
    CHECK(view() == 0);
}
