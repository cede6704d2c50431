// Decides what becomes of a journal that the last run has left: save_keeper.h has the rule.
#pragma once

#include "core/saves/save_journal.h"

namespace core {

/// Gives the journal that still has to go into the folder, or an empty one. Fails if that must wait for
/// another start. `notice` tells the player of what is kept beside the save.
base::Result<SaveJournal> settle_interrupted_save(const std::filesystem::path& folder,
                                                  std::optional<std::string>& notice);

} // namespace core
