// A state can be saved while its title is in the middle of a save. After the state is loaded, the title
// writes only the rest. So the state holds what the title had already changed, and that is done again.
#pragma once

#include "core/saves/title_save.h"

namespace core {

/// The save with only those entries that the title has changed.
TitleSave changed_part_of(const TitleSave& save);

/// Makes the changes that the title had begun in `former` once more, in today's `save`. All else stays as it
/// was saved since. A change that fails is left out.
void redo_changes(TitleSave& save, const TitleSave& former);

} // namespace core
