// Software draws of the running command list that wait to be carried out together. Most of a title's draws
// are too small to share among the cores, but a few dozen together are not. The title cannot tell: the draws
// are finished before the GPU reads any of their buffers' bytes, and before the list ends. Emulation thread.
#pragma once

#include <list>
#include <memory>
#include <vector>

#include "gpu/draw/draw.h"
#include "gpu/fragment/fragment_state.h"
#include "gpu/memory_view.h"
#include "gpu/raster/buffer_rows.h"

namespace gpu {

class DrawQueue {
public:
    /// While the queue lives, it is the `Gpu`'s `draw_queue`, and the view tells it before memory is read.
    DrawQueue(Gpu&, GpuMemoryView&);
    DrawQueue(const DrawQueue&) = delete;
    ~DrawQueue();

    /// Both copy whatever the next commands may change.
    void add(const Registers&, LocatedInputs, const Viewport&, const FragmentState&);
    void add(AssembledTriangles, const FragmentState&);

    /// Afterwards guest memory holds all that was drawn.
    void finish();

private:
    struct UnreadVertices;
    struct WaitingDraw;

    template <class Tables> using Copies = std::list<Tables, base::FrameAllocator<Tables>>;

    struct Waiting {
        std::vector<std::unique_ptr<WaitingDraw>> draws;
        std::vector<TiledBuffer> buffers; ///< no two overlap

        // The draws share one copy of a table until the table changes.
        Copies<LightingLuts> lighting_luts;
        Copies<ProctexLuts> proctex_luts;
        Copies<FogLut> fog_luts;

        u64 elements = 0, texels = 0;
    };

    void add(std::unique_ptr<WaitingDraw>, u64 elements);
    bool needs_to_be_alone(const FragmentState&) const;
    void claim_buffers(const FragmentState&);
    void copy_tables(FragmentState&);
    bool is_full() const;
    void before_read(GuestRange);

    Gpu& gpu;
    GpuMemoryView& view;
    Waiting waiting;
};

} // namespace gpu
