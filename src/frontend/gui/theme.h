// How the menus look: every colour, kind of type and common measure. Lengths are in points.
#pragma once

#include <cmath>

#include <imgui.h>

#include "base/types.h"

namespace frontend::gui {

using Color = ImU32;

constexpr Color rgba(u8 red, u8 green, u8 blue, u8 alpha = 255) {
    return IM_COL32(red, green, blue, alpha);
}

/// For channels that are multiplied by alpha already.
constexpr Color premultiplied(u8 red, u8 green, u8 blue, u8 alpha) {
    const auto undone = [&](u8 channel) { return static_cast<u8>((channel * 255 + alpha / 2) / alpha); };
    return rgba(undone(red), undone(green), undone(blue), alpha);
}

constexpr Color with_alpha(Color color, u8 alpha) {
    return (color & ~IM_COL32_A_MASK) | Color{alpha} << IM_COL32_A_SHIFT;
}

/// A control's fill, by what the mouse does to it.
struct Fills {
    Color resting, hovered, held;
};

namespace color {
inline constexpr Color none = 0, white = rgba(255, 255, 255);

// Surfaces, from the back to the front.
inline constexpr Color backdrop = rgba(19, 21, 26);
inline constexpr Color bar = rgba(27, 30, 37);
inline constexpr Color window = rgba(32, 36, 44);
inline constexpr Color title_bar = rgba(39, 44, 54);
inline constexpr Color popup = rgba(44, 49, 60);
/// Over a game that stands still behind its menu.
inline constexpr Color veil = rgba(8, 9, 12, 170);
/// Over a window that is behind another.
inline constexpr Color dimming = with_alpha(veil, 130);

inline constexpr Color outline = rgba(255, 255, 255, 26);
inline constexpr Color vacant = rgba(255, 255, 255, 10);
inline constexpr Color well = rgba(21, 23, 29);
inline constexpr Color accent = rgba(62, 123, 240);
inline constexpr Color focus = rgba(140, 180, 255);
inline constexpr Fills control{rgba(50, 56, 68), rgba(63, 71, 86), rgba(74, 83, 100)};
inline constexpr Fills quiet_control{rgba(255, 255, 255, 13), rgba(255, 255, 255, 30),
                                     rgba(255, 255, 255, 44)};
/// Has no background until the mouse is over it.
inline constexpr Fills bare_control{none, rgba(255, 255, 255, 22), rgba(255, 255, 255, 38)};
inline constexpr Fills accent_control{accent, rgba(88, 143, 250), rgba(50, 105, 214)};
/// The empty part of a slider, a switch that is off, and the ring of a box without its tick.
inline constexpr Fills track{rgba(78, 86, 103), rgba(98, 108, 128), rgba(112, 123, 145)};

inline constexpr Color text = rgba(226, 229, 235);
inline constexpr Color strong_text = rgba(248, 249, 251);
inline constexpr Color weak_text = rgba(149, 157, 172);

// What the library says of a game.
inline constexpr Color problem = rgba(230, 160, 80);
inline constexpr Color notable = rgba(220, 180, 100);
inline constexpr Color good = rgba(110, 200, 120);
inline constexpr Color customized = rgba(120, 170, 230);
inline constexpr Color failure = rgba(255, 128, 128);
} // namespace color

enum class Face : u8 { regular, strong, monospace, italic };

struct TextStyle {
    /// The size of the em.
    f32 size = 13;
    Face face = Face::regular;
    Color color = color::text;

    constexpr TextStyle in(Color other) const { return {size, face, other}; }
    constexpr TextStyle sized(f32 other) const { return {other, face, color}; }
};

namespace style {
inline constexpr TextStyle plain;
inline constexpr TextStyle weak = plain.in(color::weak_text);
inline constexpr TextStyle small = plain.sized(12);
inline constexpr TextStyle tiny = plain.sized(11.5f);
inline constexpr TextStyle strong{13, Face::strong, color::strong_text};
inline constexpr TextStyle heading = strong.sized(15);
} // namespace style

inline constexpr f32 control_height = 28;
inline constexpr f32 control_rounding = 6;
inline constexpr f32 panel_rounding = 10;
/// Between neighbours.
inline constexpr ImVec2 spacing{8, 6};
inline constexpr ImVec2 window_padding{16, 14};
/// Between a window and the edge of the screen.
inline constexpr f32 screen_margin = 8;

/// As a width, this means all that is still free in the row.
inline constexpr f32 fill = -1;

/// The toolkit sizes a font from its ascent to its descent, which in ours is this much of the em.
inline constexpr f32 font_height_per_em = 1.21f;

inline f32 font_height(f32 em) {
    return std::round(em * font_height_per_em);
}

/// Sets the looks of what the toolkit paints by itself.
void apply_theme(ImGuiStyle& toolkit);

} // namespace frontend::gui
