// Brings to the GPU what it needs to shade a draw's vertices itself: the program, its uniforms, the vertex
// data in the title's own formats, and the indices.
#pragma once

#include "display/hardware/draw/block_cache.h"
#include "display/hardware/draw/vertex_arrays.h"
#include "gpu/draw/hardware_draw_input.h"
#include "gpu/renderer.h"

namespace display {

/// As gpu/shader/glsl/head.glsl declares it.
struct Shading {
    /// Where an input register lies in the vertex data. All zero for one that has its default.
    struct Attribute {
        u32 array_offset, stride;
        u8 offset;
        gpu::AttributeType type;
        u16 components;
        u32 padding;
    };

    std::array<gpu::Vec4, gpu::float_uniform_count> floats;
    std::array<std::array<i32, 4>, 4> integers;
    u32 bools, entry;
    std::array<u32, 2> padding;
    gpu::OutputMapTable semantics;
    gpu::Vec4 depth_map;
    gpu::Viewport viewport;
    std::array<Attribute, 16> attributes;
    gpu::InputRecord defaults;
};

static_assert(sizeof(Shading) == 2256);

/// How many indices or vertices make whole triangles.
u32 drawn_elements(const gpu::GpuShadedVertices& vertices);

class VertexUploads {
public:
    VertexUploads(const RendererSettings& chosen, Submissions& batches, VertexArrayCache& cache)
        : settings(chosen), submissions(batches), arrays(cache) {}

    /// When a draw is repeated for the picture between two frames, it uses the vertex data and indices of the
    /// first time again.
    base::Result<VertexInput> prepare_vertex_input(const gpu::GpuMemoryView& view,
                                                   const gpu::GpuShadedVertices& vertices,
                                                   const gpu::DepthMap& depth_map, gpu::PictureMode mode);
    void forget_twin() { twin.reset(); }

private:
    /// Where a draw's vertex data will lie, before any of it is copied.
    struct DataLayout {
        bool cached = false; ///< all of it is in the `VertexArrayCache`
        u64 size = 0;
        std::array<u32, gpu::reg::attribute_buffer_count> array_offsets{};

        bool operator==(const DataLayout&) const = default;
    };
    struct Twin {
        u64 batch = 0;
        DataLayout layout;
        VertexInput input;
    };
    struct UploadedProgram {
        u64 hash = 0;
        BufferRange range;
    };

    base::Result<BufferRange> upload_program(const gpu::ShaderUnit& unit);
    DataLayout lay_out_arrays(const gpu::GpuMemoryView& view, const gpu::VertexWorkspace& workspace,
                              u16 inputs);
    DataLayout lay_out_records(size_t count, u16 inputs);
    base::Result<BufferRange> upload_data(const gpu::GpuMemoryView& view,
                                          const gpu::GpuShadedVertices& vertices, const DataLayout& layout);

    const RendererSettings& settings;
    Submissions& submissions;
    VertexArrayCache& arrays;
    BlockCache<Shading> shading;
    std::optional<Twin> twin;

    std::optional<u64> programs_batch;
    std::vector<UploadedProgram> programs;
};

} // namespace display
