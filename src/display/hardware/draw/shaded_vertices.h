// Brings triangles to the GPU that the CPU has shaded, clipped and culled already.
#pragma once

#include "display/hardware/draw/recorded_draw.h"
#include "gpu/fragment/fragment_state.h"
#include "gpu/vertex/vertex.h"

namespace display {

/// They are drawn with a viewport over the draw's whole buffer.
base::Result<VertexInput> upload_index_data(UploadRing& ring, const gpu::AssembledTriangles& triangles,
                                            const gpu::FragmentState& state);

} // namespace display
