// From a source's frame to the bytes that a title receives: scaled, flipped, coloured by the effect, encoded
// and trimmed. All arithmetic is in single floats, and gives the same bytes on every computer.
#pragma once

#include "core/host_sources.h"
#include "core/services/camera/cam.h"

namespace core {

/// Without a frame the camera sees black. A `trim` that would leave nothing of the picture is ignored. Only
/// the first `max_bytes` are made, so the context's size may be anything.
std::vector<u8> take_picture(const CameraFrame* frame, const CameraContext& context, CameraTrim trim,
                             u64 max_bytes);

} // namespace core
