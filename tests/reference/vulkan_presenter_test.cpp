// The Vulkan presenter in a real window, against the OpenGL presenter.
#include "mesa_window.h"
#include "support/eventually.h"
#include "support/vulkan_window.h"

using namespace gpu;
using namespace display;

namespace {

// Shows the same picture through both presenters and compares them pixel by pixel, with OpenGL as
// the reference.
struct BothPresenters : VulkanWindow {
    MesaWindow reference;

    BothPresenters() { start_presenter(); }

    void compare(const ScreenView& view, const ScreenImages& images, const OverlayFrame& overlay = {}) {
        // The reference takes its size from the window, so a test has to call `fit` or `resize`
        // before this.
        const auto [width, height] = window.inner_size();
        reference.show(width, height, view, images, overlay);
        REQUIRE(present(images, overlay, view) == "");
        REQUIRE(shows([&](u32 x, u32 y) { return reference.at(x, y); }));
    }

    /// OpenGL puts the screens on whole pixels and Vulkan between them, so only some sizes can be compared.
    void fit(const ScreenView& view, f32 scale) {
        const ScreenExtent extent = layout_extent(view);
        // Side by side gives each eye a full-width picture, so the window doubles in width. An
        // extent of 400 by 480 at scale 1 needs 800 by 488; without stereo, at 0.75, it needs 300
        // by 368. The 8 spare rows leave the width to decide the scale.
        const u32 eyes = view.stereo == Stereo::side_by_side ? 2 : 1;
        resize(static_cast<u32>(extent.width * scale) * eyes, static_cast<u32>(extent.height * scale) + 8);
    }
};

/// Hard edges and slopes, and no two pictures alike.
ScreenImage pattern(u32 width, int seed) {
    // Red is a slope that jumps back at 256, green a checkerboard with cells 3 wide and `seed`
    // high, and blue a slope that turns at row 40 * seed. `seed` divides, so it must not be 0.
    return picture(width, [=](int x, int y) {
        return Rgb{(x * seed + y) % 256, (x / 3 + y / seed) % 2 * 120, std::abs(y - 40 * seed)};
    });
}

const ScreenImages screens{pattern(top_screen_width, 1), pattern(bottom_screen_width, 2),
                           pattern(top_screen_width, 3)};

} // namespace

// Each loop varies one group of settings and leaves the others at their defaults, which keeps the
// number of window sizes and comparisons small.
TEST_CASE_FIXTURE(BothPresenters,
                  "Vulkan shows every layout, orientation, filter and stereo mode as OpenGL does") {
    using enum Orientation;
    for (const Layout layout :
         {Layout::stacked, Layout::side_by_side, Layout::top_only, Layout::bottom_only, Layout::large_top}) {
        for (const Orientation orientation : {north, east, south, west}) {
            INFO("layout ", int(layout), ", orientation ", int(orientation));
            const ScreenView view{.layout = layout, .orientation = orientation};
            fit(view, layout == Layout::large_top ? 0.5f : 1);
            compare(view, screens);
        }
    }
    for (const Filter filter : {Filter::smooth, Filter::sharp, Filter::pixels}) {
        for (const f32 scale : {0.2f, 0.75f, 1.6f, 2.0f}) {
            INFO("filter ", int(filter), ", scale ", scale);
            const ScreenView view{.filter = filter};
            fit(view, scale);
            compare(view, screens);
        }
    }
    for (const Stereo stereo :
         {Stereo::anaglyph, Stereo::side_by_side, Stereo::half_side_by_side, Stereo::interlaced}) {
        for (const bool swap_eyes : {false, true}) {
            INFO("stereo ", int(stereo), ", swapped ", swap_eyes);
            const ScreenView view{.stereo = stereo, .swap_eyes = swap_eyes};
            fit(view, 1);
            compare(view, screens);
            // Without the third picture there is no separate one for the second eye, and both
            // presenters have to fall back in the same way.
            compare(view, {screens.left, screens.bottom});
        }
    }
}

