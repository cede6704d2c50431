// What a write to a register does: it is stored, and for some registers something happens.
#pragma once

#include "gpu/gpu.h"

namespace gpu {

/// Bit n of a write's mask lets byte n through.
inline constexpr u32 all_bytes = 0xF;

/// One command of a list.
struct RegisterCommand {
    u32 id = 0;
    std::span<const u32> values;
    u32 mask = all_bytes;
    bool consecutive = false; ///< value k goes to register `id + k`; otherwise all go to `id`
};

/// If the write has an effect, that sees the register as the mask leaves it, and happens even when the mask
/// lets nothing through.
void write_register(Gpu&, GpuMemoryView&, u32 id, u32 value, u32 mask = all_bytes);

/// Writes each value as `write_register` would, but plain registers and data ports take theirs in bulk.
void write_registers(Gpu&, GpuMemoryView&, RegisterCommand);

} // namespace gpu
