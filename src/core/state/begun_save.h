// The save that a title had begun and not committed when its state was saved. After a load the title goes on
// with that save, so that what it commits is whole.
#pragma once

#include "base/compact.h"
#include "core/saves/save_layer.h"

namespace core {

/// The save's bytes in a saved state. The reader fails for a save that no title could have begun.
void begun_save(base::CompactWriter& writer, const SaveLayer& begun);
void begun_save(base::CompactReader& reader, SaveLayer& begun);

} // namespace core
