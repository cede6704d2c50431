// Gathers a draw's `FragmentState` from the registers, the `Gpu`'s tables and what it has decoded before.
// Emulation thread.
#pragma once

#include "gpu/fragment/fragment_state.h"

namespace gpu {

struct Gpu;

ColorBufferState color_buffer_state(const Registers& registers, u32 linear_heap_base);

FragmentState fragment_state(const Registers& registers, Gpu& gpu, u32 linear_heap_base, const DrawArea& area,
                             TextureUnits textures);

/// Has a bit for each texture unit that the combiners or the lighting read. Titles leave unused units
/// switched on.
u32 texture_units_read(const Registers& registers, Gpu& gpu);

} // namespace gpu
