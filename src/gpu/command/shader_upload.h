// A shader unit's block of registers, through which programs, descriptors and uniforms reach it.
#pragma once

#include "gpu/shader/unit.h"

namespace gpu {

/// Writes the words one after the other to the register at `offset` of the block; there is at least one.
/// Words for which the unit has no room are dropped.
void write_unit_register(ShaderUnit&, u32 offset, std::span<const u32> words);

} // namespace gpu
