// The games folder as it was last seen. A title that is booted from it takes its name and extras from here.
#pragma once

#include "frontend/library/extras.h"

namespace frontend {

struct LibraryEntry {
    std::filesystem::path path;
    std::string name;
    u64 program_id = 0;
    GameExtras extras;
    /// Why the file cannot be played.
    std::optional<std::string> problem;
};

struct LibraryState {
    std::vector<LibraryEntry> entries;
};

} // namespace frontend
