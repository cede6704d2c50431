// What becomes of a save that was on its way into its folder when the program ended. Until the next start,
// anybody may have changed the folder, and nothing is thrown away on a guess:
//
//   the folder                  the save                                     kept beside it
//   as the program left it      is finished
//   changed by somebody else    is what is there now                         the interrupted save, whole
//   both at once                is finished                                  the folder as it was found
//   gone                        is gone                                      the interrupted save, whole
//   cannot be read now          waits for the next start, and this run saves nothing
//
// Files that the title has neither used nor changed make no difference.
#pragma once

#include "core/saves/save_journal.h"

namespace core {

struct InterruptedSave {
    /// What is still to go into the folder, the oldest first.
    std::vector<SaveJournal> journals;
    /// For the player, when something is kept beside the save.
    std::optional<std::string> notice;
};

/// Of the journals that the last run has left. Fails while it must wait.
base::Result<InterruptedSave> settle_interrupted_save(const std::filesystem::path& save, JournalFiles& files);

} // namespace core
