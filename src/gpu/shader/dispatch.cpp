#include "gpu/shader/dispatch.h"

#include "gpu/log.h"
#include "gpu/shader/batch.h"
#include "gpu/shader/interpreter.h"

namespace gpu {

namespace {

/// Borrows the unit's analysis, since workers would fight over its reference count; else `own` keeps one.
const ProgramInfo& program_of(const ShaderUnit& unit, std::shared_ptr<const ProgramInfo>& own) {
    if (unit.program_info) return *unit.program_info;
    own = build_program_info(unit.program, unit.operand_descriptors,
                             program_hash(unit.program, unit.operand_descriptors));
    return *own;
}

bool tracing_nans() {
    return nan_log.enabled(base::LogLevel::trace);
}

} // namespace

void shade_vertices(const ShaderUnit& unit, std::span<const InputRecord> inputs, const OutputSink& sink) {
    std::shared_ptr<const ProgramInfo> own;
    const ProgramInfo& program = program_of(unit, own);
    if (!tracing_nans()) return BatchShader(unit, program).shade_vertices(inputs, sink);

    InterpreterState state;
    for (const InputRecord& input : inputs) {
        state.inputs = input;
        run_interpreter(unit, program, state);
        sink({&state.outputs, 1});
    }
}

std::vector<EmittedTriangles> run_geometry_shader(const ShaderUnit& unit,
                                                  std::span<const InputRecord> inputs) {
    std::shared_ptr<const ProgramInfo> own;
    const ProgramInfo& program = program_of(unit, own);
    std::vector<EmittedTriangles> triangles;
    if (!tracing_nans()) {
        BatchShader(unit, program).run_geometry(inputs, triangles);
        return triangles;
    }

    InterpreterState state;
    for (const InputRecord& input : inputs) {
        EmitBuffer emit;
        state.inputs = input;
        run_interpreter(unit, program, state, &emit);
        triangles.push_back(std::move(emit.triangles));
    }
    return triangles;
}

} // namespace gpu
