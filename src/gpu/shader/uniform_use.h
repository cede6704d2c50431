// Which float uniforms of a program can have an effect on some of its outputs. Pure, safe on any thread.
#pragma once

#include <bitset>

#include "gpu/shader/unit.h"

namespace gpu {

struct UniformUse {
    std::bitset<float_uniform_count> direct;
    std::bitset<float_uniform_count> relative; ///< all that a relatively addressed operand may reach

    bool operator==(const UniformUse&) const = default;
};

/// Follows values through the temporaries, in whatever order the instructions run. What only steers a branch
/// or an address does not count.
UniformUse uniforms_feeding_outputs(const ProgramInfo& program, u32 entry_point, u16 output_mask);

} // namespace gpu
