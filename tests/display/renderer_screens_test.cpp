// How a picture that was drawn on the GPU reaches the screens, at the console's resolution and above, and the
// one between two frames.
#include "display/twin_scenes.h"
#include "gpu/transfer/copies.h"
#include "support/sandbox.h"

using namespace gpu;

namespace {

constexpr u32 red = 0xFF0000FF, green = 0xFF00FF00, blue = 0xFFFF0000, black = 0xFF000000;

/// A screen of 24 columns by 8 rows, which starts at row 8 of a display buffer that is twice too wide.
constexpr VramBuffer frame{0, 16, 32}, shown{0x10000, 16, 32, 1, false};
constexpr u32 first_column = 8, columns = 24, rows = 8;

struct Screen : TwinScenes {
    using TwinScenes::TwinScenes;

    void draw(Patch patch, u32 color) {
        hardware.aim_at(frame);
        hardware.paint(patch, color);
    }

    // The buffer lies on its side: each of its rows is a column of the upright picture. Skipping 8
    // rows of 48 bytes (16 pixels of 3 bytes) leads 384 bytes in, and the span takes the next 24
    // rows, 1,152 bytes. The result is empty while the renderer has no current picture there.
    std::optional<ScreenLocation> locate() {
        const u32 skipped = first_column * shown.row_size();
        return renderer().find_screen_surface(
            {shown.address() + skipped, rows, columns, shown.width, ColorFormat::Rgb8,
             hardware.vram().subspan(shown.offset + skipped, columns * shown.row_size())});
    }

    ScreenLocation show(u32 color) {
        draw({0, 16, 0, 32}, color);
        return finish();
    }

    // The transfer has to come first, as it gives the renderer a picture to find; without one,
    // value() throws.
    ScreenLocation finish() {
        hardware.transfer(frame, shown);
        return locate().value();
    }

    /// A pixel of the screen; x and y count the picture's own pixels.
    u32 pixel(const CpuPicture& picture, u32 x, u32 y) {
        REQUIRE(picture.rgba);
        const u32 scale = renderer().scale();
        // Both sides grow with the scale, so at scale 2 the picture is 48 by 16. Checking the size
        // first keeps the load below from reading past the end.
        REQUIRE(picture.rgba->size() == 4 * columns * rows * scale * scale);
        return base::load<u32>(&(*picture.rgba)[4 * (y * columns * scale + x)]);
    }
};

void copy_into_wider(WatchedScene& scene, const VramBuffer& from, const VramBuffer& to) {
    // A tiled buffer stores eight rows together, and row_size() * 8 / 16 counts them in units of
    // 16 bytes. From 16 to 32 pixels of 4 bytes, line and gap are both 32, so the copy fills the
    // left half of the wider buffer and skips the right.
    const u32 line = from.row_size() / 2, gap = to.row_size() / 2 - line;
    texture_copy(scene.gpu, scene.view, from.physical(), to.physical(), from.size(), line, gap << 16 | line);
}

struct OnLavapipe {
    ValidatedVulkan vulkan;
    ScopedVariable generic{"MORVEK_GENERIC_SHADERS", "1"};
};

} // namespace

TEST_CASE_FIXTURE(OnLavapipe, "a screen is its part of the display buffer, turned upright") {
    for (const bool shared : {false, true}) {
        Screen screen(2, shared ? vulkan.open_device() : nullptr);
        CHECK_FALSE(screen.locate());
        // Guest x runs upward in the upright picture, and guest rows run to the right. This pixel,
        // x 0 of row 8, becomes the bottom left one: at scale 2, x 0 to 1 and y 14 to 15.
        screen.draw({0, 1, first_column, first_column + 1}, red);
        screen.draw({rows - 1, rows, 31, 32}, green);
        const ScreenLocation location = screen.finish();

        const CpuPicture picture = screen.renderer().read_back_screen(location, false);
        CHECK(screen.pixel(picture, 1, 2 * rows - 2) == red);
        CHECK(screen.pixel(picture, 2, 2 * rows - 2) == black);
        CHECK(screen.pixel(picture, 2 * columns - 1, 0) == green);

        const auto image = *screen.renderer().screen(location, false);
        // Only a renderer that shares its device hands out an image. Otherwise show_screen() has
        // to bring the pixels into memory, so just one of the two calls yields something.
        CHECK(image.has_value() == shared);
        CHECK((screen.renderer().show_screen(location).rgba == nullptr) == shared);
        if (!shared) continue;
        // At scale 2 the upright image is 64 by 32, and the screen takes 48 by 16 of it from (16,
        // 16). The bounds lie half a texel inside that area, so that filtering can't mix in texels
        // from beyond the screen.
        CHECK(image->area == std::array{0.25f, 0.5f, 0.75f, 0.5f});
        CHECK(image->bounds == std::array{16.5f / 64, 16.5f / 32, 63.5f / 64, 31.5f / 32});
    }
}

TEST_CASE_FIXTURE(OnLavapipe, "the two newest pictures of a buffer can be shown") {
    Screen screen;
    const ScreenLocation first = screen.show(red), second = screen.show(green), third = screen.show(blue);
    // The device isn't shared here, so missing pixels mean that the picture itself is gone.
    CHECK_FALSE(screen.renderer().show_screen(first).rgba);
    CHECK(screen.pixel(screen.renderer().show_screen(second), 0, 0) == green);
    CHECK(screen.pixel(screen.renderer().show_screen(third), 0, 0) == blue);
}

