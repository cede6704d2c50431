// A saved state in separate buffers rather than in one file, for a peer that compares and sends the memory
// regions in its own way. The front end's hooks take and give such states.
#pragma once

#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "base/result.h"

namespace core {

struct System;

/// FCRAM, VRAM, DSP RAM and AXI WRAM, in that order.
inline constexpr size_t state_region_count = 4;

/// Buffers of an earlier capture, handed back to be filled again instead of allocating new ones.
using RegionBuffers = std::array<std::vector<u8>, state_region_count>;

struct RawPartsState {
    /// The start of an uncompressed state file: magic, version and the title's program id.
    std::vector<u8> header;
    /// Everything but the memory regions, as an LZ4 block after its uncompressed size.
    std::vector<u8> body;
    /// Uncompressed, and shared so that the hooks can keep them after the state is gone.
    std::array<std::shared_ptr<const std::vector<u8>>, state_region_count> regions;
};

/// Reusable buffers of the right size are filled on several cores; any other is replaced. After the capture,
/// this console and one that loads the state run alike, to the cycle.
base::Result<RawPartsState> capture_raw_parts_state(System& system,
                                                    std::optional<RegionBuffers> reusable = {});

/// Checks as `load_state` does, and calls `last_moment` likewise. A state that is refused has changed
/// nothing.
base::Result<void> load_raw_parts_state(
    System& system, const RawPartsState& state, const std::function<void()>& last_moment = [] {});

} // namespace core
