// The data ports of the lookup tables. Each word is one entry, written where the port's index register
// points; the register then moves on, also when no table lies there.
#pragma once

#include <span>

#include "gpu/fragment/lookup_tables.h"
#include "gpu/registers.h"

namespace gpu {

void write_lighting_lut_data(LightingLuts&, Registers&, std::span<const u32> words);
void write_fog_lut_data(FogLut&, Registers&, std::span<const u32> words);
void write_proctex_lut_data(ProctexLuts&, Registers&, std::span<const u32> words);

} // namespace gpu
