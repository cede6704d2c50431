// The signs that only the console's own font has, from U+E000 on: its buttons, two faces, the weather and a
// wheel that turns while something takes its time.
#include "core/services/shared_font/glyphs.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <string_view>

namespace core {

namespace {

/// In pixels from the middle of a sign; y goes down.
struct Point {
    f32 x, y;
};

using Line = std::vector<Point>;

// Signs are drawn on a square of 20 by 20 pixels, so coordinates run from -10 to 10 both ways.
constexpr f32 radius = 10;
constexpr u32 size = 2 * static_cast<u32>(radius);

f32 distance(Point a, Point b) {
    return std::hypot(a.x - b.x, a.y - b.y);
}

f32 distance_to_segment(Point point, Point from, Point to) {
    const Point along{to.x - from.x, to.y - from.y};
    const f32 square = along.x * along.x + along.y * along.y;
    // How far along the segment the point's projection falls, 0 at `from` and 1 at `to`. The ends
    // must differ, or this divides by zero. Clamping makes points past an end measure to that end,
    // which rounds off the strokes: from (5, 4) to the segment (0, 0) to (2, 0), the share 2.5
    // becomes 1 and the distance is 5.
    const f32 share = ((point.x - from.x) * along.x + (point.y - from.y) * along.y) / square;
    const f32 nearest = std::clamp(share, 0.0f, 1.0f);
    return distance(point, {from.x + nearest * along.x, from.y + nearest * along.y});
}

bool in_disc(Point point, Point middle, f32 disc_radius) {
    return distance(point, middle) <= disc_radius;
}

bool on_line(Point point, const Line& line, f32 half_width) {
    for (size_t i = 1; i < line.size(); ++i)
        if (distance_to_segment(point, line[i - 1], line[i]) <= half_width) return true;
    return false;
}

bool on_letter(Point point, char letter) {
    constexpr f32 half_width = 1.1f;
    const auto on = [&](const Line& line) { return on_line(point, line, half_width); };
    // The upper bowl is common to B and R; R is the default case below.
    const bool on_bowl = on({{-3, -5}, {1, -5}, {3, -3.8f}, {3, -1.4f}, {1, 0}, {-3, 0}});
    switch (letter) {
    case 'A': return on({{-4, 5}, {0, -5.5f}, {4, 5}}) || on({{-2.8f, 2.4f}, {2.8f, 2.4f}});
    case 'B': return on_bowl || on({{-3, -5}, {-3, 5}, {1.4f, 5}, {3.6f, 3.7f}, {3.6f, 1.3f}, {1.4f, 0}});
    case 'X': return on({{-3.8f, -5}, {3.8f, 5}}) || on({{3.8f, -5}, {-3.8f, 5}});
    case 'Y': return on({{-4, -5}, {0, 0.2f}, {4, -5}}) || on({{0, 0.2f}, {0, 5}});
    case 'L': return on({{-2.6f, -5}, {-2.6f, 5}, {3.2f, 5}});
    default: return on_bowl || on({{-3, -5}, {-3, 5}}) || on({{0, 0}, {3.6f, 5}});
    }
}

// The letter is left blank in a filled disc.
bool on_button(Point point, char letter) {
    return in_disc(point, {0, 0}, radius) && !on_letter(point, letter);
}

bool on_face(Point point, bool happy) {
    const Line mouth = happy ? Line{{-5, 2}, {-3, 4.4f}, {0, 5.4f}, {3, 4.4f}, {5, 2}}
                             : Line{{-4, 6}, {-2, 4.2f}, {0, 3.7f}, {2, 4.2f}, {4, 6}};
    // Folds the left half onto the right, so one eye and one brow stand for two. The mouth is
    // given at full width and takes the unfolded point.
    const Point mirrored{std::abs(point.x), point.y};
    const bool on_eye = in_disc(mirrored, {3.6f, -1.6f}, 1.5f);
    const bool on_brow = !happy && on_line(mirrored, {{1.4f, -3.6f}, {6, -6}}, 0.9f);
    return in_disc(point, {0, 0}, radius) && !on_eye && !on_brow && !on_line(point, mouth, 0.9f);
}

bool on_sun(Point point) {
    constexpr f32 between_rays = std::numbers::pi_v<f32> / 4;
    // Turns the point by whole eighths of a circle until it is within 22.5 degrees of the x axis,
    // so testing one ray covers eight. A point at 50 degrees, for instance, is tested at 5.
    const f32 angle = std::remainder(std::atan2(point.y, point.x), between_rays);
    const f32 from_middle = distance(point, {0, 0});
    const Point turned{from_middle * std::cos(angle), from_middle * std::sin(angle)};
    return from_middle <= 4.8f || on_line(turned, {{7.2f, 0}, {9, 0}}, 0.9f);
}

bool on_cloud(Point point) {
    return in_disc(point, {-5.2f, 2.4f}, 4.2f) || in_disc(point, {-0.6f, -1.4f}, 5.6f) ||
           in_disc(point, {5.4f, 2}, 4.4f) || on_line(point, {{-5.2f, 4.4f}, {5.4f, 4.4f}}, 2.1f);
}

bool on_umbrella(Point point) {
    // Repeats the same round bite every 6.6 pixels, which scallops the canopy's lower edge. The
    // middle bite reaches up to y = 1.4 - 3.4 = -2, just where the stick begins.
    const f32 from_rib = std::remainder(point.x, 6.6f);
    const bool on_canopy = in_disc(point, {0, 0}, radius) && !in_disc({from_rib, point.y}, {0, 1.4f}, 3.4f);
    const Line stick = {{0, -2}, {0, 7}, {1, 8.6f}, {2.6f, 8.6f}, {3.6f, 7}};
    return (on_canopy && point.y <= 0) || on_line(point, stick, 0.9f);
}

/// Eight dots, of which the darkest is `turn` steps clockwise from the top.
f32 wheel_ink(Point point, u32 turn) {
    constexpr u32 dots = 8;
    for (u32 behind = 0; behind < dots; ++behind) {
        // Adding `dots` keeps the unsigned difference from wrapping. With `turn` 0 and `behind` 1
        // this is seven steps, the dot just left of the top, with ink 7/8. Neighbouring dots do
        // not overlap, so the first hit is the only one.
        const f32 angle = 2 * std::numbers::pi_v<f32> * static_cast<f32>(turn + dots - behind) / dots;
        const Point dot{7.6f * std::sin(angle), -7.6f * std::cos(angle)};
        if (in_disc(point, dot, 2.3f)) return 1 - static_cast<f32>(behind) / dots;
    }
    return 0;
}

// Gives ink from 0 to 1; the yes-or-no shapes convert to one of the two. `sign` must not be below
// U+E000, since it indexes the letters, and a sign without a case is drawn as a wheel.
f32 ink_of(char16_t sign, Point point) {
    constexpr std::string_view buttons = "ABXYLR";
    if (sign < 0xE000 + buttons.size()) return on_button(point, buttons[sign - 0xE000]);
    switch (sign) {
    case 0xE008: return on_face(point, true);
    case 0xE009: return on_face(point, false);
    case 0xE00C: return on_sun(point);
    case 0xE00D: return on_cloud(point);
    case 0xE00E: return on_umbrella(point);
    default: return wheel_ink(point, sign - 0xE020);
    }
}

// Averages 16 evenly spaced samples to smooth the edges. They sit symmetrically about the middle:
// the first is at 0 - 10 + 0.125 = -9.875, the last at 9.875. If 8 of them hit a shape, the pixel
// gets half of `full_ink`.
u8 shade_of_pixel(char16_t sign, u32 x, u32 y) {
    constexpr u32 samples = 4;
    const auto place = [](u32 pixel, u32 sample) {
        return static_cast<f32>(pixel) - radius + (static_cast<f32>(sample) + 0.5f) / samples;
    };
    f32 ink = 0;
    for (u32 i = 0; i < samples; ++i)
        for (u32 k = 0; k < samples; ++k) ink += ink_of(sign, {place(x, i), place(y, k)});
    return static_cast<u8>(std::lround(ink * full_ink / (samples * samples)));
}

GeneratedGlyph draw(char16_t sign) {
    constexpr u32 top = 2;
    // The advance is two more than the drawn width, and `left` is 1, which leaves a blank pixel on
    // either side.
    GeneratedGlyph glyph{.code_point = sign, .left = 1, .glyph_width = size, .char_width = size + 2};
    for (u32 y = 0; y < size; ++y)
        for (u32 x = 0; x < size; ++x) glyph.pixels[top + y][x] = shade_of_pixel(sign, x, y);
    return glyph;
}

} // namespace

std::vector<GeneratedGlyph> draw_console_signs() {
    // A sign added here also needs a case in `ink_of`. The list ascends, and `plan_maps` joins
    // only neighbours whose code points follow one another.
    constexpr std::u16string_view signs =
        u"\uE000\uE001\uE002\uE003\uE004\uE005\uE008\uE009\uE00C\uE00D\uE00E"
        u"\uE020\uE021\uE022\uE023\uE024\uE025\uE026\uE027";
    std::vector<GeneratedGlyph> glyphs;
    for (const char16_t sign : signs) glyphs.push_back(draw(sign));
    return glyphs;
}

} // namespace core
