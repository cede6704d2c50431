// Reads a draw's indices and vertices out of guest memory into the workspace. Nothing here fails: what is not
// mapped reads as zeros.
#pragma once

#include "gpu/vertex/workspace.h"

/// The physical address from which the index buffer and all attribute buffers are counted.
u32 attribute_base_address(const Registers&);

bool has_wide_indices(const Registers&);

/// Fills `index_bytes`.
void load_index_buffer(const Registers&, const GpuMemoryView&, VertexWorkspace&);

/// Fills `unique` and `inputs`, and for an indexed draw, whose indices are loaded, `remapped`.
void load_vertex_attributes(const Registers&, const GpuMemoryView&, const VertexLayout&, VertexWorkspace&,
                            bool indexed);

/// Fills `gpu_sources`, `raw_buffers` and `gpu_template`, and gives the number of the vertex that the raw
/// buffers start with. Nothing when they are too large or do not lie in VRAM or FCRAM.
std::optional<u32> locate_raw_buffers(const Registers&, const GpuMemoryView&, const VertexLayout&,
                                      VertexWorkspace&, bool indexed);
