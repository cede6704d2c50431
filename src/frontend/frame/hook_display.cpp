/*
 * Moves what the hooks return into a display that lasts beyond the frame. Reports overwrite, while
 * pictures must first pass a check of their size.
 */
#include "frontend/frame/hook_display.h"

namespace frontend {

namespace {

// A 400 by 240 picture needs 384000 bytes. Without the lower bound, an empty picture with a zero
// side would pass.
bool is_well_formed(const Picture& picture) {
    const auto fits = [](u32 side) { return side >= 1 && side <= 16384; };
    return fits(picture.width) && fits(picture.height) &&
           picture.rgba.size() == u64{picture.width} * picture.height * 4;
}

} // namespace

void show_report(HookDisplay& display, std::optional<Notice>& notice, HookFrameReport report, Instant now) {
    // A field the report leaves empty clears what was shown before.
    display.marks = std::move(report.marks);
    display.corner_text = std::move(report.corner_text);
    display.banner_text = std::move(report.banner_text);
    display.pointer = std::move(report.pointer);
    if (report.notification) notice = Notice{std::move(*report.notification), now};
}

void show_pictures(HookDisplay& display, std::optional<Picture> top, std::optional<Picture> bottom) {
    if (top && is_well_formed(*top)) display.top_image = std::move(*top);
    if (bottom && is_well_formed(*bottom)) display.bottom_image = std::move(*bottom);
}

} // namespace frontend
