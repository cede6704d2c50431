// When the program ends, a save may still be on its way into its folder. The next start finishes it. But
// somebody may have changed the folder since, for example by putting a backup there, and nobody's files may
// be lost:
//
//   the folder                                       the title goes on with   kept beside the folder
//   is as the program left it                        the interrupted save     nothing
//   was changed by somebody else                     the folder as it is      the interrupted save, whole
//   was changed, and has parts of the save already   the interrupted save     the folder as it was found
//   was removed                                      no save                  the interrupted save, whole
//
// Only files that the title has read or saved are compared. If something cannot be read, the save waits for
// the next start, and the title cannot save in this run.
//
// A very large save, or one made on a nearly full disk, cannot be compared. It is finished, and a copy of the
// folder as it was found is kept if there is room. But if a file that the save changes only in part has been
// removed or cut off, the folder stays as it is, and the changes are kept beside it.
#pragma once

#include "core/saves/save_journal.h"

namespace core {

struct InterruptedSave {
    /// The journals that must still go into the folder, the oldest first.
    std::vector<SaveJournal> journals;
    /// A message for the player, if something is kept beside the folder.
    std::optional<std::string> notice;
};

/// Decides what becomes of the journals that the last run has left. Fails while they have to wait.
base::Result<InterruptedSave> settle_interrupted_save(const std::filesystem::path& save, JournalFiles& files);

} // namespace core
