/*
 * Checks where the two screens land in a window, and which quads are drawn from that for stereo. A
 * table compares place_screens() with the expected rectangles for layouts, orientations and whole
 * scales. The second case checks how screen_quads() splits the window or narrows the picture, and
 * which eye a quad shows when the eyes are swapped or the right one is missing.
 */
#include <doctest/doctest.h>

#include "display/screen_layout.h"

using namespace display;

TEST_CASE("the screens fill the window as far as their layout allows, in its middle") {
    using enum Layout;
    using enum Orientation;
    constexpr ScreenRect none{};
    struct Case {
        u32 width, height;
        ScreenView view;
        ScreenRect top, bottom;
    };
    // Stacked screens measure 400 by 480, so 1280 by 720 allows a scale of 1.5, and the top one
    // starts at (1280 - 600) / 2 = 340. A whole scale rounds that down to 1; where not even 1
    // fits, as in 203 by 240, the fraction 0.5 stays.
    const Case cases[] = {
        {800, 960, {stacked}, {0, 0, 800, 480}, {80, 480, 640, 480}},
        {1440, 480, {side_by_side}, {0, 0, 800, 480}, {800, 0, 640, 480}},
        {800, 480, {top_only}, {0, 0, 800, 480}, none},
        {640, 480, {bottom_only}, none, {0, 0, 640, 480}},
        {1120, 480, {large_top}, {0, 0, 800, 480}, {800, 240, 320, 240}},
        {1280, 720, {stacked}, {340, 0, 600, 360}, {400, 360, 480, 360}},
        {1680, 720, {large_top}, {0, 0, 1200, 720}, {1200, 360, 480, 360}},
        {1000, 1000, {bottom_only}, none, {0, 125, 1000, 750}},
        {1280, 720, {top_only, north, TopShape::wide16x9}, {0, 0, 1280, 720}, none},
        {560, 480, {stacked, north, TopShape::wide21x9}, {0, 0, 560, 240}, {120, 240, 320, 240}},
        {0, 480, {top_only}, {0, 240, 0, 0}, none},

        {480, 400, {stacked, east}, {240, 0, 240, 400}, {0, 40, 240, 320}},
        {400, 480, {stacked, south}, {0, 240, 400, 240}, {40, 0, 320, 240}},
        {480, 400, {stacked, west}, {0, 0, 240, 400}, {240, 40, 240, 320}},
        {240, 560, {large_top, east}, {0, 0, 240, 400}, {0, 400, 120, 160}},

        {1280, 720, {.integer_scale = true}, {440, 120, 400, 240}, {480, 360, 320, 240}},
        {203, 240, {.integer_scale = true}, {1, 0, 200, 120}, {21, 120, 160, 120}},
        {560, 240, {.layout = large_top, .integer_scale = true}, {0, 0, 400, 240}, {400, 120, 160, 120}},
        {1680, 720, {.layout = large_top, .integer_scale = true}, {0, 0, 1200, 720}, {1200, 480, 320, 240}},
        {1000, 1000, {.layout = bottom_only, .integer_scale = true}, none, {20, 140, 960, 720}},
    };
    for (const Case& c : cases) {
        // This gives the index only because the loop variable refers into the table.
        INFO("case ", &c - cases);
        const ScreenPlacement placement = place_screens(c.width, c.height, c.view);
        CHECK(placement.top.value_or(none) == c.top);
        CHECK(placement.bottom.value_or(none) == c.bottom);
    }
}

TEST_CASE("stereo shows the placement once for each eye, or both eyes in one quad") {
    using enum ScreenSlot;
    using Quads = std::vector<ScreenQuad>;
    // Each half gets 801 / 2 = 400 columns, which leaves the last column empty.
    CHECK(screen_quads(801, 480, {.stereo = Stereo::side_by_side}, true) ==
          Quads{{{0, 0, 400, 240}, left_eye},
                {{40, 240, 320, 240}, bottom},
                {{400, 0, 400, 240}, right_eye},
                {{440, 240, 320, 240}, bottom}});

    const auto top_alone = [](u32 width, Stereo stereo, bool has_right_eye) {
        return screen_quads(width, 240, {.layout = Layout::top_only, .stereo = stereo, .swap_eyes = true},
                            has_right_eye);
    };
    // The full window has the picture at x 200, 400 wide. Halved, that is 100 and 200, and the
    // second quad lies 400 further on.
    CHECK(top_alone(800, Stereo::half_side_by_side, true) ==
          Quads{{{100, 0, 200, 240}, right_eye}, {{500, 0, 200, 240}, left_eye}});
    CHECK(top_alone(400, Stereo::half_side_by_side, false) ==
          Quads{{{0, 0, 200, 240}, left_eye}, {{200, 0, 200, 240}, left_eye}});
    CHECK(top_alone(400, Stereo::anaglyph, true) == Quads{{{0, 0, 400, 240}, both_eyes}});
    CHECK(top_alone(400, Stereo::interlaced, false) == Quads{{{0, 0, 400, 240}, left_eye}});
    CHECK(top_alone(400, Stereo::off, true) == Quads{{{0, 0, 400, 240}, left_eye}});
}
