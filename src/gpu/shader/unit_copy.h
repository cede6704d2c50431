// A prepared unit as a draw that is shaded later keeps it: with the decoded program alone, in a tenth of the
// space.
#pragma once

#include "gpu/shader/unit.h"

namespace gpu {

struct UnitCopy {
    explicit UnitCopy(const ShaderUnit& unit);

    /// Shades like the one that was copied.
    ShaderUnit unit() const;

    /// As `same_shader_state` has it, for a prepared unit.
    bool shades_like(const ShaderUnit& other) const;

    std::array<Vec4, float_uniform_count> float_uniforms;
    std::array<u32, 4> int_uniforms;
    u16 bool_uniforms;
    u32 entry_point;
    std::shared_ptr<const ProgramInfo> program_info;
    u64 runnable_identity;
};

} // namespace gpu