TEST_CASE_FIXTURE(BothPresenters,
                  "screens that touch have no black line between them, whatever size the window has") {
    // Neither picture contains black, so a black pixel between the first and the last drawn one
    // can only be a gap.
    const ScreenImages plain_screens{plain(red), plain(blue)};
    // In windows of these sizes, edges fall on every part of a pixel.
    for (const platform::PixelSize size :
         std::initializer_list<platform::PixelSize>{{701, 1000}, {833, 1017}, {1001, 641}, {1269, 557}}) {
        resize(size.width, size.height);
        for (const Layout layout : {Layout::stacked, Layout::side_by_side}) {
            for (const Orientation orientation :
                 {Orientation::north, Orientation::east, Orientation::south, Orientation::west}) {
                INFO(size.width, " x ", size.height, ", layout ", int(layout), ", orientation ",
                     int(orientation));
                const ScreenView view{.layout = layout, .orientation = orientation};
                const ScreenExtent extent = layout_extent(view);
                // Turning the view can put stacked screens next to each other, so the direction of
                // the scan comes from the extent and not from the layout.
                const bool upright = extent.height > extent.width;
                // The smaller ratio decides the scale. An extent of 400 by 480 in a window of 701
                // by 1000 is scaled by 701 / 400 = 1.7525 and becomes about 841.2 pixels long.
                const f32 length = std::max(extent.width, extent.height) *
                                   std::min(size.width / extent.width, size.height / extent.height);

                // Looks along the line through the middle of both screens.
                const auto is_unbroken = [&](const auto& at) {
                    std::vector<u32> drawn;
                    for (u32 i = 0; i < (upright ? size.height : size.width); ++i)
                        if ((upright ? at(size.width / 2, i) : at(i, size.height / 2)) != black)
                            drawn.push_back(i);
                    // A run from 80 to 920 must have 841 entries; one black pixel inside leaves
                    // 840 and fails. The emptiness test comes first because `front` and `back`
                    // need an element. `length` is a float, so the difference may go below zero.
                    return !drawn.empty() && drawn.back() - drawn.front() + 1 == drawn.size() &&
                           std::abs(drawn.size() - length) <= 1;
                };
                reference.show(size.width, size.height, view, plain_screens);
                CHECK(is_unbroken([&](u32 x, u32 y) { return reference.at(x, y); }));
                REQUIRE(present(plain_screens, {}, view) == "");
                // The desktop is looked at repeatedly, because a presented picture need not be on
                // it yet when `present` returns.
                REQUIRE(
                    eventually([&] { return is_unbroken([&](u32 x, u32 y) { return desktop.at(x, y); }); }));
            }
        }
    }
}

TEST_CASE_FIXTURE(BothPresenters, "Vulkan paints an overlay as OpenGL does") {
    const std::array<u8, 4> half{128, 128, 128, 128}, yellow{200, 180, 0, 220}, solid{255, 255, 255, 255};
    // The texture coordinates run to 2, past the edge of the texture, and the clip rectangle
    // reaches far past the triangle, so both presenters must treat what lies outside alike.
    const OverlayMesh triangle{.vertices = {{0, 0, 0, 0, half}, {400, 0, 2, 0, yellow}, {0, 403, 0, 2, half}},
                               .indices = {0, 1, 2},
                               .texture = 7,
                               .clip = {10, 20, 9999, 300}};
    const OverlayMesh square{.vertices = {{50, 100, 0, 0, solid},
                                          {350, 100, 1, 0, solid},
                                          {50, 400, 0, 1, half},
                                          {350, 400, 1, 1, half}},
                             .indices = {3, 1, 2, 2, 1, 0},
                             .texture = 8,
                             .clip = {0, 0, 400, 480}};
    // Neither of these may show: no update ever creates texture 9, and the clip of `hidden` starts
    // at 500 while its square ends at 350. They stand before visible meshes, which must still be
    // drawn.
    OverlayMesh unknown = triangle, hidden = square;
    unknown.texture = 9;
    hidden.clip = {500, 0, 600, 480};
    const std::vector meshes{unknown, triangle, hidden, {}, square};

    const std::vector<u8> texels{255, 0, 0, 255, 0, 0, 0, 0, 0, 90, 90, 90, 255, 255, 255, 255};
    // The 16 bytes make four RGBA texels. `part` replaces one texel at (1, 0), `too_short` has 4
    // bytes where 2 by 2 needs 16, and `wide` gives texture 8 a new shape from the same bytes.
    const OverlayTextureUpdate sharp{7, {}, 2, 2, texels, OverlayFilter::nearest},
        smooth{8, {}, 2, 2, texels}, part{7, {{1, 0}}, 1, 1, {0, 255, 0, 255}},
        too_short{7, {}, 2, 2, {1, 2, 3, 4}}, wide{8, {}, 4, 1, texels};
    // The order matters, as textures stay from one frame to the next: the later frames build on
    // those uploaded here.
    compare({}, screens, {{sharp, smooth}, meshes});
    compare({}, screens, {{part, too_short, wide}, meshes, {7}});
    compare({}, screens, {{part}, meshes});
    compare({}, screens, {{sharp, part}, meshes});
}
