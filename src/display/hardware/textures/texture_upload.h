// Brings texels from the processor's memory into a new image. Emulation thread.
#pragma once

#include "display/hardware/batch/submissions.h"

namespace display {

/// `texels` is RGBA8 and holds all levels, the largest first, each half as wide and high as the one before.
/// Ends the open render pass.
base::Result<ImageRecord> stage_texture_upload(const Device& device, Submissions& submissions,
                                               std::span<const std::byte> texels, u32 width, u32 height,
                                               u32 levels);

} // namespace display
