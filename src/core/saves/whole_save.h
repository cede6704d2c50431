// A save as it is, whole and in memory: a layer that lies over nothing.
#pragma once

#include <filesystem>
#include <optional>

#include "base/result.h"
#include "core/saves/save_layer.h"

namespace core {

/// Null for one that is larger than any console's.
using WholeSave = std::shared_ptr<const SaveLayer>;

/// Whether a folder above the entry is a link, which could lead anywhere. The whole save may be one.
bool lies_behind_link(const std::filesystem::path& save, std::string_view name);

/// What the save's folder has at `name`. Links that the player has put there count as nothing.
base::Result<std::optional<SaveChange>> read_save_entry(const std::filesystem::path& save,
                                                        std::string_view name);

/// Without what this program may not read. Fails as soon as anything else cannot be read.
base::Result<WholeSave> read_whole_save(const std::filesystem::path& save);

/// The save once the title has changed it so.
WholeSave changed_save(const WholeSave& save, const SaveLayer& change);

/// Null for no entry at all.
bool are_same(const SaveChange* entry, const SaveChange* other);
bool are_same(const SaveLayer& save, const SaveLayer& other);

} // namespace core
