// The save that a title had begun and not committed when its state was saved. It goes on with it after a
// load, so that what it commits is whole.
#pragma once

#include "base/compact.h"
#include "core/saves/save_layer.h"

namespace core {

/// Its bytes in a saved state. What is read is something that a title can have begun, or else the reader
/// fails.
void begun_save(base::CompactWriter& writer, const SaveLayer& begun);
void begun_save(base::CompactReader& reader, SaveLayer& begun);

} // namespace core
