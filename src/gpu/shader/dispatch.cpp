/*
 * Chooses an executor when the stage is made and routes each chunk of vertex or geometry records
 * to it. The compiled program is requested only while NaN tracing is off, so a null `compiled`
 * means the batch shader, or the interpreter when tracing. The methods are const and build their
 * executor anew in each call, so calls share no mutable state of the stage.
 */
#include "gpu/shader/dispatch.h"

#include "gpu/log.h"
#include "gpu/shader/batch.h"
#include "gpu/shader/interpreter.h"
#include "gpu/shader/jit/compile_service.h"
#include "gpu/shader/jit/compiled_shader.h"

namespace gpu {

ShaderStage::ShaderStage(const ShaderState& shader_unit)
    : unit(shader_unit), tracing_nans(nan_log.enabled(base::LogLevel::trace)) {
    if (!tracing_nans && shader_jit_enabled()) compiled = CompileService::shared().compiled_program(unit);
}

/// A program can be retired in the middle of a draw.
bool ShaderStage::runs_compiled() const {
    return compiled && !compiled->interpreter_only;
}

void ShaderStage::shade_vertices(std::span<const InputRecord> inputs, const OutputSink& sink) const {
    if (runs_compiled()) return CompiledShader(unit, *compiled).shade_vertices(inputs, sink);
    if (!tracing_nans) return BatchShader(unit).shade_vertices(inputs, sink);

    InterpreterState state;
    for (const InputRecord& input : inputs) {
        state.inputs = input;
        run_interpreter(unit, state);
        // The next input reuses `state`, so the sink must be done with this record when it
        // returns.
        sink({&state.outputs, 1});
    }
}

std::vector<EmittedTriangles> ShaderStage::run_geometry_shader(std::span<const InputRecord> inputs) const {
    std::vector<EmittedTriangles> triangles;
    triangles.reserve(inputs.size());
    if (runs_compiled()) {
        CompiledShader(unit, *compiled).run_geometry(inputs, triangles);
    } else if (!tracing_nans) {
        BatchShader(unit).run_geometry(inputs, triangles);
    } else {
        InterpreterState state;
        for (const InputRecord& input : inputs) {
            EmitBuffer emit;
            state.inputs = input;
            run_interpreter(unit, state, &emit);
            // Pushed even when nothing was emitted, so that entry i belongs to input i.
            triangles.push_back(std::move(emit.triangles));
        }
    }
    return triangles;
}

} // namespace gpu
