// What the OpenGL presenter shows.
#include "frontend/input/pointer.h"
#include "mesa_window.h"

using namespace gpu;
using namespace display;

TEST_CASE_FIXTURE(MesaWindow,
                  "in every layout and orientation, a click touches the pixel that is drawn there") {
    // Every pixel of the bottom screen gets a colour of its own: x = 300 gives red 44 and blue
    // 129. Blue is at least 128, so no pixel looks like the black around it.
    const auto code = [](int x, int y) { return Rgb{x % 256, y, 128 + x / 256}; };
    const ScreenImages images{.bottom = picture(bottom_screen_width, code)};
    for (const Layout layout :
         {Layout::stacked, Layout::side_by_side, Layout::bottom_only, Layout::large_top}) {
        for (const Orientation orientation :
             {Orientation::north, Orientation::east, Orientation::south, Orientation::west}) {
            const ScreenView view{.layout = layout,
                                  .orientation = orientation,
                                  .filter = Filter::pixels,
                                  .integer_scale = true};
            // Whole scales and the unblended filter make each window pixel show exactly one source
            // pixel. Only the bottom screen has a picture, so black is expected wherever a touch
            // is not valid.
            show(side, side, view, images);
            const ScreenRect placed = *place_screens(side, side, view).bottom;
            u32 wrong = 0;
            for (u32 y = 0; y < side; y += 3) {
                for (u32 x = 0; x < side; x += 3) {
                    // Tests the centre of the window pixel, half a pixel in from its corner.
                    const frontend::TouchPoint point =
                        frontend::touch_point_at({x + 0.5f, y + 0.5f}, placed, orientation);
                    const Rgb expected = point.valid ? code(point.x, point.y) : black;
                    wrong += at(x, y) != expected;
                }
            }
            INFO("layout ", int(layout), ", orientation ", int(orientation));
            CHECK(wrong == 0);
        }
    }
}

TEST_CASE_FIXTURE(MesaWindow, "each filter treats the edge between two pixels in its own way") {
    // Odd columns are white and even ones black, so a sample tells which source columns it mixes.
    const ScreenImages stripes{picture(top_screen_width, [](int x, int) { return x % 2 ? white : black; })};
    const auto row = [&](Filter filter, u32 width) {
        // 3 / 5 is the top screen's 240 / 400, so the picture fills the window and the scale is
        // width / 400.
        show(width, width * 3 / 5, {.layout = Layout::top_only, .filter = filter}, stripes);
        return std::array{at(5, 9)[0], at(6, 9)[0], at(7, 9)[0], at(8, 9)[0]};
    };
    const auto is = [](std::array<int, 4> got, std::array<int, 4> wanted) {
        return std::ranges::equal(got, wanted, [](int x, int y) { return std::abs(x - y) <= 2; });
    };
    CHECK(is(row(Filter::smooth, 400), {255, 0, 255, 0}));
    // At twice the size the centre of window pixel 5 falls at 5.5 / 2 = 2.75, a quarter of the way
    // from column 2, black, to column 3, white: 255 / 4 is about 64.
    CHECK(is(row(Filter::smooth, 800), {64, 191, 191, 64}));
    CHECK(is(row(Filter::sharp, 800), {0, 255, 255, 0}));
    // At 2.5 times the size window pixel 7 covers 2.8 to 3.2 of the source, half black and half
    // white. Its neighbours lie within one column and stay pure.
    CHECK(is(row(Filter::sharp, 1000), {0, 0, 128, 255}));
    CHECK(is(row(Filter::pixels, 900), {0, 0, 255, 255}));
    // Each window pixel covers four columns here, so even this filter has to average them to gray.
    CHECK(is(row(Filter::pixels, 100), {128, 128, 128, 128}));

    // A picture that lies on its side can be narrower than 400 pixels and yet enlarged. One that is squeezed
    // for stereo is reduced along one axis.
    show(360, 600, {.layout = Layout::top_only, .orientation = Orientation::east, .filter = Filter::pixels},
         stripes);
    // The picture's columns now run down the window, enlarged 1.5 times: row 2 shows column 2.5 /
    // 1.5 = 1, white, and row 3 shows column 2, black.
    CHECK(is({at(9, 2)[0], at(9, 3)[0], at(9, 5)[0], at(9, 6)[0]}, {255, 0, 255, 0}));
    show(400, 240,
         {.layout = Layout::top_only, .stereo = Stereo::half_side_by_side, .filter = Filter::pixels},
         stripes);
    // Each eye gets half the width, so two columns share a window pixel and it must be a blend,
    // not one of the two.
    CHECK(at(9, 9)[0] > 64);
    CHECK(at(9, 9)[0] < 192);
}

