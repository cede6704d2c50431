/*
 * Gives the room's code one logger, under a name of its own.
 */
#pragma once

#include "base/log/log.h"

namespace core {

inline constexpr base::Log room_logger{"morvek_core::room"};

} // namespace core
