// Puts a layer into the save's folder, in place.
#pragma once

#include <filesystem>

#include "base/result.h"
#include "core/saves/save_layer.h"

namespace core {

/// Returns when the disk has it. After a failure, or when the program ends on the way, it can be called
/// again: whatever is there already does no harm. Changes nothing outside the folder and its format file.
base::Result<void> write_layer(const SaveLayer& layer, const std::filesystem::path& save);

} // namespace core
