// What a draw's vertices are gathered into. The `Gpu` keeps it from draw to draw, so that none allocates.
#pragma once

#include "base/frame_vector.h"
#include "base/zeroed_memory.h"
#include "gpu/memory_view.h"
#include "gpu/vertex/layout.h"

namespace gpu {

/// Where a renderer that shades by itself finds one input register.
struct GpuSource {
    u32 raw_buffer = 0;
    u32 stride = 0;
    AttributeLayout attribute;
};

struct VertexWorkspace {
    LayoutCache layouts;
    std::vector<u8> index_bytes;

    // For shading on the computer's GPU: the guest's buffers as they are, each from the least vertex used.
    std::array<std::optional<GpuSource>, 16> gpu_sources;
    std::vector<GuestRange> raw_buffers;
    InputRecord gpu_template{};

    // For shading here: every vertex that is used, once.
    base::FrameVector<u32> unique;         ///< vertex numbers, in the order of first use
    base::FrameVector<u32> remapped;       ///< for each index, its vertex's position in `unique`
    base::FrameVector<InputRecord> inputs; ///< one for each of `unique`

    /// By vertex number. A slot counts only while its stamp is this draw's, so none is ever cleared.
    struct Slot {
        u32 stamp = 0;
        u32 position = 0;
    };
    std::vector<Slot> slots;
    u32 stamp = 0;

    // For shading ahead: the copied buffers of one list's draws, one after the other.
    base::ZeroedArray<u8> captures;
    size_t captured_size = 0;
};

} // namespace gpu
