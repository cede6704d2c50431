// Reads a draw's indices and vertices out of guest memory into the workspace. Nothing here fails: what is not
// mapped reads as zeros.
#pragma once

#include "gpu/vertex/workspace.h"

namespace gpu {

/// The physical address from which the index buffer and all attribute buffers are counted.
u32 attribute_base_address(const Registers&);

bool has_wide_indices(const Registers&);

/// Fills `index_bytes`.
void load_index_buffer(const Registers&, const GpuMemoryView&, VertexWorkspace&);

/// Fills `unique` and `inputs`, and for an indexed draw, whose indices are loaded, `remapped`.
void load_vertex_attributes(const Registers&, const GpuMemoryView&, const VertexLayout&, VertexWorkspace&,
                            bool indexed);

/// A draw's vertices, found in guest memory but not read yet.
struct LocatedVertices {
    VertexLayout layout;
    std::array<const u8*, reg::attribute_buffer_count> bytes{}; ///< of vertex `first` in each buffer
    u32 first = 0;
    base::FrameVector<u32> unique;                   ///< vertex numbers
    std::optional<base::FrameVector<u32>> positions; ///< for each index, where in `unique` its vertex is

    size_t elements() const { return positions ? positions->size() : unique.size(); }
};

/// `load_vertex_attributes` in two steps, of which any thread may take the second. Nothing when a buffer does
/// not lie in VRAM or FCRAM.
std::optional<LocatedVertices> locate_vertices(const Registers&, const GpuMemoryView&, const VertexLayout&,
                                               VertexWorkspace&, bool indexed);
/// The records of `unique` from `first` on.
base::FrameVector<InputRecord> fetch_vertices(const LocatedVertices&, size_t first, size_t count);

/// A draw's indices and buffers, copied out of guest memory.
struct CapturedVertices {
    VertexLayout layout;
    std::array<const u8*, reg::attribute_buffer_count> bytes{}; ///< of vertex `first` in each buffer
    u32 first = 0, last = 0;
    std::vector<u8> index_bytes; ///< empty for a draw without indices
};

/// Appends the buffers to `captures`. Gives nothing when a buffer does not lie in VRAM or FCRAM, when the
/// indices use little of it, or when `captures` is full.
std::optional<CapturedVertices> capture_vertices(const Registers&, const GpuMemoryView&, const VertexLayout&,
                                                 VertexWorkspace&, bool indexed);

/// May be called on any thread.
LocatedVertices locate_vertices(const Registers&, const CapturedVertices&);

/// Fills `gpu_sources`, `raw_buffers` and `gpu_template`, and gives the number of the vertex that the raw
/// buffers start with. Nothing when they are too large or do not lie in VRAM or FCRAM.
std::optional<u32> locate_raw_buffers(const Registers&, const GpuMemoryView&, const VertexLayout&,
                                      VertexWorkspace&, bool indexed);

} // namespace gpu
