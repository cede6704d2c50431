// A texture copy from surface to surface, for titles that copy what they have just drawn into a texture: it
// keeps its resolution, and the processor does not wait for the GPU.
#pragma once

#include "display/hardware/parts.h"

namespace gpu {
struct TextureCopy;
}

namespace display {

/// False unless whole tiles are copied out of a color surface that holds their newest picture.
base::Result<bool> copy_between_surfaces(RendererParts& parts, gpu::GpuMemoryView& view,
                                         const gpu::TextureCopy& copy);

} // namespace display
