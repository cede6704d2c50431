// A state can be saved while its title is in the middle of a save. After the state is loaded, the title
// writes only the rest. So the state holds what the title had already changed, and that is done again.
#pragma once

#include "core/saves/title_save.h"

namespace core {

/// The save with only those entries that the title has changed.
TitleSave changed_part_of(const TitleSave& save);

/// Changes `save` as the title had changed `former`. Later saves keep all bytes that the title had not
/// written, and all entries that it had not removed. Whatever fails is left out.
void redo_changes(TitleSave& save, const TitleSave& former);

} // namespace core
