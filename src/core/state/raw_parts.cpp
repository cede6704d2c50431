/*
 * Captures a console into a header, a packed body and four separate memory buffers, and loads it
 * from them. Capturing can refill buffers of an earlier state. Loading reads the header and
 * unpacks the body before it hands everything to `install_state`, so a failure in either leaves
 * the console alone.
 */
#include "core/state/raw_parts.h"

#include "core/state/container.h"
#include "core/state/packed_block.h"

#include "core/system.h"

namespace core {

namespace {

std::vector<u8> copy_of(std::span<const u8> region, std::vector<u8> reusable) {
    if (reusable.size() == region.size()) {
        copy_region_quartered(reusable, region);
        return reusable;
    }
    // A vector cannot be filled on several cores without being cleared on one first, which takes as long.
    std::vector<u8> copy;
    // `reserve` gets the memory without writing to it, so the request for large pages is made
    // before `assign` first touches them.
    copy.reserve(region.size());
    base::prefer_large_pages({copy.data(), region.size()});
    copy.assign(region.begin(), region.end());
    return copy;
}

} // namespace

base::Result<RawPartsState> capture_raw_parts_state(System& system, std::optional<RegionBuffers> reusable) {
    // Has to run before the regions are copied, since it may still write a renderer's drawings to
    // guest memory.
    const auto machine_state = capture_machine_state(system);
    TRY(machine_state);
    RawPartsState state{.header = state_header(system, StateRegions::raw)};
    append_packed_block(state.body, *machine_state);

    // Without earlier buffers these are empty, so their size does not match and `copy_of`
    // allocates.
    RegionBuffers buffers = std::move(reusable).value_or(RegionBuffers{});
    const auto live = regions_of(system.memory.physical);
    for (size_t i = 0; i < live.size(); ++i)
        state.regions[i] = std::make_shared<std::vector<u8>>(copy_of(live[i], std::move(buffers[i])));
    return state;
}

base::Result<void> load_raw_parts_state(System& system, const RawPartsState& state,
                                        const std::function<void()>& last_moment) {
    base::ByteReader header(state.header);
    TRY(read_state_header(system, header));
    auto machine_state = unpack_machine_state(state.body);
    TRY(machine_state);

    RegionViews regions;
    for (size_t i = 0; i < regions.size(); ++i) {
        // The views point into the buffers of `state` and copy nothing. A missing buffer leaves
        // its view empty.
        if (state.regions[i]) regions[i] = *state.regions[i];
    }
    return install_state(system, std::move(*machine_state), regions, last_moment);
}

} // namespace core
