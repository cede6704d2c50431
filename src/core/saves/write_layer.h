// Writes the changes of a layer into the save's folder, in place.
#pragma once

#include <filesystem>

#include "base/result.h"
#include "core/saves/save_layer.h"

namespace core {

/// Returns when the disk has all changes. After a failure, or when the program ends on the way, this can be
/// called again: changes that are made already do no harm. Changes nothing outside the folder and its format
/// file.
base::Result<void> write_layer(const SaveLayer& layer, const std::filesystem::path& save);

} // namespace core
