// Guest code written out by hand, for the recompiler.
#pragma once

#include <vector>

#include "recompiler/image/guest_image.h"

/// BX LR.
inline constexpr u32 arm_return = 0xE12FFF1E;

/// The words from `base` on, with functions exported at `starts` (odd for Thumb).
inline recompiler::GuestModule word_module(u32 base, const std::vector<u32>& words,
                                           const std::vector<u32>& starts) {
    recompiler::GuestModule module;
    module.code_base = base;
    for (const u32 word : words) {
        for (u32 shift = 0; shift < 32; shift += 8) module.code.push_back(static_cast<u8>(word >> shift));
    }
    for (const u32 start : starts) module.seeds.push_back({start, recompiler::StartKind::Export});
    return module;
}
