// What the hooks last asked to be shown, kept from frame to frame.
#pragma once

#include "frontend/hooks.h"
#include "frontend/ui/state.h"
#include "gpu/screen_image.h"

namespace frontend {

struct HookDisplay {
    /// Shown in place of the console's screens while `frame_shown`.
    Picture top_image = blank_screen(gpu::top_screen_width);
    Picture bottom_image = blank_screen(gpu::bottom_screen_width);
    /// Whether the last frame came from the hooks.
    bool frame_shown = false;
    /// How many frames in a row the hooks' overlay has held the console still.
    u32 overlay_frames = 0;

    std::vector<HookMark> marks;
    std::optional<std::string> corner_text, banner_text;
    std::optional<HookPointer> pointer;

private:
    static Picture blank_screen(u32 width) {
        return {std::vector<u8>(width * gpu::screen_height * 4), width, gpu::screen_height};
    }
};

/// Replaces the marks and texts. Only a report with a notification replaces the notice.
void show_report(HookDisplay& display, std::optional<Notice>& notice, HookFrameReport report, Instant now);

/// A picture whose bytes do not match its size is dropped, and the old one stays.
void show_pictures(HookDisplay& display, std::optional<Picture> top, std::optional<Picture> bottom);

} // namespace frontend
