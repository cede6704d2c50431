// Libraries and recompiles that exist only as data, for showing the menus every state that they have.
#pragma once

#include "frontend/app.h"

/// With an icon that no other number has. Its program id ends in the number.
frontend::LibraryEntry made_up_game(u32 number, std::string name, std::string publisher = "Somebody");

/// Started at the time 0.
frontend::RecompileJob made_up_job(const frontend::LibraryEntry& game, frontend::JobState state);

/// Sets a games folder, and fills the library. By row: 0 is plain, 1 has every mark and outdated code, 2 is
/// being recompiled, 3 waits for that, 4 has failed at it, 5 has a Japanese name and no icon, and 6 and 7
/// cannot be played.
void fill_library(frontend::App& app);
