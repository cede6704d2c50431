/*
 * Assembles triangles from three staged corners. `set_emit` stores the corner and flags that later
 * `emit_vertex` calls use. Corners and flags stay until they are overwritten, so consecutive
 * triangles can share corners.
 */
#include "gpu/shader/emit.h"

#include <utility>

#include "gpu/log.h"

namespace gpu {

namespace {

void warn_of_dropped_triangles() {
    static OnceATitle warning;
    if (warning.is_due())
        shader_log.warn("a geometry program emits more than {} triangles at a time; dropping the rest",
                        max_triangles_per_invocation);
}

} // namespace

void set_emit(EmitBuffer& buffer, const DecodedInstruction& instruction) {
    buffer.vertex = instruction.emit_vertex();
    buffer.primitive = instruction.emit_primitive();
    buffer.reversed = instruction.emit_reversed();
}

void emit_vertex(EmitBuffer& buffer, const OutputRecord& outputs) {
    buffer.staging[buffer.vertex] = outputs;
    complete_triangle(buffer);
}

void complete_triangle(EmitBuffer& buffer) {
    if (!buffer.primitive) return;
    if (buffer.triangles.size() >= max_triangles_per_invocation) return warn_of_dropped_triangles();
    EmittedTriangle& triangle = buffer.triangles.emplace_back(buffer.staging);
    // Swaps corners in the appended copy; `staging` keeps its order for the next triangle.
    if (buffer.reversed) std::swap(triangle[0], triangle[1]);
}

} // namespace gpu
