// Puts the shared font into the console's memory: the user's dump of a real one, or the stand-in.
#pragma once

#include "core/services/apt/apt.h"

namespace core {

/// Nothing when there is no room.
std::optional<MappedFont> map_shared_font(System& system);

} // namespace core
