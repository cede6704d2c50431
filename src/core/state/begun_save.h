// The save that a title had begun and not committed when its state was saved. It goes on with it after a
// load, so that what it commits is whole. As with the edition, it stands among the values of the
// enhancements.
#pragma once

#include "core/saves/save_layer.h"
#include "core/state/machine_state.h"

namespace core {

void save_begun_save(const SaveLayer& begun, std::vector<SavedCheatValues>& values);

/// An empty layer when there is none. Fails for one that no title can have begun.
base::Result<SaveLayer> begun_save_in(const std::vector<SavedCheatValues>& values);

} // namespace core
