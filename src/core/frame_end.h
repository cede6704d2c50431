// What happens between two video frames: the console's clock moves on, posted framebuffers are shown and the
// vertical blanks fire. Also the rule for when a blended picture may stand between two of the title's own.
#pragma once

#include <functional>
#include <optional>

#include "gpu/interpolation/report.h"
#include "gpu/screen_image.h"

namespace core {

struct System;

/// Kept only while frames are interpolated. It starts afresh whenever interpolation is switched on or off.
struct InbetweenSchedule {
    u64 frames_presented = 0;
    /// `frames_presented` when the top screen last showed a new picture, and where that picture is.
    u64 last_change = 0;
    std::optional<gpu::ScreenLocation> last_location;
    std::optional<gpu::InterpolationReport> last_report;
    /// This frame has an in-between picture worth showing.
    bool show_inbetween = false;
    /// The title draws every frame, so the in-between picture and the title's own must both be shown in this
    /// one.
    bool doubles_frame_rate = false;
    u64 inbetween_frames = 0;
};

/// What the renderer should do about in-between pictures from now on.
enum class PacingVerdict : u8 { carry_on, interpolate, stop_interpolating };

/// Judges one frame by what its top screen shows. `close_picture` is called only for a new picture.
PacingVerdict pace_frame(InbetweenSchedule& pacing, const std::optional<gpu::ScreenLocation>& top_screen,
                         u64 program_id, const std::function<gpu::InterpolationReport()>& close_picture);

/// Called by `run_frame`, which has set the end of the next frame before.
void end_of_frame(System& system);

} // namespace core
