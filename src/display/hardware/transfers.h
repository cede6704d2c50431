// A display transfer from surface to surface. One into a display buffer ends the title's frame, so it also
// submits the batch, with the copies that the screens and guest memory will ask for.
#pragma once

#include "display/hardware/parts.h"

namespace gpu {
struct DisplayTransfer;
}

namespace display {

/// False when no surface holds the input, or when input and output overlap.
base::Result<bool> transfer_surfaces(RendererParts& parts, gpu::GpuMemoryView& view,
                                     const gpu::DisplayTransfer& transfer);

} // namespace display
