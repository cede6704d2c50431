/*
 * Takes from a unit what a run reads and makes a unit of it again; the decoded program is shared,
 * not copied.
 */
#include "gpu/shader/unit_copy.h"

#include <cstring>

namespace gpu {

UnitCopy::UnitCopy(const ShaderUnit& unit)
    : float_uniforms(unit.float_uniforms), int_uniforms(unit.int_uniforms), bool_uniforms(unit.bool_uniforms),
      entry_point(unit.entry_point), program_info(unit.program_info),
      runnable_identity(unit.runnable_identity) {}

// The raw program and descriptors stay zero, so `program_info` must not be reset in the result: a
// new analysis would read those zeros.
ShaderUnit UnitCopy::unit() const {
    return {.float_uniforms = float_uniforms,
            .int_uniforms = int_uniforms,
            .bool_uniforms = bool_uniforms,
            .entry_point = entry_point,
            .program_info = program_info,
            .runnable_identity = runnable_identity};
}

// The identity does not cover the entry point, so both are compared.
bool UnitCopy::shades_like(const ShaderUnit& other) const {
    return entry_point == other.entry_point && bool_uniforms == other.bool_uniforms &&
           int_uniforms == other.int_uniforms && runnable_identity == other.runnable_identity &&
           std::memcmp(&float_uniforms, &other.float_uniforms, sizeof float_uniforms) == 0;
}

} // namespace gpu