TEST_CASE_FIXTURE(OnLavapipe, "a picture is shown from the GPU only while the framebuffer holds it") {
    Screen screen;
    const u32 inside = shown.offset + 20 * shown.row_size();
    const ScreenLocation location = screen.show(red);
    SUBCASE("reading it changes nothing") {
        screen.hardware.read(inside, 1);
        CHECK(screen.locate() == location);
    }
    SUBCASE("the processor writes") {
        bus_write8(screen.hardware.memory, memory::vram_virtual_base + inside, 7);
        CHECK_FALSE(screen.locate());
    }
    SUBCASE("a fill cuts into it") {
        screen.hardware.fill(inside, 4, 0, 4);
        CHECK_FALSE(screen.locate());
    }
    SUBCASE("a fill covers it") {
        screen.hardware.fill(shown.offset, shown.size(), 0, 4);
        CHECK_FALSE(screen.locate());
    }
    SUBCASE("a taller buffer at the same address takes over") {
        // The request still names the same rows, so a stale buffer would answer it in red.
        screen.draw({0, 16, 0, 32}, green);
        screen.hardware.transfer(frame, {shown.offset, 16, 40, shown.format, false});
        CHECK(screen.pixel(screen.renderer().show_screen(screen.locate().value()), 0, 0) == green);
    }
}

TEST_CASE_FIXTURE(OnLavapipe,
                  "a drawn texture keeps its resolution, also after the title has read or copied it") {
    const VramBuffer texture{0x8000, 16, 32}, copy{0xC000, 32, 32};
    for (const auto& [read, copied] : {std::pair{false, false}, {true, false}, {false, true}, {true, true}}) {
        Screen screen(2);
        WatchedScene& scene = screen.hardware;
        // Covers the first half of each pixel in column 0.
        scene.aim_at(texture);
        // A pixel of 16 is 1/8 wide in clip space, so 1/16 covers one of the two columns it has at
        // scale 2. A texture brought down to the console's resolution would lose that edge.
        scene.draw_through_list(flat_quad(-1, -1, -1 + 1.0f / 16, 1, {1, 0, 0, 1}));
        if (read) scene.read(texture.offset, 1);
        if (copied) copy_into_wider(scene, texture, copy);
        scene.aim_at(frame);
        scene.sample(copied ? copy : texture);
        // The copy is twice as wide as the frame. Its patch therefore reaches past the right edge,
        // which keeps one texel to a pixel.
        scene.paint({0, copied ? 32u : 16u, 0, 32}, 0);

        const CpuPicture picture = screen.renderer().show_screen(screen.finish());
        CHECK(screen.pixel(picture, 0, 2 * rows - 1) == red);
        CHECK(screen.pixel(picture, 0, 2 * rows - 2) == black);
    }
}

TEST_CASE_FIXTURE(OnLavapipe, "the picture in between has each draw's twin in place of the draw") {
    // The two draws differ in their vertices. A renderer that shades by itself would use those of the first
    // for both.
    const ScopedVariable on_cpu("MORVEK_CPU_SHADERS", "1");
    Screen screen(1, vulkan.open_device());
    Renderer& renderer = screen.renderer();
    const auto column = [](u32 x) { return Patch{0, rows, first_column + x, first_column + x + 1}; };
    // Draws column 2 for the picture itself and column 1 for its twin, then goes back to normal
    // mode, in which a draw lands in both.
    const auto draw_moving = [&](const VramBuffer& target) {
        for (const PictureMode mode : {PictureMode::before_inbetween, PictureMode::inbetween}) {
            renderer.set_picture_mode(mode);
            screen.hardware.aim_at(target);
            screen.hardware.paint(column(mode == PictureMode::inbetween ? 1 : 2), red);
        }
        renderer.set_picture_mode(PictureMode::normal);
    };
    const auto first_columns = [&](const ScreenLocation& location, bool inbetween) {
        const CpuPicture picture = renderer.read_back_screen(location, inbetween);
        return std::array{screen.pixel(picture, 0, 0), screen.pixel(picture, 1, 0),
                          screen.pixel(picture, 2, 0), screen.pixel(picture, 3, 0)};
    };
    renderer.forget_surface_marks(true);
    SUBCASE("drawn into the frame") {
        screen.draw(column(0), green);
        draw_moving(frame);
    }
    SUBCASE("drawn into a texture") {
        const VramBuffer texture{0x8000, 16, 32};
        draw_moving(texture);
        screen.hardware.aim_at(frame);
        screen.hardware.sample(texture);
        // Drawn in normal mode, so the two pictures can differ only through the twin of the
        // texture. It covers the whole frame, which is why green comes after it.
        screen.hardware.paint_all(0);
        screen.draw(column(0), green);
    }
    SUBCASE("copied into a texture") {
        const VramBuffer drawn{0x8000, 16, 32}, texture{0xC000, 32, 32};
        draw_moving(drawn);
        copy_into_wider(screen.hardware, drawn, texture);
        screen.hardware.aim_at(frame);
        screen.hardware.sample(texture);
        screen.hardware.paint({0, 32, 0, 32}, 0);
        screen.draw(column(0), green);
    }
    screen.draw(column(3), blue);
    ScreenLocation location = screen.finish();
    CHECK(first_columns(location, false) == std::array{green, black, red, blue});
    CHECK(first_columns(location, true) == std::array{green, red, black, blue});
    CHECK((*renderer.screen(location, true)).value().view !=
          (*renderer.screen(location, false)).value().view);

    // From here on the same pair of draws leaves the normal picture alone, with no twin to show.
    renderer.forget_surface_marks(false);
    draw_moving(frame);
    location = screen.finish();
    CHECK(first_columns(location, false) == std::array{green, black, red, blue});
    CHECK_FALSE(*renderer.screen(location, true));
}
