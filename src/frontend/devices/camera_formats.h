// What the computer's cameras deliver: which of their formats suits us, and how a frame becomes RGB.
#pragma once

#include <span>
#include <string>

#include "core/host_sources.h"
#include "platform/camera.h"

namespace frontend {

/// The size nearest to 640 by 480; of those the best encoding, and then the rate nearest to 30.
std::optional<platform::CameraFormat> best_format(std::span<const platform::CameraFormat> offered);

/// "640x480 YUYV at 30 frames a second".
std::string format_text(const platform::CameraFormat& format);

/// Nothing for a frame that is too short or does not decode. A JPEG keeps its own size.
std::optional<core::CameraFrame> frame_to_rgb(const platform::CameraFormat& format,
                                              std::span<const u8> bytes);

} // namespace frontend
