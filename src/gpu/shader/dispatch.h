// Runs a shader unit over the records of a draw, on the fastest executor that fits: compiled code, the batch
// shader, or the interpreter while NaNs are traced. All give the same results.
#pragma once

#include <span>
#include <vector>

#include "gpu/shader/emit.h"
#include "gpu/shader/output_sink.h"
#include "gpu/shader/unit.h"

namespace gpu {

struct CompiledProgram;

/// Made once for a draw; then any number of threads may call it at once for different chunks.
class ShaderStage {
public:
    /// The unit must outlive it, unchanged.
    explicit ShaderStage(const ShaderState&);

    /// Registers that the program does not write are zero.
    void shade_vertices(std::span<const InputRecord>, const OutputSink&) const;

    /// For each input, the triangles that its invocation emits.
    std::vector<EmittedTriangles> run_geometry_shader(std::span<const InputRecord>) const;

private:
    bool runs_compiled() const;

    const ShaderState& unit;
    const bool tracing_nans;
    std::shared_ptr<CompiledProgram> compiled;
};

} // namespace gpu
