// Runs compiled code over records, four at a time. A group that bails out is run again by the batch shader,
// and code whose groups do so too often is retired. One object serves one thread.
#pragma once

#include "gpu/shader/batch.h"
#include "gpu/shader/jit/compile.h"
#include "gpu/shader/jit/runtime.h"

namespace gpu {

class CompiledShader {
public:
    /// The code is that of the unit's program and entry point. Both must outlive this.
    CompiledShader(const ShaderState&, CompiledProgram&);

    void shade_vertices(std::span<const InputRecord>, const OutputSink&);

    /// Appends one list for each input.
    void run_geometry(std::span<const InputRecord>, std::vector<EmittedTriangles>& triangles);

private:
    void for_each_group(std::span<const InputRecord>, auto visit);
    bool run_group(std::span<const InputRecord>);
    BatchShader& fall_back();
    void retire_if_it_bails_out_often(u64 groups);

    const ShaderState& unit;
    CompiledProgram& compiled;
    jit::JitState state;
    std::unique_ptr<BatchShader> batch; ///< made for the first group that bails out
    u64 bail_outs = 0;
};

} // namespace gpu
