// A whole save in memory, as a layer that lies over nothing.
#pragma once

#include <filesystem>
#include <optional>

#include "base/result.h"
#include "core/saves/save_layer.h"

namespace core {

/// Null for a save that is not known, or larger than any console's.
using WholeSave = std::shared_ptr<const SaveLayer>;

/// Whether a folder between the save's own and the entry is a link, which could lead anywhere.
bool lies_behind_link(const std::filesystem::path& save, std::string_view name);

/// What the save's folder has at `name`. Links that the player has put there count as nothing.
base::Result<std::optional<SaveChange>> read_save_entry(const std::filesystem::path& save,
                                                        std::string_view name);

/// Leaves out files that this program may not read. Fails if anything else cannot be read.
base::Result<WholeSave> read_whole_save(const std::filesystem::path& save);

/// `save` with `change` made to it.
WholeSave changed_save(const WholeSave& save, const SaveLayer& change);

/// Null stands for a missing entry.
bool are_same(const SaveChange* entry, const SaveChange* other);
bool are_same(const SaveLayer& save, const SaveLayer& other);

} // namespace core
