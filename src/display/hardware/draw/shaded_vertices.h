// Uploads triangles that the CPU has already shaded, clipped and culled.
#pragma once

#include "display/hardware/draw/recorded_draw.h"
#include "gpu/fragment/fragment_state.h"
#include "gpu/vertex/vertex.h"

namespace display {

/// They are drawn with a viewport over the draw's whole buffer.
base::Result<VertexInput> upload_index_data(UploadRing& ring, const gpu::AssembledTriangles& triangles,
                                            const gpu::FragmentState& state);

} // namespace display
