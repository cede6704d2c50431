// The coefficients of sound filters that are off. A title may switch one on again without repeating them, but
// the format has a place for a filter only while it is on. As with the edition, they stand among the values
// of the enhancements.
#pragma once

#include "core/state/machine_state.h"

namespace core {

/// An entry for each voice that needs one.
void save_idle_filters(const DspState& dsp, std::vector<SavedCheatValues>& values);

/// Any numbers may come of it.
void restore_idle_filters(DspState& dsp, const std::vector<SavedCheatValues>& values);

} // namespace core
