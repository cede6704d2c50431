// Takes one draw from the console's registers to commands for the computer's GPU. Emulation thread.
//
//     fixed_state.h       viewport, tests and blending      fragment_block.h   what the fragment shader reads
//     lookup_tables.h     lighting, procedural, fog tables  block_cache.h      spares uploading a block again
//     vertex_input.h      vertices for the GPU to shade     vertex_arrays.h    keeps their arrays on the GPU
//     shaded_vertices.h   vertices that the CPU shaded      recorded_draw.h    all of the above, gathered
//     recorder.h          writes the commands               ../pipelines/      shaders, and their compiling
#pragma once

#include "display/hardware/draw/fragment_block.h"
#include "display/hardware/draw/lookup_tables.h"
#include "display/hardware/draw/recorder.h"
#include "display/hardware/draw/vertex_input.h"
#include "display/hardware/parts.h"
#include "display/hardware/pipelines/pipeline_store.h"

namespace display {

class Draws {
public:
    /// With a program id the compiled pipelines are kept for the title's next start. The GPU must be idle
    /// when the result is destroyed.
    static base::Result<std::unique_ptr<Draws>> create(RendererParts& parts, std::optional<u64> program_id);

    /// If this fails, nothing was drawn.
    base::Result<void> draw(gpu::GpuMemoryView& view, const gpu::HardwareDrawInput& input);

    void forget_guest_memory() { arrays.forget_guest_memory(); }

    VkPipelineCache pipeline_cache() const { return pipelines->pipeline_cache(); }

private:
    Draws(RendererParts& renderer, std::unique_ptr<PipelineStore> store, VertexArrayCache cache);

    base::Result<VertexInput> upload_vertices(const gpu::GpuMemoryView& view,
                                              const gpu::HardwareDrawInput& input);
    base::Result<VkPipeline> choose_pipeline(const gpu::HardwareDrawInput& input, const FragmentWords& words,
                                             const ColorOutput& output);
    base::Result<RecordedDraw> prepare(const gpu::GpuMemoryView& view, const gpu::HardwareDrawInput& input,
                                       const BoundTextures& textures, const Placement& placement);
    base::Result<void> queue_inbetween(const RecordedDraw& draw, const TextureViews& views,
                                       PassTargets targets);

    RendererParts& parts;
    const std::unique_ptr<PipelineStore> pipelines;
    VertexArrayCache arrays;
    VertexUploads vertex_uploads{parts.settings, parts.submissions, arrays};
    LookupTableUploads lookup_tables{parts.settings, parts.submissions};
    BlockCache<FragmentBlock> fragment_blocks;
    DrawRecorder recorder{parts.device, parts.submissions, pipelines->layout()};

    /// The draws of one batch for the picture in between. A draw's index is its ticket in the passes' queue.
    std::vector<RecordedDraw> inbetween_draws;
    std::optional<u64> inbetween_batch;
};

} // namespace display
