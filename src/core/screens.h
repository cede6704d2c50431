// The two screens as pictures for the front end, which asks between frames: converted from the framebuffers
// in guest memory, or taken from the hardware renderer when it holds them.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "gpu/screen_image.h"

namespace core {

struct System;

enum class Screen : u8 { top, bottom };
/// Only the top screen has a right eye.
enum class Eye : u8 { left, right };

constexpr u32 screen_width(Screen screen) {
    return screen == Screen::top ? gpu::top_screen_width : gpu::bottom_screen_width;
}

struct ShownScreens {
    /// The title has blanked both screens, through the GPU service.
    bool force_black = false;
    /// Where the renderer held the top screen, the bottom screen and the right eye when last asked.
    std::array<std::optional<gpu::ScreenLocation>, 3> remembered;
};

/// Where the hardware renderer holds the picture that the screen shows, if it does.
std::optional<gpu::ScreenLocation> framebuffer_info(System& system, Screen screen, Eye eye = Eye::left);

/// The screen's width by 240 RGBA8 pixels, top row first; all zero when it shows nothing.
std::vector<u8> software_screen_pixels(System& system, Screen screen, Eye eye = Eye::left);

/// The screen as pixels in the computer's memory, at the renderer's scale. A picture that the renderer holds
/// comes one request late, so that nobody has to wait for the GPU.
gpu::ScreenImage screen_image(System& system, Screen screen, Eye eye = Eye::left);

/// Whether the top screen has a picture of its own for the right eye.
bool shows_two_eyes(const System& system);

/// If the presenter can show the renderer's images as they are, this is the screen's image, or the in-between
/// one when it is due. Otherwise it is `screen_image`.
gpu::ScreenImage present_screen_image(System& system, Screen screen, Eye eye = Eye::left);

/// Nothing unless the title shows two eyes and the presenter can show the renderer's own images.
std::optional<gpu::ScreenImage> right_eye_image(System& system);

/// The renderer's picture of the screen, or its in-between picture, read back at once.
std::optional<gpu::ScreenImage> hw_screen_image(System& system, Screen screen, bool inbetween);

} // namespace core
