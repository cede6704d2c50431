// Runs a shader program on eight invocations in lock-step, with the interpreter's results in every lane.
// Where lanes part ways, each side goes on by itself on a copy of the registers. One object serves one
// thread.
#pragma once

#include "gpu/shader/batch_state.h"
#include "gpu/shader/emit.h"
#include "gpu/shader/flow.h"
#include "gpu/shader/output_sink.h"

namespace gpu {

/// The widest kernel that this processor can run.
BatchKernel best_batch_kernel();

class BatchShader {
public:
    /// The unit must outlive it, unchanged.
    explicit BatchShader(const ShaderState&, BatchKernel = best_batch_kernel());

    void shade_vertices(std::span<const InputRecord>, const OutputSink&);

    /// Appends one list for each input.
    void run_geometry(std::span<const InputRecord>, std::vector<EmittedTriangles>& triangles);

private:
    /// Lanes that have taken the same way so far. The others are computed too, and never looked at.
    struct Path {
        BatchState state;
        Flow flow;
        u32 lanes;
    };

    /// Where one batch's results go: a record for each lane, or a buffer to emit into.
    struct Results {
        std::span<OutputRecord> outputs;
        std::span<EmitBuffer> emit;
    };

    void shade_batch(std::span<const InputRecord>, const Results&);
    void load_batch_inputs(std::span<const InputRecord>);
    void run_path(const Results&);
    void branch_on_flags(const DecodedInstruction&);
    void emit(const DecodedInstruction&, std::span<EmitBuffer>) const;
    void store_outputs(std::span<OutputRecord>) const;

    const ShaderState& unit;
    const ProgramInfo& program;
    const BatchKernel kernel;
    BatchUniforms uniforms;
    Path path;
    std::vector<Path> waiting; ///< at most seven
};

} // namespace gpu