TEST_CASE_FIXTURE(MesaWindow, "two eyes share rows or colours, and a missing picture leaves black") {
    // The left eye is red, the right blue, and the bottom screen has no picture, which is why
    // (200, 300) stays black.
    const ScreenImages eyes{plain(red), {}, plain(blue)};
    show(400, 481, {.stereo = Stereo::interlaced, .integer_scale = true}, eyes);
    CHECK(std::array{at(9, 0), at(9, 1), at(200, 300)} == std::array{red, blue, black});
    show(400, 480, {.stereo = Stereo::interlaced, .swap_eyes = true}, eyes);
    CHECK(std::array{at(9, 0), at(9, 1)} == std::array{blue, red});
    show(800, 480, {.stereo = Stereo::side_by_side}, eyes);
    CHECK(std::array{at(399, 9), at(400, 9)} == std::array{red, blue});

    show(400, 480, {.stereo = Stereo::anaglyph}, {plain({0, 255, 0}), {}, plain(red)});
    CHECK(alike(at(9, 9), {112, 80, 0}));
    // Without a right eye there is nothing to mix, and the left picture keeps its colours.
    show(400, 480, {.stereo = Stereo::anaglyph}, {plain(red)});
    CHECK(at(9, 9) == red);

    // The height now claims one row more than the pixels hold. Such a picture is not drawn at all.
    ScreenImage too_short = plain(red);
    ++too_short.height;
    show(400, 480, {}, {too_short});
    CHECK(at(9, 9) == black);
}

TEST_CASE_FIXTURE(MesaWindow,
                  "the overlay is blended and clipped, and its textures live until they are freed") {
    const ScreenImages screens{plain(blue)};
    // The colour is already multiplied by its alpha: over blue, a red texel gives 128 red and
    // leaves 255 - 128 = 127 of the blue.
    const std::array<u8, 4> half{128, 128, 128, 128};
    // The texture runs from 0 to 2 over 400 pixels and is two texels wide, so x below 100 shows
    // the red texel and x from 100 the transparent one. The clip includes its left and top edges
    // but not its bottom, and may reach past the window.
    const OverlayMesh mesh{.vertices = {{0, 0, 0, 0, half}, {400, 0, 2, 0, half}, {0, 400, 0, 2, half}},
                           .indices = {0, 1, 2},
                           .texture = 7,
                           .clip = {10, 20, 9999, 60}};
    const OverlayTextureUpdate whole{7, {}, 2, 1, {255, 0, 0, 255, 0, 0, 0, 0}, OverlayFilter::nearest};
    show(400, 480, {}, screens, {{whole}, {mesh}});
    CHECK(alike(at(99, 20), {128, 0, 127}));
    for (const Rgb untouched : {at(100, 20), at(9, 20), at(10, 19), at(10, 60)}) CHECK(untouched == blue);

    // The first update turns only the transparent texel green. The second claims 2 x 2 texels, 16
    // bytes, but brings 4, and must leave the texture as it is.
    const OverlayTextureUpdate part{7, {{1, 0}}, 1, 1, {0, 255, 0, 255}},
        too_short{7, {}, 2, 2, {1, 2, 3, 4}};
    // The list at the end frees texture 7, yet the mesh of this same frame is still drawn with it.
    show(400, 480, {}, screens, {{part, too_short}, {mesh}, {7}});
    CHECK(alike(at(99, 20), {128, 0, 127}));
    CHECK(alike(at(100, 20), {0, 128, 127}));

    // The texture is gone, so a partial update has nothing to change and the mesh leaves the
    // screen blue.
    show(400, 480, {}, screens, {{part}, {mesh}});
    CHECK(at(100, 20) == blue);
}
